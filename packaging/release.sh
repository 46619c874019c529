#!/usr/bin/env bash
# release.sh OWNER/NAME [--community ADDRESS] [--art PLACE] [DISC...]: makes what that repository publishes as the next release,
# of the version that CMakeLists.txt names, and tags it here. Launchers that were made so look for newer ones there. The
# discs, one for each region, are those of the game that it plays; without any it is the sample game. PLACE is a folder or an
# https address with the maker's own header.png, grid.png, hero.png and logo.png; without it they are taken from the game.
set -euo pipefail
usage="usage: release.sh OWNER/NAME [--community ADDRESS] [--art PLACE] [DISC...]"
repository=${1:?$usage}
shift
community= art= discs=
while [ $# -gt 0 ]; do
  case $1 in
    --community) community=${2:?$usage}; shift ;;
    --art) art=${2:?$usage}; shift; [[ $art == https://* ]] || art=$(realpath "$art") ;;
    -*) echo "$usage" >&2; exit 1 ;;
    *)
      disc=$(realpath "$1")
      discs+=${discs:+;}${disc//;/\\;}
      ;;
  esac
  shift
done
cd "$(dirname "${BASH_SOURCE[0]}")/.."
if [ -n "$(git status --porcelain)" ]; then
  echo "There are changes that aren't committed: the tag would name something else." >&2
  exit 1
fi
# Everything that notes when it was made takes the commit's time: a second build gives the same bytes.
SOURCE_DATE_EPOCH=$(git log -1 --format=%ct)
export SOURCE_DATE_EPOCH BUILD_FOLDER=${BUILD_FOLDER:-build-release}
source cmake/prepare.sh
cmake -B "$build_dir" -DRELEASE_REPOSITORY="$repository" -DCOMMUNITY_ADDRESS="$community" -DGAME_ART="$art" "-DGAME:STRING=$discs" \
  > /dev/null
tag=$(cat "$build_dir/release_tag")
if [ -n "$(git tag --list "$tag")" ] && [ -z "$(git tag --points-at HEAD --list "$tag")" ]; then
  echo "An earlier commit is $tag already: CMakeLists.txt needs the next version." >&2
  exit 1
fi
cmake --build "$build_dir" --target appimage
[ "$(git tag --points-at HEAD --list "$tag")" ] || git tag "$tag"
# A program asks for the C library of the system that it was made on. Most files are no programs.
needs=$({ find "$build_dir/launcher_package" -type f -exec objdump -T {} + 2> /dev/null || true; } |
  grep -o 'GLIBC_2\.[0-9]*' | sort -Vu | tail -1)
needs=${needs#GLIBC_}
echo "It starts on systems with the C library (glibc) $needs or a newer one."
if [ "$(printf '%s\n' 2.36 "$needs" | sort -V | tail -1)" != 2.36 ]; then
  echo "That leaves out players on Debian 12 and systems of its time, who keep the version that they have. Make it on Debian 12 for them."
fi
echo "Publish the files in $build_dir/release as $tag."
