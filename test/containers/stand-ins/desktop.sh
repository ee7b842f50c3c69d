#!/bin/bash
# Process 1 of computers that `withoutDesktop` (`containers.ts`) has chosen. If the agent's name matches the pattern
# FAKE_DESKTOP, there is no desktop, and in place of the browser only an address that answers.
[[ ${NORV_AGENT_NAME:-} == $FAKE_DESKTOP ]] || exec norv-computer

trap 'kill $(jobs -p); exit 0' TERM INT
NORV_CDP_SECRET=$NORV_VNC_SECRET python3 /usr/local/lib/norv/norv_cdp_proxy.py &
python3 -m http.server --bind 127.0.0.1 --directory /opt/stand-ins/browser 9222 >/dev/null 2>&1 &
wait
