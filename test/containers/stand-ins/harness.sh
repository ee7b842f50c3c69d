#!/bin/sh
# Linked as claude, codex and grok. Starts the stand-in of that name, which keeps its sessions in the harness's volume.
name=${0##*/}
case "$name ${1:-}" in
  'codex login' | 'codex logout' | 'grok login' | 'grok logout') exec node "/opt/stand-ins/login/$name" "$@" ;;
esac
export FAKE_HOME="/home/norv/.$name/sessions"
exec node "/opt/stand-ins/$name.mjs" "$@"
