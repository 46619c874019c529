# install_sample BUILD DATA: puts the built game where the launcher looks for an installed one, with the sample disc if
# that is its game. A disc that the player has installed stays.
install_sample() {
  local build=$1 game=$2/pindle_dashmire/games/pindle_dashmire
  mkdir -p "$game/usa" "$game/game"
  cp -ru "$build/launcher_package/share/games/pindle_dashmire/usa/." "$game/usa/"
  if [ -e "$game/game/disc.txt" ] && ! grep -qx sample.cue "$game/game/disc.txt"; then return; fi
  if grep -q '^discs\? =' "$build/bin/game.toml"; then return; fi
  cp -u "$build"/sample/sample.*.bin "$build/sample/sample.cue" "$game/game/"
  printf 'PDMU-00001\nsample.cue\n' > "$game/game/disc.txt"
}
