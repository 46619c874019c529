"""Reads the card files that the guest left, by the card's format alone: every checksum, every chain, every byte."""
import sys


def files_of(card):
    assert len(card) == 0x20000 and card[:2] == b"MC"
    frames = [card[at:at + 128] for at in range(0, len(card), 128)]
    for number, frame in enumerate(frames[:36]):
        total = 0
        for byte in frame:
            total ^= byte
        assert total == 0, f"checksum of frame {number}"
    files, used = {}, set()
    for block in range(1, 16):
        if frames[block][0] != 0x51:
            continue
        name = frames[block][10:31].split(b"\0")[0].decode()
        size = int.from_bytes(frames[block][4:8], "little")
        data, states = b"", []
        while block != 0x10000:
            assert block not in used
            used.add(block)
            states.append(frames[block][0])
            data += card[block * 8192:(block + 1) * 8192]
            block = int.from_bytes(frames[block][8:10], "little") + 1
        assert size == len(data) and states == [0x51] + [0x52] * (len(states) - 2) + [0x53] * (len(states) > 1)
        files[name] = data
    assert all(frames[block][0] & 0xF0 == 0xA0 for block in range(1, 16) if block not in used)
    return files


def pattern(start, blocks):
    return bytes((start + i * 7 + (i >> 8)) & 255 for i in range(blocks * 8192))


folder = sys.argv[1]
assert files_of(open(f"{folder}/card1.mcd", "rb").read()) == {"ZWEI": pattern(2, 1), "FOUR": pattern(4, 2)}
assert files_of(open(f"{folder}/card2.mcd", "rb").read()) == {"THREE": pattern(3, 2)}
