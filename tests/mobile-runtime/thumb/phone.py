"""The simulated phone is a folder: `screen.json` has its screen, `done.txt` the actions that it received."""
import json
from pathlib import Path

FOLDER = Path(__file__).parent.parent / "phone"


def screen():
    return json.loads((FOLDER / "screen.json").read_text())


def note(*words):
    with (FOLDER / "done.txt").open("a") as file:
        print(*words, file=file)
