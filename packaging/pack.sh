#!/usr/bin/env bash
# pack.sh RUNTIME FILE BIN LIB SHARE: makes FILE, an AppImage that carries these folders. Beside them lies what desktops show of
# it: its name and its icon.
set -euo pipefail
runtime=$1 file=$2 share=${!#}
shift 2
work=$(mktemp -d "$file.XXXXXX")
trap 'rm -rf "$work"' EXIT
name=$(basename "$share"/applications/*.desktop .desktop)
cp "$share/applications/$name.desktop" "$work"
cp "$share/art/steam/icon.png" "$work/$name.png"
ln -s "$name.png" "$work/.DirIcon"
mksquashfs "$@" "$work"/{"$name.desktop","$name.png",.DirIcon} "$work/image" -all-root -no-xattrs -comp zstd -Xcompression-level 6 -quiet -no-progress
cat "$runtime" "$work/image" > "$work/whole"
printf 'AI\002' | dd of="$work/whole" bs=1 seek=8 conv=notrunc status=none # tells desktops what it is
chmod 755 "$work/whole"
mv "$work/whole" "$file"
