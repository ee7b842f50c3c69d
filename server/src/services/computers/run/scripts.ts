/**
 * The programs that start and end a run inside a container. The shell is dash.
 *
 * All runs of a container share one user and one /tmp, so a run's files cannot be trusted. A number from such a file
 * gets a signal only if that process has the run's tag in its command line.
 */

/** The variable that carries the content of the run's secret file into the container. */
export const RUN_SECRET_ENV = 'NORV_RUN_SECRET';

/** The time in seconds between TERM and KILL for processes that a run left behind. */
const REAPER_GRACE_SECONDS = 2;

export function runTag(run: string): string {
  return `norv-run-${run}`;
}

export function runPidPath(run: string): string {
  return `/tmp/${runTag(run)}.pid`;
}

function runGroupPath(run: string): string {
  return `/tmp/${runTag(run)}.group`;
}

export function runSecretPath(run: string): string {
  return `/tmp/${runTag(run)}.secret`;
}

/**
 * Runs a command in the folder `$0` and creates that folder if necessary. On nodes, empty folders are missing because
 * only files are synchronised. For the same reason, no sync removes a link that an earlier run has put in the place of
 * a task's configuration, and the harness would follow it.
 */
export const ENTER_FOLDER = `/bin/mkdir -p "$0" && cd "$0" || exit
case "$0" in */tasks/tsk_*)
  /usr/bin/find .claude .norv-skills .agents .grok CLAUDE.md .mcp.json -type l -delete 2>/dev/null
esac
exec "$@"`;

/** The parts of a harness's login folder that would instruct each agent that uses it, or run programs for it. */
const INSTRUCTIONS = {
  '.codex':
    'AGENTS.md AGENTS.override.md skills rules hooks.json plugins agents prompts memories .env models_cache.json',
  '.grok': 'AGENTS.md rules skills hooks agents plugins commands',
};

/**
 * Runs a command after the login folders of Codex and Grok were cleared of what other agents may have left there. All of
 * the owner's agents share these folders. Logins and sessions stay. The configuration is replaced and never written
 * through, because it may be a link to the login.
 */
export const CLEAR_LOGIN_FOLDERS = `clear() (
  cd "$HOME/$1" 2>/dev/null || exit
  shift
  /bin/rm -rf "$@" ./*.config.toml
  new=$(/bin/mktemp .config.XXXXXX) || exit
  [ -L config.toml ] || [ ! -d config.toml ] || /bin/rm -rf config.toml
  /bin/mv -fT "$new" config.toml
)
${Object.entries(INSTRUCTIONS)
  .map(([folder, names]) => `clear ${folder} ${names}`)
  .join('\n')}
exec "$@"`;

/**
 * The start script. `$0` is the run id, and the arguments are the reaper's command line. It moves the secret into a
 * file and the Claude login onto a descriptor, so that no long-lived process has them in its environment.
 *
 * INT and TERM are ignored until the reaper takes over the pid file. They would end only `setsid`, and the docker
 * client would report the end of a run that is just beginning.
 */
export const RUN_SHIM = `trap '' INT TERM
echo $$ > "${runPidPath('$0')}"
if [ -n "\${${RUN_SECRET_ENV}+set}" ]; then
  (umask 077 && printf %s "$${RUN_SECRET_ENV}" > "${runSecretPath('$0')}") || exit 70
  unset ${RUN_SECRET_ENV}
fi
${moveToDescriptor('CLAUDE_CODE_OAUTH_TOKEN', 9, 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR')}
${moveToDescriptor('ANTHROPIC_API_KEY', 8, 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR')}
exec "$@"`;

/**
 * The reaper. Its arguments are the run tag and the CLI's command line. It runs the CLI, passes INT on to it, kills
 * it on TERM or HUP, and afterwards ends every process that the CLI left behind. Killing the run's process group
 * would miss those that have a group of their own; as a subreaper, it inherits them all as children.
 *
 * The working folder is taken off the module path, because an agent's `signal.py` may lie there. Signals are blocked
 * from before the pid file is written until the handlers know the child.
 */
