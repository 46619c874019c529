#!/usr/bin/env bash
# release.sh OWNER/NAME: makes what that repository publishes as the next release, of the version that CMakeLists.txt names,
# and tags it here. Launchers that were made so look for newer ones there.
repository=${1:?"usage: release.sh OWNER/NAME"}
export BUILD_FOLDER=build-release
source "$(dirname "$0")/../cmake/prepare.sh"
if [ -n "$(git status --porcelain)" ]; then
  echo "There are changes that aren't committed: the tag would name something else." >&2
  exit 1
fi
cmake -B "$build_dir" -DRELEASE_REPOSITORY="$repository" > /dev/null
cmake --build "$build_dir" --target appimage
tag=$(cat "$build_dir/release_tag")
[ "$(git tag --points-at HEAD --list "$tag")" ] || git tag "$tag" # fails when an earlier commit has it
echo "Publish the files in $build_dir/release as $tag."
