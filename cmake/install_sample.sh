# install_sample BUILD DATA: puts the sample disc where the launcher looks for an installed one, if its game is the one that
# was built. A disc that the player has installed stays.
install_sample() {
  local build=$1 game=$2/pindle_dashmire/games/pindle_dashmire/game
  if [ -e "$game/disc.txt" ] && ! grep -qx sample.cue "$game/disc.txt"; then return; fi
  mkdir -p "$game"
  cp -u "$build"/sample/sample.*.bin "$build/sample/sample.cue" "$game/"
  printf 'PDMU-00001\nsample.cue\n' > "$game/disc.txt"
}
