"""Prepares the Preferences file of a browser that is not running: no restore bubble, and the agent's colour."""

import json
import os
import sys

from norv_accent import accent

path = sys.argv[1]
try:
    with open(path, encoding="utf-8") as file:
        text = file.read()
except FileNotFoundError:
    text = "{}"

text = text.replace('"exit_type":"Crashed"', '"exit_type":"Normal"')
prefs = json.loads(text.replace('"exited_cleanly":false', '"exited_cleanly":true'))
prefs.setdefault("extensions", {}).setdefault("theme", {}).update(system_theme=0, use_system=False)
prefs.setdefault("browser", {}).setdefault("theme", {}).update(
    follows_system_colors=False,
    color_scheme2=1,  # light
    color_variant2=1,  # tonal spot
    user_color2=int.from_bytes(bytes.fromhex("ff" + accent()[1:]), "big", signed=True),
)

# A stop in the middle of the write must not destroy the profile.
os.makedirs(os.path.dirname(path), exist_ok=True)
with open(path + ".norv-tmp", "w", encoding="utf-8") as file:
    json.dump(prefs, file, separators=(",", ":"))
os.replace(path + ".norv-tmp", path)
