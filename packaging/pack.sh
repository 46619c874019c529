#!/usr/bin/env bash
# pack.sh RUNTIME FILE FOLDER...: makes FILE, an AppImage that carries these folders.
set -euo pipefail
runtime=$1 file=$2
shift 2
work=$(mktemp -d "$file.XXXXXX")
trap 'rm -rf "$work"' EXIT
mksquashfs "$@" "$work/image" -all-root -no-xattrs -comp zstd -Xcompression-level 6 -quiet -no-progress
cat "$runtime" "$work/image" > "$work/whole"
printf 'AI\002' | dd of="$work/whole" bs=1 seek=8 conv=notrunc status=none # tells desktops what it is
chmod 755 "$work/whole"
mv "$work/whole" "$file"
