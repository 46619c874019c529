"""opengl.py GAME_FOLDER DISC GPU_PACKETS OUT: the race in a window, drawn by OpenGL at the console's resolution and at four
times that; the test card; and random packets through both renderers. Pictures and logs stay in OUT."""
import os
import struct
import subprocess
import sys

import compare
import picture
from game_window import Display, Game, wait_until

source, disc, gpu_packets, out = sys.argv[1:]
WIDTH, HEIGHT = 1280, 960


def sharp_steps(pixels):
    """Neighbours in a row whose green differs strongly."""
    green = pixels[1::3]
    return sum(abs(a - b) > 50 for a, b in zip(green, green[1:]))


def race(display, scale):
    game = Game(source, f"{out}/race_{scale}x", f'[video]\nrenderer = "opengl"\nsupersampling = {scale}\nwindow_width = {WIDTH}\n')
    game.start(display, disc, PSX_FAST_FORWARD_SPEED="max")
    game.hold("Tab")  # left alone for a while, the game plays by itself

    def on_the_road():
        pixels = display.grab(f"{out}/race_{scale}x.png")
        grey = sum(pixels[i] == pixels[i + 1] == pixels[i + 2] and 50 < pixels[i] < 130 for i in range(0, len(pixels), 30))
        return grey > len(pixels) / 30 / 8 and pixels
    pixels = wait_until(on_the_road, "the race", 700)  # many pictures for a processor to draw
    game.release("Tab")
    log = game.stop()
    assert f"GL GPU pipeline ready (internal scale {scale}x," in log, game.log
    assert "vantrel: OpenGL context created (4." in log, "the driver has a name"
    return sharp_steps(pixels)


def lesser_cards(display):
    """An older graphics card goes without upscalers; without a usable one the software renderer plays."""
    for version, line in ("3.3", "upscalers need OpenGL 4.3 (have 3.3)"), ("3.0", "GL context creation failed"):
        game = Game(source, f"{out}/opengl_{version}", '[video]\nrenderer = "opengl"\nwindow_width = 640\n')
        game.start(display, disc, MESA_GL_VERSION_OVERRIDE=version)
        wait_until(lambda: any(display.grab(f"{out}/opengl_{version}.png")), "a picture")
        assert line in game.stop(), game.log


def card():
    packets, _ = picture.test_card(0, 0).files()
    with open(f"{out}/card.packets", "wb") as file:
        file.write(packets)
    for scale in "1", "4":
        subprocess.run([gpu_packets, "--opengl", f"{out}/card.packets", f"{out}/card.vram", f"{out}/card_{scale}x.png", scale],
                       check=True)


def random_packets():
    packets = compare.Packets(99)
    for _ in range(2000):
        packets.add()
    with open(f"{out}/random.packets", "wb") as file:
        file.write(b"".join(struct.pack("<II", *word) for word in packets.words))
    pictures = []
    for options in [], ["--opengl"]:
        subprocess.run([gpu_packets, *options, f"{out}/random.packets", f"{out}/random.vram"], check=True)
        with open(f"{out}/random.vram", "rb") as vram:
            pictures.append(struct.unpack("<524288H", vram.read()))
    steps = [0] * 32
    for a, b in zip(*pictures):
        steps[max(abs((a >> shift & 31) - (b >> shift & 31)) for shift in (0, 5, 10))] += 1
    far = sum(steps[3:]) / len(pictures[0])
    print(f"random packets: {steps[0] / 5242.88:.1f} % of VRAM is the same in software and OpenGL, {sum(steps[1:3]) / 5242.88:.1f} % "
          f"differ by one or two of 31, {100 * far:.1f} % by more (edges, and textures that meet them); largest difference "
          f"{max(step for step, count in enumerate(steps) if count)}")
    assert far < 0.2, "the renderers draw different pictures"


os.makedirs(out, exist_ok=True)
with Display(WIDTH, HEIGHT) as screen:
    console, sharp = race(screen, 1), race(screen, 4)
    lesser_cards(screen)
print(f"race: {console} sharp steps at 1x, {sharp} at 4x")
assert sharp > 2 * console, "four times the resolution looks no sharper"
card()
random_packets()
