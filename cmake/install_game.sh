# install_game BUILD DATA: has the launcher's game ready to play from the disc that the build was given. What a player has
# installed of that game stays; the disc of another one is put aside until its game is built again.
source "$(dirname "${BASH_SOURCE[0]}")/install_sample.sh"

install_game() {
  local build=$1 data=$2/pindle_dashmire serial disc
  local game=$data/games/pindle_dashmire/game aside=$data/other_discs known=$build/launcher/catalogue/built_game.h
  serial=$(head -n 1 "$game/disc.txt" 2> /dev/null || true)
  if [ -n "$serial" ] && ! grep -qF "{\"$serial\"," "$known"; then
    mkdir -p "$aside"
    mv -T --backup=numbered "$game" "$aside/$serial"
  fi
  for disc in "$aside"/*/; do
    serial=$(basename "$disc")
    if [ ! -e "$game" ] && grep -qF "{\"$serial\"," "$known"; then mv -T "$disc" "$game"; fi
  done
  install_sample "$build" "$2"
  disc=$(sed -n 2p "$build/launcher/catalogue/game.txt")
  if [ ! -e "$game/disc.txt" ] && [ -n "$disc" ]; then
    "$build/launcher_package/bin/PindleDashmireRecompiled" --offline --test-install 0 "$disc" ||
      echo "The disc could not be installed: $(head -n 1 "$data/install-test.txt")" >&2
  fi
}
