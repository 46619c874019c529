# The launcher's pictures, made from the sample game: a frame of its race, and its title.
set(art ${LAUNCHER_FOLDER}/share/art)
set(game_art ${art}/pindle_dashmire)
set(frames ${CMAKE_CURRENT_BINARY_DIR}/frames)
set(letters fontfile=${font_folder}/NotoSans-BoldItalic.ttf:fontcolor=0xFFD23C:borderw=10:bordercolor=0x1A1026)
string(APPEND letters :shadowx=6:shadowy=8:shadowcolor=0x000000A0:fontsize=190:x=30)
# The player starts a race and keeps the pedal down.
file(GENERATE OUTPUT ${frames}.pads CONTENT "320 1 cross\n330 1\n340 1 cross\n")
set(draw ffmpeg -loglevel error -y)

add_custom_command(
  OUTPUT ${game_art}/hero.png ${game_art}/grid.png ${game_art}/logo.png ${art}/header.png
  COMMAND sample_run --scale 4 --pads ${frames}.pads --frames 685 --out ${frames}/race ${SAMPLE_FOLDER}/sample.cue > ${frames}.txt 2>&1
  COMMAND sample_run --scale 4 --frames 300 --out ${frames}/title ${SAMPLE_FOLDER}/sample.cue >> ${frames}.txt 2>&1
  COMMAND ${CMAKE_COMMAND} -E make_directory ${game_art}
  COMMAND ${draw} -f lavfi -i color=black@0:s=1010x430,format=rgba -frames:v 1
          -vf drawtext=text=PINDLE:y=20:${letters},drawtext=text=DASHMIRE:y=210:${letters} ${game_art}/logo.png
  COMMAND ${draw} -i ${frames}/race/scaled.png -vf crop=1280:720:0:125 ${game_art}/hero.png
  COMMAND ${draw} -i ${frames}/race/scaled.png -i ${game_art}/logo.png
          -filter_complex "[0]crop=480:720:413:125[race]$<SEMICOLON>[1]scale=440:-1[logo]$<SEMICOLON>[race][logo]overlay=20:24" ${game_art}/grid.png
  COMMAND ${draw} -i ${frames}/title/scaled.png -vf crop=1280:402:0:60 ${art}/header.png
  DEPENDS sample_run sample_disc COMMENT "Pictures of the launcher" VERBATIM)
add_custom_target(launcher_art ALL DEPENDS ${art}/header.png)
add_dependencies(launcher_art game_folder) # its BIOS
add_dependencies(launcher_program launcher_art)
