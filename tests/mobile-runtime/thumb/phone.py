"""The phone is a folder: `screen.json` is what it shows, `done.txt` what reached it."""
import json
from pathlib import Path

FOLDER = Path(__file__).parent.parent / "phone"


def screen():
    return json.loads((FOLDER / "screen.json").read_text())


def note(*words):
    with (FOLDER / "done.txt").open("a") as file:
        print(*words, file=file)
