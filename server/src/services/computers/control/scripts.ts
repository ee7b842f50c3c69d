/** The shell scripts for a computer's clipboard. They use xclip, because the VNC channel carries only Latin-1. */

/** The largest picture that goes back to a device. Its base64 form fits into the output of one docker call. */
export const IMAGE_BACK_MAX = 12_582_912;

/** The exit status of `PASTE_SCRIPT` when fewer or more bytes arrived than were announced. */
export const INCOMPLETE_STATUS = 4;

const XCLIP = 'xclip -selection clipboard';
const PNG = `${XCLIP} -o -t image/png 2>/dev/null`;

/**
 * xclip keeps running to hold the selection. Close its outputs, because the `docker exec` would otherwise never end.
 */
export const WRITE_TEXT = `${XCLIP} -i >/dev/null 2>&1`;
const WRITE_PNG = `${XCLIP} -t image/png -i >/dev/null 2>&1`;

/** xclip reports an empty clipboard as an error. */
export const READ_TEXT = `${XCLIP} -o 2>/dev/null || true`;
export const READ_TARGETS = `${XCLIP} -o -t TARGETS 2>/dev/null || true`;
export const COUNT_PNG = `${PNG} | wc -c`;
export const READ_PNG = `${PNG} | head -c ${IMAGE_BACK_MAX} | base64 | tr -d '\\n'`;

export const STAMP_SCRIPT = `targets=$(${READ_TARGETS})
offers() { printf '%s\\n' "$targets" | grep -qx "$1"; }
if offers image/png && ! offers UTF8_STRING; then
  ${PNG} | head -c 1048576 | cksum
else
  ${XCLIP} -o 2>/dev/null | cksum
fi`;

/** Prints the second string of `WM_CLASS`, or nothing. The image's xdotool has no command for the class. */
export const WINDOW_CLASS = `xprop -id "$(xdotool getactivewindow 2>/dev/null || echo 0x1)" WM_CLASS 2>/dev/null |
  sed -n '1s/^[^"]*"[^"]*", "\\([^"]*\\)".*/\\1/p'`;

/**
 * Takes kind, folder, name and size as arguments and the content as input. Prints the window class, and for a stored
 * file its path. Exits with 3 if the file cannot be stored.
 *
 * The name is chosen after the upload. `mv -n` leaves the file where it is if the name exists, so that two uploads of
 * one name never overwrite each other. Hard links would not work on every disk of a person's computer.
 */
export const PASTE_SCRIPT = `kind=$1 folder=$2 name=$3 size=$4
class=$(${WINDOW_CLASS})
case $class in
  *Terminal* | *terminal* | XTerm | xterm | UXTerm | URxvt | urxvt | kitty | Alacritty | alacritty) terminal=yes ;;
  *) terminal= ;;
esac

if [ "$kind" = text ]; then
  ${WRITE_TEXT} || exit
  printf '%s\\n' "$class"
  exit 0
fi
if [ "$kind" = image ] && [ -z "$terminal" ]; then
  ${WRITE_PNG} || exit
  printf '%s\\n' "$class"
  exit 0
fi

mkdir -p "$folder" || exit 3
part=$folder/.norv-upload-$$
trap 'rm -f "$part"' EXIT
trap 'exit 3' HUP INT TERM PIPE
rm -f "$part"
cat >"$part" || exit 3
[ "$size" -eq 0 ] || [ "$(wc -c <"$part")" -eq "$size" ] || exit ${INCOMPLETE_STATUS}

case $name in
  ?*.*) stem=\${name%.*} extension=.\${name##*.} ;;
  *) stem=$name extension= ;;
esac
path=$folder/$name
number=1
until problem=$(mv -nT "$part" "$path" 2>&1); [ ! -e "$part" ]; do
  if [ ! -e "$path" ] && [ ! -L "$path" ]; then
    printf '%s\\n' "$problem" >&2
    exit 3
  fi
  number=$((number + 1))
  path="$folder/$stem ($number)$extension"
done

if [ -n "$terminal" ]; then
  printf "'%s'" "$(printf %s "$path" | sed "s/'/'\\\\\\\\''/g")"
else
  printf %s "$path"
fi | ${WRITE_TEXT}
printf '%s\\n%s\\n' "$class" "$path"`;
