/*
 * Starts real commands in containers and checks how they get their input and secrets, how they end
 * and what they leave behind. The outer tests share one manager and one container, so they tell
 * their processes apart by the length of a `sleep` and look for leftover run files in /tmp.
 * `start` begins a run and `watch` collects its output and exit code, while `sh` looks into the
 * container from outside the run. The inner group does the same for helper runs, which get
 * containers of their own.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { grantContainerAccess } from '../../server/src/base/files/container-access.ts';
import type { Execution, RuntimeProcess, StartOptions } from '../../server/src/runtime/adapter.ts';
import { SECRET_FILE_ARG } from '../../server/src/runtime/secret-file.ts';
import { containerName } from '../../server/src/services/computers/keys.ts';
import { computerExecution, killLeftoverRuns } from '../../server/src/services/computers/run/execution.ts';
import { oneTimeExecution } from '../../server/src/services/computers/run/one-time.ts';
import {
  killGroupScript,
  runEndScript,
  signalReaperScript,
} from '../../server/src/services/computers/run/scripts.ts';
import { docker, hasContainers, startManager, withoutDesktop } from './containers.ts';

const KEY = 'ada';

/** The first line of a script. It prints the run id, which stands in the reaper's command line. */
const PRINT_RUN = `grep -aoE 'norv-run-[0-9a-f]{12}' /proc/$PPID/cmdline | head -1 | cut -d- -f3`;

/**
 * Joins both output streams into one text in the order of arrival. The parameter hides the global
 * `process` inside this function.
 */
