/*
 * Plays a seeded random sequence of edits, git commands, dropped connections and restarts on a
 * person's folder and an agent's mirror of it. Every written text carries its own number, so the
 * texts found in files, git and set-aside folders at the end can be compared with `written`. Texts
 * that a step removes from wherever they still count go into `givenUp` and are not searched for.
 * After each step, a mirror that calls itself current is also compared with the person's folder.
 * The steps share `mirror`, `busy` and `device`, so each is awaited before the next.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testAgent, testTask } from '../../../server/src/db/store/testing.ts';
import type { NodeConnection } from '../../../server/src/services/node/hub/connection.ts';
import { deviceFolders, writeFiles } from '../../../server/src/services/node/project-folders/testing.ts';
import { Mirror } from '../../../server/src/services/projects/mirror/index.ts';
import { mirroredProject, PROJECT_ID } from '../../../server/src/services/projects/mirror/testing.ts';
import { git } from '../../../server/src/services/projects/testing.ts';
import { LONG_RUN, seededRandom } from './run-options.ts';

const STEPS = LONG_RUN ? 400 : 40;
const NAMES = ['a.txt', 'b.txt', 'angebote/c.txt', 'angebote/d.txt', 'neu/e.txt', 'f.txt'];
/** Each text that somebody writes is unique. */
const TEXT = /(?:person|agent)-\d+/g;

const textsIn = (content: string) => content.match(TEXT) ?? [];

/** Returns the texts in the files below a folder, without its repository. */
function textsBelow(folder: string): string[] {
  // A folder named in a message may be missing. Its texts then count as not found, instead of
  // ending the test with a read error.
  if (!existsSync(folder)) return [];
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return paths
    .filter((path) => !path.includes('/.git/'))
    .flatMap((path) => textsIn(readFileSync(path, 'latin1')));
}

/** Returns the texts that somebody can still reach with git. */
function textsInGit(folder: string): string[] {
  // `--reflog` adds commits that no branch reaches any more, such as those from before a rebase.
  // Each line may have a path after the id, so only the 40 characters of the id are kept.
  const ids = git(folder, 'rev-list', '--objects', '--all', '--reflog')
    .split('\n')
    .map((line) => line.slice(0, 40));
  const input = `${ids.join('\n')}\n`;
  // The output holds the contents of all objects, which can exceed the default buffer of
  // `execFileSync`, so the limit is 256 MiB. Trees are binary, and latin1 maps every byte to a
  // character.
  return textsIn(
    execFileSync('git', ['cat-file', '--batch'], { cwd: folder, input, maxBuffer: 1 << 28 }).toString(
      'latin1',
    ),
  );
}

