"""perspective.py SAMPLE_RUN DISC FOLDER: the race with the console's textures and with perspective_texturing, at the same
frame. perspective.png shows both and, brighter, what differs."""
import os
import subprocess
import sys

runner, disc, folder = sys.argv[1:]


def play(switch):
    out = os.path.join(folder, "perspective_" + switch)
    os.makedirs(out, exist_ok=True)
    pads = os.path.join(out, "pads.txt")
    with open(pads, "w") as script:
        script.write("100 1 start\n110 1\n200 1 cross\n")
    subprocess.run([runner, "--frames", "900", "--pads", pads, "--out", out, disc], check=True, capture_output=True,
                   env={**os.environ, "PSX_PERSPECTIVE_TEXTURING": switch})
    return os.path.join(out, "display.png")


pictures = [play("0"), play("1")]
raw = [subprocess.run(["ffmpeg", "-loglevel", "error", "-i", picture, "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], check=True,
                      capture_output=True).stdout for picture in pictures]
subprocess.run(["ffmpeg", "-loglevel", "error", "-y", "-i", pictures[0], "-i", pictures[1], "-filter_complex",
                "[0]format=gbrp,split[a][b];[1]format=gbrp,split[c][d];[a][c]blend=all_mode=difference,"
                "lutrgb=r=val*4:g=val*4:b=val*4[e];[b][d][e]hstack=3", os.path.join(folder, "perspective.png")],
               check=True)
changed = sum(raw[0][i:i + 3] != raw[1][i:i + 3] for i in range(0, len(raw[0]), 3))
print(f"{changed} of {len(raw[0]) // 3} pixels differ")
sys.exit(0 if len(raw[0]) == len(raw[1]) and changed > len(raw[0]) // 3 // 50 else "perspective_texturing changes nothing")
