# Shared by norv-computer and norv-chrome.

PROFILE=/home/norv/profile
BUS_FILE=/tmp/norv-dbus.env
BROWSER_LOCK=/tmp/norv-chrome.lock

# Prints the browser's main process, and fails if there is none. The pattern begins with the program, so that a shell
# or a prompt that only mentions the profile does not count. Debian's chromium is a shell script at first.
browser_pid() {
  pgrep -o -u "$(id -u)" -f -- "^(/bin/sh )?[^ ]*/chromium .*--user-data-dir=$PROFILE( |\$)"
}
