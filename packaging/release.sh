#!/usr/bin/env bash
# release.sh OWNER/NAME [DISC...]: makes what that repository publishes as the next release, of the version that
# CMakeLists.txt names, and tags it here. Launchers that were made so look for newer ones there. The discs, one for each
# region, are those of the game that it plays; without any it is the sample game.
repository=${1:?"usage: release.sh OWNER/NAME [DISC...]"}
discs=
for disc in "${@:2}"; do discs+=${discs:+;}$(realpath "$disc"); done
export BUILD_FOLDER=build-release
source "$(dirname "$0")/../cmake/prepare.sh"
if [ -n "$(git status --porcelain)" ]; then
  echo "There are changes that aren't committed: the tag would name something else." >&2
  exit 1
fi
cmake -B "$build_dir" -DRELEASE_REPOSITORY="$repository" "-DGAME:PATH=$discs" > /dev/null
cmake --build "$build_dir" --target appimage
tag=$(cat "$build_dir/release_tag")
[ "$(git tag --points-at HEAD --list "$tag")" ] || git tag "$tag" # fails when an earlier commit has it
echo "Publish the files in $build_dir/release as $tag."