test('in a week of edits, git commands, closed lids and kills, no text is lost and no stale mirror counts as current', async () => {
  const random = seededRandom();
  const folders = deviceFolders();
  vi.stubEnv('HOME', folders.home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    folders.remove();
  });
  const { app, inMirror, device, engine, stateFile, busy } = mirroredProject(folders, { 'a.txt': 'start' });
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'start');
  // The kill step replaces this variable. The closures below read it on each call, so they use the
  // new mirror afterwards.
  let { mirror } = engine;
  await mirror.sync(PROJECT_ID);

  const written = new Set<string>();
  /** The texts that their reader has replaced or discarded on purpose. */
  const givenUp = new Set<string>();
  const told: string[] = [];
  const log: string[] = [];
  const read = (folder: string, path: string) =>
    existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'utf8') : undefined;
  const hashOf = (text?: string) => text && createHash('sha256').update(text).digest('hex');
  const tryGit = (folder: string, ...args: string[]) => {
    try {
      git(folder, ...args);
    } catch {
      // Git refuses some commands, such as a switch that would overwrite changes.
    }
  };
  const writeText = (folder: string, author: 'person' | 'agent') => {
    const path = random.pick(NAMES);
    // Both authors share one count: after `person-0` and `person-1`, the agent's first text is
    // `agent-2`.
    const text = `${author}-${written.size}`;
    written.add(text);
    writeFiles(folder, { [path]: `${text}\n` });
    return `${text} in ${path}`;
  };
  const beginRun = async () => {
    const { text } = await mirror.beforeRun(PROJECT_ID, taskId);
    // These texts can name the folder of replaced files, which the search at the end needs.
    if (text) told.push(text);
    busy.add(taskId);
    return text;
  };
  /**
   * An agent works only in a run, and decides only about texts that nobody else has. What it replaces or deletes itself
   * may still be in the commit of what waits for the laptop, which ends with the next connection.
   */
  const agentGivesUp = async (work: () => unknown, usesGit = false) => {
    if (!busy.has(taskId)) await beginRun();
    const before = textsBelow(inMirror);
    // `work` has to finish synchronously, because the folders are read again right after it.
    const result = work();
    const left = new Set([
      ...textsBelow(inMirror),
      ...textsBelow(app),
      ...(usesGit ? textsInGit(inMirror) : []),
    ]);
    // If the agent overwrites its own `agent-3` before it reaches the person's folder, that text
    // is given up. If it overwrites `person-2`, the text still has to be found at the end.
    for (const text of before) if (!left.has(text) && text.startsWith('agent')) givenUp.add(text);
    return result;
  };
  const personGivesUp = (work: () => unknown) => {
    const before = textsBelow(app);
    const result = work();
    // A text that the person's git still reaches is not given up. Unlike above, the author doesn't
    // matter: the person may also discard an agent's text that has arrived in their folder.
    const left = new Set([...textsBelow(app), ...textsInGit(app)]);
    for (const text of before) if (!left.has(text)) givenUp.add(text);
    mirror.macChanged(device.deviceId, app);
    // Only the steps below sync, so that a seed repeats the run.
    mirror.stop();
    // The mirror has just been told of a change, so it may not claim to be current until it syncs.
    // A missing answer fails here too.
    expect(mirror.answer(PROJECT_ID)?.isCurrent).toBe(false);
    return result;
  };
  const inPersonsGit = (...args: string[]) => personGivesUp(() => tryGit(app, ...args));
  const inAgentsGit = (...args: string[]) => agentGivesUp(() => tryGit(inMirror, ...args), true);
  const endRun = async () => {
    if (!busy.has(taskId)) return 'none';
    const text = await mirror.afterRun(PROJECT_ID, taskId, new Date(0).toISOString());
    busy.clear();
    if (text) told.push(text);
    return text;
  };
  const connect = () => mirror.nodeConnected(device as unknown as NodeConnection);

  const steps: Record<string, () => unknown> = {
    'the person writes': () => personGivesUp(() => writeText(app, 'person')),
    'the agent writes': () => agentGivesUp(() => writeText(inMirror, 'agent')),
    'the person deletes a file': () =>
      personGivesUp(() => rmSync(join(app, random.pick(NAMES)), { force: true })),
    'the person commits': () => {
      // Staging leaves the files as they are, so only the commit has to run inside
      // `personGivesUp`.
      tryGit(app, 'add', '-A');
      return inPersonsGit('commit', '-qm', 'x');
    },
    'the person stashes': () => inPersonsGit('stash', '-u'),
    'the person takes the stash back': () => inPersonsGit('stash', 'pop'),
    'the person switches branches': () => inPersonsGit('switch', '-q', random.pick(['main', 'side'])),
    'the person begins a branch': () => inPersonsGit('switch', '-qc', 'side'),
    'the person rebases': () => inPersonsGit('rebase', random.pick(['main', 'side'])),
    'the person aborts the rebase': () => inPersonsGit('rebase', '--abort'),
    'the agent stashes': () => inAgentsGit('stash', '-u'),
    'the agent discards changes': () => inAgentsGit('checkout', '-q', '--', '.'),
    'the agent cleans up': () => inAgentsGit('clean', '-fdq'),
    'the agent deletes a file': () =>
      agentGivesUp(() => rmSync(join(inMirror, random.pick(NAMES)), { force: true })),
    'a run ends': endRun,
    'another run ends': endRun,
    'the lid closes or opens': async () => {
      device.closed = !device.closed;
      if (device.closed) mirror.nodeGone(device.deviceId);
      else await connect();
    },
    'the line breaks during a sync': async () => {
      // With 3, the third call of `beforeRequest` closes the device. A sync that makes fewer
      // requests runs through undisturbed, and the hook is removed afterwards so that later steps
      // don't trip over it.
      let requests = random.between(1, 6);
      device.beforeRequest = () => {
        if (--requests === 0) device.closed = true;
      };
      await mirror.sync(PROJECT_ID);
      device.beforeRequest = null;
      if (device.closed) mirror.nodeGone(device.deviceId);
    },
    'the daemon is killed and starts again': async () => {
      mirror.stop();
      busy.clear();
      // The new mirror gets the same `engine`, but nothing that the old one held only in its own
      // fields. Runs don't survive the kill, so `busy` is emptied first.
      mirror = new Mirror(engine);
      if (!device.closed) await connect();
    },
  };
  const sync = async () => {
    // The steps may have left the device closed, and the final syncs have to succeed.
    device.closed = false;
    const { error, kept } = await mirror.sync(PROJECT_ID, 'full', { allowDeletes: true });
    expect(error).toBeNull();
    return kept;
  };

  for (let step = 0; step < STEPS; step++) {
    // Every even step writes, so 40 steps produce at least 20 texts. Odd steps pick from all 19
    // entries, two of which end a run, which doubles the chance of that.
    const name = random.pick(step % 2 === 0 ? ['the person writes', 'the agent writes'] : Object.keys(steps));
    log.push(`${name}: ${(await steps[name]?.()) ?? ''}`);
    if (mirror.answer(PROJECT_ID)?.isCurrent) {
      const { base } = JSON.parse(readFileSync(stateFile, 'utf8'));
      // A difference alone is allowed, because the agent's change may still wait. If the base is
      // `person-1` and the person's file still has it, `agent-2` in the mirror is fine. If the
      // person's file has `person-3`, the mirror is stale. The first 64 characters of a base entry
      // are compared as a SHA-256 in hex.
      const stale = NAMES.filter((path) => {
        const [here, there] = [inMirror, app].map((folder) => read(folder, path));
        return here !== there && hashOf(there) !== base[path]?.slice(0, 64);
      });
      expect(stale, log.join('\n')).toEqual([]);
    }
  }
  tryGit(app, 'rebase', '--abort');
  // Git refuses to abort where that would overwrite new files. While the rebase is open, the agents' changes wait.
  tryGit(app, 'rebase', '--quit');
  await endRun();
  await sync();
  await sync();

  told.push(...engine.store.messages(chat.id, 500).map(({ text }) => text ?? ''));
  // A set-aside text counts as found only if a message or a run's text named its folder. The match
  // ends at a colon or white space.
  const places = new Set(told.flatMap((text) => text.match(/\/\S+\/ersetzte-dateien\/[^:\s]+/g) ?? []));
  // The mirror's working files are left out on purpose: a text that exists only there has not
  // reached the person and counts as lost.
  const found = new Set([
    ...textsBelow(app),
    ...textsInGit(app),
    ...textsInGit(inMirror),
    ...[...places].flatMap(textsBelow),
  ]);
  const lost = [...written].filter((text) => !found.has(text) && !givenUp.has(text));
  expect(lost, log.join('\n')).toEqual([]);
  expect(written.size).toBeGreaterThan(5);
}, 900_000);