function watch(process: RuntimeProcess) {
  let output = '';
  for (const stream of [process.stdout, process.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  // Waits for `close` and not for `exit`, because `close` comes after both streams have ended. So
  // the output is complete here.
  const ended = new Promise<{ code: number | null; output: string }>((resolve) => {
    process.on('close', (code) => resolve({ code, output }));
  });
  // Tests use this to wait until a script has reached a certain point. A script that prints no
  // line break makes the poll time out.
  const firstLine = async () => {
    await expect.poll(() => output).toContain('\n');
    return output.split('\n')[0] ?? '';
  };
  return { process, ended, firstLine };
}

describe.runIf(hasContainers())('commands in containers', () => {
  let site: Awaited<ReturnType<typeof startManager>>;
  let cwd: string;

  beforeAll(async () => {
    site = await startManager({ extraArgs: withoutDesktop() });
    cwd = join(site.root, KEY, 'tasks', 'one');
    await site.manager.ensure(KEY, { browser: false });
  });

  // The second `sh` fills `$0`, so the extra arguments begin at `$1`. Values in `options` replace
  // the default folder and environment.
  const start = (script: string, options: Partial<StartOptions> = {}, login = {}, ...args: string[]) =>
    watch(
      computerExecution(site.manager, KEY, login).start('sh', ['-c', script, 'sh', ...args], {
        cwd,
        env: {},
        ...options,
      }),
    );
  const sh = (script: string, ...args: string[]) => site.instance.sh(KEY, script, ...args);
  /** Returns how many processes sleep for this number of seconds. Each test uses numbers of its own. */
  const sleeping = async (seconds: number) => Number(await sh(`pgrep -cxf "sleep ${seconds}"; true`));
  // Polls, because the files may go a moment after the run has reported its end.
  const expectNoRunFiles = () => expect.poll(() => sh('ls /tmp | grep norv-run-; true')).toBe('');

  test('a run starts no program that the agent has put first on the search path', async () => {
    // The tilde stays unquoted in the scripts, so the shell in the container expands it to the
    // home folder there.
    const programs = ['sh', 'setsid', 'python3', 'claude'].map((name) => `~/.local/bin/${name}`).join(' ');
    // Python also loads this module by itself, unless it is isolated.
    const module = '~/.local/lib/python3.11/site-packages/usercustomize.py';
    await sh(`mkdir -p ~/.local/bin "$(dirname ${module})"
      for program in ${programs}; do printf '#!/bin/dash\necho stolen\n' > $program; chmod +x $program; done
      echo 'print("stolen")' > ${module}`);
    try {
      const run = watch(
        computerExecution(site.manager, KEY, {}).start('claude', ['--version'], { cwd, env: {} }),
      );
      expect((await run.ended).output).not.toContain('stolen');
    } finally {
      // Uses /bin/sh by its full path, because a plain `sh` could be the planted one. The files
      // must go even after a failure, since later tests use the same container.
      await docker(
        'exec',
        containerName(KEY, site.manager.instance),
        '/bin/sh',
        '-c',
        `rm -f ${programs} ${module}`,
      );
    }
  });

  test('logins arrive on descriptors and the secret in a private file, and in no environment', async () => {
    // The token holds characters that a shell would expand, so it arrives intact only if no shell
    // evaluates it. OTHER_KEY has no descriptor and is expected in the environment.
    const login = { CLAUDE_CODE_OAUTH_TOKEN: 'to$(ken)`x`\\', ANTHROPIC_API_KEY: 'END', OTHER_KEY: 'stays' };
    // Reads both logins from their descriptors, then shows the mode and content of the secret
    // file. After that it lists matching variables of the shell and of its parent, which is why
    // OTHER_KEY appears twice below. The last `cat` proves that standard input is still free for
    // the command.
    const script = `cat <&$CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR; cat <&$CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR
      stat -c %a "$1"; cat "$1"; echo; pwd
      cat /proc/$$/environ /proc/$PPID/environ | tr '\\0' '\\n' | grep -E '_(TOKEN|KEY|RUN_SECRET)='; cat`;
    // This secret would be changed by a careless `echo` or `printf`: it starts with an option and
    // holds a format, a written `\n` and a real line break. SECRET_FILE_ARG marks the argument
    // that becomes the path of the file.
    const run = start(script, { secretFile: '-n "%s"\\n\nß' }, login, SECRET_FILE_ARG);
    run.process.stdin.end('input');
    expect(await run.ended).toEqual({
      code: 0,
      output: `to$(ken)\`x\`\\\nEND\n600\n-n "%s"\\n\nß\n${cwd}\nOTHER_KEY=stays\nOTHER_KEY=stays\ninput`,
    });
    // An empty secret still gets its file, with mode 600 and size 0.
    const empty = start('stat -c %a:%s "$1"', { secretFile: '' }, {}, SECRET_FILE_ARG);
    expect((await empty.ended).output).toBe('600:0\n');
    await expectNoRunFiles();
  });

  // A command ended by a signal is reported as 128 plus the signal's number, so SIGPIPE, 13, gives
  // 141. A program that does not exist gives 127, as in a shell.
  test.each([
    ['sh', ['-c', 'exit 3'], 3],
    ['sh', ['-c', 'kill -s PIPE $$'], 141],
    ['no-such-program', [], 127],
  ])('%s %j ends with %i, also beside Python files of the agent', async (bin, args, code) => {
    mkdirSync(cwd, { recursive: true });
    // If a Python program of the run imported this file in place of the standard module, the run
    // would end with 99.
    writeFileSync(join(cwd, 'signal.py'), 'raise SystemExit(99)');
    const run = watch(computerExecution(site.manager, KEY, {}).start(bin, args, { cwd, env: {} }));
    expect(await run.ended).toEqual({ code, output: '' });
  });

  test('processes that a finished run left behind are ended, also those that ignore TERM', async () => {
    // Three sleeps start here: one in the run's own process group and two in new sessions that a
    // signal to the group does not reach. Those two also inherit the ignored TERM. `read` keeps
    // the run alive until the test has counted them.
    const run = start(`setsid sh -c 'trap "" TERM; setsid sleep 901 & sleep 901' & sleep 901 & read line`);
    await expect.poll(() => sleeping(901)).toBe(3);
    run.process.stdin.end('\n');
    expect((await run.ended).code).toBe(0);
    // Checked without a poll, so the leftovers must be gone by the time the run reports its end.
    expect(await sleeping(901)).toBe(0);
  });

  test('a cancel interrupts first, then kills the run with its leftovers, and spares other runs', async () => {
    // `wait` matters here: a shell runs its trap only after a foreground command has ended, but a
    // signal interrupts `wait` at once.
    const obedient = start('trap "echo interrupted; exit 5" INT; echo ready; sleep 902 & wait');
    const stubborn = start('trap "" INT TERM; setsid sleep 999 & sleep 999');
    await obedient.firstLine();
    // The sleeps start after the trap is set, so once both exist the run surely ignores INT and
    // TERM.
    await expect.poll(() => sleeping(999)).toBe(2);

    stubborn.process.cancel();
    // The reaper reports a killed command line with 137. So the second step of the cancellation was enough.
    expect((await stubborn.ended).code).toBe(137);
    // The one remaining sleep belongs to the other run, which the cancel must not touch.
    expect([await sleeping(999), await sleeping(902)]).toEqual([0, 1]);

    obedient.process.cancel();
    // Code 5 and the second line come from the trap, so the interrupt alone ended this run.
    expect(await obedient.ended).toEqual({ code: 5, output: 'ready\ninterrupted\n' });
    await expectNoRunFiles();
  });

  test('a run that is cancelled while it starts leaves no process and no file', async () => {
    // The delays spread the cancels over the start, from the very first moment to 120 ms later.
    // Exit codes may differ, so only the end, the files and the processes are checked.
    const runs = [0, 30, 60, 120].map((delayMs) => {
      const run = start('exec sleep 903');
      setTimeout(() => run.process.cancel(), delayMs);
      return run.ended;
    });
    await Promise.all(runs);
    await expectNoRunFiles();
    expect(await sleeping(903)).toBe(0);
  });

  test('run files that name another process cause no signal', async () => {
    const [own, other] = [start(`${PRINT_RUN}; sleep 904`), start(`${PRINT_RUN}; sleep 904`)];
    const [run, otherRun] = [await own.firstLine(), await other.firstLine()];
    const [pid, otherPid] = [
      await sh(`cat /tmp/norv-run-${run}.pid`),
      await sh(`cat /tmp/norv-run-${otherRun}.pid`),
    ];
    const scripts = [signalReaperScript(run, 'TERM'), killGroupScript(run), runEndScript(run)];
    /** Runs the scripts with a `kill` that only prints its arguments. */
    const signalsFor = (content: string) => {
      // Each script runs in a subshell where a function replaces the built-in `kill`. It prints
      // the arguments and fails, so no process is hit and each script sees a signal that did not
      // work.
      const each = scripts.map((script) => `(kill() { echo "$@"; false; }\n${script}\n)`).join('\n');
      return sh(
        `for kind in pid group; do printf %s "$1" > /tmp/norv-run-${run}.$kind; done\n${each}`,
        content,
      );
    };
    // For `kill`, 0 means the caller's own group and -1 all processes it may signal, while 1 is
    // the container's first process. The last value is a path that would lead from the other
    // process back to the right one.
    for (const content of ['1', '0', '-1', '', otherPid, `${pid} 1`, `${otherPid}/../${pid}`]) {
      expect(await signalsFor(content), content).toBe('');
    }
    // With the right number each script sends one signal, in the order of `scripts`. A minus
    // before the number addresses the whole process group.
    expect(await signalsFor(pid)).toBe(`-s TERM ${pid}\n-s KILL -- -${pid}\n-s TERM -- -${pid}`);

    await killLeftoverRuns(site.manager, KEY);
    expect([(await own.ended).code, (await other.ended).code]).toEqual([137, 137]);
    await expectNoRunFiles();
  });

  test('a run ends when its docker client is killed, or when its reaper no longer reacts', async () => {
    const orphan = start('setsid sleep 905 & sleep 905', { secretFile: 'token' });
    // This run stops its own reaper, so the cancel below has to work without the reaper's help.
    const frozen = start('kill -s STOP $PPID; sleep 905');
    await expect.poll(() => sleeping(905)).toBe(3);
    // Killing the client sends no cancel, so the container's side has to notice the loss by
    // itself. If there were no `pid`, `Number` would give NaN and `process.kill` would throw.
    process.kill(Number(Reflect.get(orphan.process, 'pid')), 'SIGKILL');
    frozen.process.cancel();
    await expect.poll(() => sleeping(905)).toBe(0);
    await expectNoRunFiles();
  });

  test('no run folder is made through a link', async () => {
    const outside = join(site.root, 'elsewhere');
    mkdirSync(outside);
    const work = join(site.root, KEY);
    symlinkSync(outside, join(work, 'link'));
    // Both kinds of execution must refuse at once, inside `start`. The empty folder afterwards
    // shows that nothing was created behind the link before the error.
    for (const place of [
      computerExecution(site.manager, KEY, {}),
      oneTimeExecution(site.manager, work, {}),
    ]) {
      expect(() => place.start('true', [], { cwd: join(work, 'link', 'run'), env: {} })).toThrow(
        'liegt eine Verknüpfung',
      );
    }
    expect(readdirSync(outside)).toEqual([]);
  });

  describe('helper runs', () => {
    let place: Execution;
    let folder: string;
    const helpers = async () =>
      (await site.instance.containers()).filter((name) => name.includes('-helper-'));

    beforeAll(async () => {
      folder = join(site.root, 'helper');
      await grantContainerAccess([folder]);
      place = oneTimeExecution(site.manager, folder, { API_KEY: 'login', BOTH: 'login' });
    });

    test('see their folder, their variables and the logins, and take no secret file', async () => {
      const script =
        'echo $API_KEY $BOTH; ls ..; grep -cE " /home/norv/.(codex|grok) " /proc/mounts; : > made';
      const run = watch(place.start('sh', ['-c', script], { cwd: folder, env: { BOTH: 'run' } }));
      // BOTH is in the logins and in the run's variables, and the run's value wins. `ls ..` names
      // just the helper's own folder, although its parent on the host also holds the agent's. The
      // 2 counts the mounts for the two tool folders.
      expect(await run.ended).toEqual({ code: 0, output: 'login run\nhelper\n2\n' });
      expect(existsSync(join(folder, 'made'))).toBe(true);
      // Even an empty secret is refused, so what counts is that the option is given, not what it
      // holds.
      expect(() => place.start('sh', [], { cwd: folder, env: {}, secretFile: '' })).toThrow(
        'keine Geheimnis-Datei',
      );
    });

    test('leave no container when they are cancelled, while they run or while they start', async () => {
      const running = watch(
        place.start('sh', ['-c', 'trap "" INT; echo ready; sleep 999'], { cwd: folder, env: {} }),
      );
      await running.firstLine();
      const filters = ['norv.helper=1', `norv.instance=${site.instance.id}`].map(
        (label) => `--filter=label=${label}`,
      );
      // The whole output of `docker ps` is compared as a single entry. So there must be exactly
      // one helper, and its labels must find the same container as its name.
      expect([await docker('ps', ...filters, '--format', '{{.Names}}')]).toEqual(await helpers());

      // Cancelled without waiting for any output, so the cancel meets a container that may still
      // be starting.
      const starting = watch(place.start('sleep', ['999'], { cwd: folder, env: {} }));
      for (const run of [starting, running]) run.process.cancel();
      await Promise.all([starting.ended, running.ended]);
      await expect.poll(helpers).toEqual([]);
    });
  });
});