const REAPER_SOURCE = `import sys
sys.path = [entry for entry in sys.path if entry]
import ctypes, os, signal, time
from signal import SIGHUP, SIGINT, SIGKILL, SIGPIPE, SIGTERM, SIGXFSZ

PR_SET_CHILD_SUBREAPER = 36
ctypes.CDLL(None).prctl(PR_SET_CHILD_SUBREAPER, 1, 0, 0, 0)
tag, command = sys.argv[1], sys.argv[2:]
me, group = os.getpid(), os.getpgrp()

def attempt(call, *args):
    try:
        return call(*args)
    except OSError:
        return None

def write(path, number):
    with open(path, "w") as file:
        file.write(str(number))

def read(path):
    with open(path, "rb") as file:
        return file.read()

def reap():
    while (attempt(os.waitpid, -1, os.WNOHANG) or (0,))[0]:
        pass

def leftovers():
    reap()
    found = []
    for name in filter(str.isdigit, os.listdir("/proc")):
        stat = (attempt(read, f"/proc/{name}/stat") or b"").rpartition(b")")[2].split()
        if stat and stat[0] != b"Z" and int(stat[1]) == me:
            found.append((int(name), int(stat[2])))
    return found

handled = {SIGINT, SIGTERM, SIGHUP}
signal.pthread_sigmask(signal.SIG_BLOCK, handled)
attempt(write, f"/tmp/{tag}.group", group)
attempt(write, f"/tmp/{tag}.pid", me)

child = os.fork()
if child == 0:
    try:
        for number in handled | {SIGPIPE, SIGXFSZ}:
            signal.signal(number, signal.SIG_DFL)
        signal.pthread_sigmask(signal.SIG_UNBLOCK, handled)
        os.execvp(command[0], command)
    finally:
        os._exit(127)

attempt(os.close, 8)
attempt(os.close, 9)
for number in handled:
    signal.signal(number, lambda got, _: attempt(os.kill, child, SIGINT if got == SIGINT else SIGKILL))
signal.pthread_sigmask(signal.SIG_UNBLOCK, handled)

code = 1
while ended := attempt(os.wait):
    if ended[0] == child:
        code = os.waitstatus_to_exitcode(ended[1])
        break
signal.pthread_sigmask(signal.SIG_BLOCK, handled)

for number, seconds in [(SIGTERM, ${REAPER_GRACE_SECONDS})] + [(SIGKILL, 0.5)] * 20:
    found = leftovers()
    if not found:
        break
    for pid, its_group in found:
        if its_group != group:
            attempt(os.killpg, its_group, number)
        attempt(os.kill, pid, number)
    end = time.monotonic() + seconds
    while time.monotonic() < end and leftovers():
        time.sleep(0.05)

reap()
os._exit(code if code >= 0 else 128 - code)
`;

/** The reaper as one line for `python3 -c`. A JSON string of ASCII text is also a Python string. */
export const RUN_REAPER = `exec(${JSON.stringify(REAPER_SOURCE)})`;

export function signalReaperScript(run: string, signal: 'INT' | 'TERM'): string {
  return `${readRunNumber('p', runPidPath(run), runTag(run))}
[ -z "$p" ] || kill -s ${signal} "$p"
exit 0`;
}

export function killGroupScript(run: string): string {
  return `${readRunNumber('g', runGroupPath(run), runTag(run))}
[ -z "$g" ] || kill -s KILL -- "-$g"
exit 0`;
}

/** Ends a reaper that outlived its docker client, after its own grace, and removes the secret and group files. */
export function runEndScript(run: string): string {
  return `${readRunNumber('g', runGroupPath(run), runTag(run))}
if [ -n "$g" ] && kill -s TERM -- "-$g" 2>/dev/null; then
  sleep ${REAPER_GRACE_SECONDS + 1}
  kill -s KILL -- "-$g" 2>/dev/null
fi
rm -f ${runSecretPath(run)} ${runGroupPath(run)}
exit 0`;
}

/** Ends every run of the container and removes all run files. For containers that the daemon adopts at its start. */
export const KILL_LEFTOVER_RUNS = `for file in ${runPidPath('*')}; do
  [ -f "$file" ] || continue
  tag=\${file#/tmp/}
  ${readRunNumber('p', '$file', `\${tag%.pid}`)}
  [ -z "$p" ] || kill -s TERM "$p" 2>/dev/null
  rm -f "$file"
done
rm -f ${runSecretPath('*')} ${runGroupPath('*')}
exit 0`;

function moveToDescriptor(variable: string, descriptor: number, descriptorVariable: string): string {
  return `if [ -n "$${variable}" ]; then
  exec ${descriptor}<<END
$${variable}
END
  export ${descriptorVariable}=${descriptor}
  unset ${variable}
fi`;
}

/**
 * Sets a shell variable to the number in a run file, or to nothing if that is no process of the run. 0 and 1 are
 * refused, because `kill` takes them for the sender's own group and, negated, for every process of the user. Only a
 * regular file is read: a pipe in its place would block.
 */
function readRunNumber(variable: string, path: string, tag: string): string {
  return `${variable}=$([ -f "${path}" ] && cat "${path}" 2>/dev/null)
case $${variable} in '' | *[!0-9]* | 0 | 1) ${variable}= ;; esac
[ -z "$${variable}" ] || grep -qaF -e "${tag}" "/proc/$${variable}/cmdline" 2>/dev/null || ${variable}=`;
}
