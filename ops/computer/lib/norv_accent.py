"""The agent's colour, for the desktop theme and the browser."""

import os
import re


def accent():
    colour = os.environ.get("NORV_AGENT_COLOR", "")
    return colour if re.fullmatch(r"#[0-9a-fA-F]{6}", colour) else "#7c5cff"
