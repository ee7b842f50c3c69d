"""Leads the desktop's programs to the folder NORV_DOWNLOADS, and moves the files there that lie in ~/Downloads."""

import filecmp
import os
import shutil
import sys
from pathlib import Path

HOME = Path("/home/norv")
FORMER = HOME / "Downloads"
FOLDER = Path(os.environ["NORV_DOWNLOADS"])


def write_settings():
    # With the folder's real path, the browser creates it again after the agent has deleted it.
    quoted = str(FOLDER).replace("\\", "\\\\").replace('"', '\\"')
    lines = ['XDG_DESKTOP_DIR="$HOME/Schreibtisch"', f'XDG_DOWNLOAD_DIR="{quoted}"']
    (HOME / ".config/user-dirs.dirs").write_text("\n".join(lines) + "\n")
    (HOME / ".config/gtk-3.0/bookmarks").write_text(f"{FOLDER.as_uri()} Downloads\n")
    if FOLDER != FORMER:
        (HOME / ".hidden").write_text(f"{FORMER.name}\n")


def move(source, target):
    """Copies the file first, so that a stop in between leaves neither half a file nor none."""
    number = 1
    free = target
    while os.path.lexists(free):
        if free.is_file() and filecmp.cmp(source, free, shallow=False):
            source.unlink()
            return
        number += 1
        free = target.with_name(f"{target.stem} ({number}){target.suffix}")
    target.parent.mkdir(parents=True, exist_ok=True)
    part = target.with_name(".norv-part")
    shutil.copy2(source, part)
    part.rename(free)
    source.unlink()


if sys.argv[1] == "settings":
    write_settings()
elif FOLDER != FORMER:
    for path in sorted(FORMER.rglob("*"), reverse=True):
        try:
            if path.is_symlink():
                continue
            if path.is_dir():
                path.rmdir()
            elif path.is_file():
                move(path, FOLDER / path.relative_to(FORMER))
        except OSError as error:
            print(f"norv-computer: {path} bleibt in ~/Downloads: {error}", file=sys.stderr)
