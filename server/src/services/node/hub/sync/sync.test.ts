/*
 * Runs whole syncs between a hub folder and a test node, then compares the files on both sides.
 * The callback in `node.run` plays the agent: what it edits happens between the sync before the
 * run and the one after it. Edits outside the callback stand for people, other runs or a broken
 * connection. `node.log` records the types of the messages, which shows whether a sync transferred
 * anything. All edits share one clock that only moves forward, so a later edit has a later time.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, readdirSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nodeScene, read, runOn, write } from '../testing.ts';
import { findCaseCollisions } from './case-collisions.ts';
import { removeFromNode } from './index.ts';

// Notices of a sync also reach `console.warn`. The spy keeps them out of the output and lets the
// conflict test check the call.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Writes a file with its own modification time, because all writes of a test would otherwise fall into the same second.
 */
let seconds = 1_700_000_000;
/**
 * "changed 1" and "changed 2" have the same size, so only the time tells a sync that the file is
 * different. The ten seconds are added after the write and set explicitly, independent of the real
 * clock.
 */
function edit(path: string, content: string): void {
  write(path, content);
  seconds += 10;
  utimesSync(path, seconds, seconds);
}

test("a run gets the hub's files, and its changes are transferred back", async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  // `__proto__` and `constructor` would hit inherited properties if a file list were an ordinary
  // object. "-C.." looks like an option to a command-line tool.
  for (const name of ['changed', 'deleted', 'same', '__proto__', '-C..', 'a/constructor']) {
    edit(join(folder, name), `${name} 1`);
  }
  edit(join(folder, 'repo/.git/config'), 'from the hub');
  node.run = () => {
    expect(read(node.path(folder, '__proto__'))).toBe('__proto__ 1');
    edit(node.path(folder, 'changed'), 'changed 2');
    edit(node.path(folder, 'new/constructor'), 'new');
    edit(node.path(folder, 'repo/.git/config'), 'from an agent');
    // On a disk that ignores case, `.GIT` is the same folder as `.git`, so a hook placed there
    // must not return either. The listing of `repo` below proves that it did not.
    edit(node.path(folder, 'repo/.GIT/hooks/post-checkout'), 'from an agent');
    rmSync(node.path(folder, 'deleted'));
    return 3;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 3, stderr: '' });
  expect(read(join(folder, 'changed'))).toBe('changed 2');
  expect(read(join(folder, 'new/constructor'))).toBe('new');
  expect(read(join(folder, 'deleted'))).toBeNull();
  expect(read(join(folder, 'same'))).toBe('same 1');
  expect(read(join(folder, 'repo/.git/config'))).toBe('from the hub');
  expect(readdirSync(join(folder, 'repo'))).toEqual(['.git']);

  // The only difference now is the git folder, for which the hub's version counts.
  node.log.length = 0;
  node.run = () => {
    expect(read(node.path(folder, 'repo/.git/config'))).toBe('from the hub');
    return 0;
  };
  await runOn(connection, [folder]);
  // The `unpack` before `start` restores the git configuration. The next run has no `unpack`,
  // because by then both sides agree and `send` returns early.
  expect(node.log).toEqual(['manifest', 'unpack', 'start', 'manifest']);
  node.log.length = 0;
  await runOn(connection, [folder]);
  expect(node.log).toEqual(['manifest', 'start', 'manifest']);
});

test('the git folder of a clone that an agent made on the node stays there as long as the clone', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  const head = (clone: string) => read(node.path(folder, clone, '.git/HEAD'));
  edit(join(folder, 'plan'), 'plan');
  node.run = async () => {
    // The callback replaces itself first, so the nested run below and the later runs end at once
    // instead of cloning again.
    node.run = () => 0;
    // So far each clone consists of a git folder only, and the hub has no file of it. The nested
    // run must not take this for a folder that the hub has deleted.
    for (const clone of ['app', 'old']) edit(node.path(folder, clone, '.git/HEAD'), 'unpushed');
    // Another run begins before git has written the first file of the clone.
    await runOn(connection, [folder]);
    for (const clone of ['app', 'old']) edit(node.path(folder, clone, 'main.ts'), 'code');
    return 0;
  };
  for (let run = 0; run < 2; run++) await runOn(connection, [folder]);
  expect([head('app'), head('old'), read(join(folder, 'app/.git/HEAD'))]).toEqual([
    ...['unpushed', 'unpushed', null],
  ]);

  // `old/main.ts` had come to the hub, so its absence now counts as a deletion. With it the last
  // ordinary file of `old` goes, and the git folder follows. `app` still has its file on the hub
  // and keeps its git folder.
  rmSync(join(folder, 'old'), { recursive: true });
  await runOn(connection, [folder]);
  expect([head('app'), head('old')]).toEqual(['unpushed', null]);
  // Git folders that stay on the node are not recorded in the state, so `removeFromNode` deletes
  // `main.ts` but does not name the git folder.
  await removeFromNode(connection, folder);
  expect([head('app'), read(node.path(folder, 'app/main.ts'))]).toEqual(['unpushed', null]);
});

test('a clone from the hub keeps the commits that an agent adds on the node until they are published', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  // The origin lies beside the synced folder, so it does not travel, and both clones reach it by
  // the same path.
  const [origin, onHub, onNode] = [join(folder, '../origin'), join(folder, 'app'), node.path(folder, 'app')];
  const git = (clone: string, ...args: string[]) =>
    execFileSync('git', ['-C', clone, '-c', 'user.name=a', '-c', 'user.email=a@b.example', ...args], {
      encoding: 'utf8',
    });
  const commit = (clone: string, name: string) => {
    edit(join(clone, name), name);
    git(clone, 'add', name);
    git(clone, 'commit', '-qm', name);
    seconds += 10;
    // Files that have the same size and were written in the same second count as the same.
    for (const name of ['refs/heads/main', 'index']) utimesSync(join(clone, '.git', name), seconds, seconds);
  };
  const history = (clone: string) => git(clone, 'log', '--format=%s').trim().split('\n');
  git(folder, 'init', '-q', '--bare', '-b', 'main', origin);
  git(folder, 'init', '-q', '-b', 'main', onHub);
  git(onHub, 'remote', 'add', 'origin', origin);
  commit(onHub, 'first');
  // The run leaves two things that only the node has: a commit on the branch and a stash.
  node.run = () => {
    node.run = () => 0;
    commit(onNode, 'by the node');
    edit(join(onNode, 'first'), 'stashed');
    git(onNode, 'stash');
    return 0;
  };
  await runOn(connection, [folder]);
  await removeFromNode(connection, folder);
  // Now the histories diverge after "first", and neither side knows the newest commit of the
  // other. Two runs check that the node's git folder also survives once the first has stored a new
  // state.
  commit(onHub, 'by the hub');
  for (let run = 0; run < 2; run++) await runOn(connection, [folder]);
  expect([history(onNode), history(onHub)]).toEqual([
    ['by the node', 'first'],
    ['by the hub', 'first'],
  ]);

  // The push publishes the commit but not the stash, so the git folder still has to stay. Only
  // after the stash is dropped may the hub's version replace it, because the hub has a commit that
  // the node does not know.
  git(onNode, 'push', '-q', 'origin', 'main');
  await runOn(connection, [folder]);
  expect(git(onNode, 'stash', 'list')).toContain('by the node');
  git(onNode, 'stash', 'drop', '-q');
  await runOn(connection, [folder]);
  expect(history(onNode)).toEqual(['by the hub', 'first']);
  // `git fsck` prints nothing here only if the replaced folder is consistent, without dangling
  // objects left from the old history.
  expect(git(onNode, 'fsck')).toBe('');

  commit(onNode, 'published');
  // The push needs force, because the origin still has "by the node", which the new history does
  // not contain. This time the published commit stays on the node: the hub has no newer commit
  // that the node lacks.
  git(onNode, 'push', '-qf', 'origin', 'main');
  await runOn(connection, [folder]);
  expect(history(onNode)).toEqual(['published', 'by the hub', 'first']);
});

test("a project's briefing does not return, and the next run has the hub's version again", async () => {
  const asked: string[] = [];
  const scene = await nodeScene({
    // `push` returns the new length, so the first part is always true and only records the path. A
    // file is then protected if a `PROJECT.md` lies beside it on the hub.
    isProtected: (path) => asked.push(path) > 0 && read(join(path, '../PROJECT.md')) !== null,
  });
  const { node, connection } = await scene.connect();
  const { folder } = scene;
  for (const name of ['bau/PROJECT.md', 'bau/MEMORY.md', 'bau/a.txt']) edit(join(folder, name), 'hub');
  node.run = () => {
    // The four names are different cases: a changed briefing, a memory file in other letter case,
    // a memory file in a subfolder without a briefing, and a briefing in a folder that is new to
    // the hub. Only the last two may return.
    for (const name of ['bau/PROJECT.md', 'bau/memory.md', 'bau/files/MEMORY.md', 'neu/PROJECT.md']) {
      edit(node.path(folder, name), 'node');
    }
    rmSync(node.path(folder, 'bau/MEMORY.md'));
    return 0;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
  const files = readdirSync(folder, { recursive: true }).map(String);
  // Folders have no dot in their names here, so the filter leaves only files.
  expect(files.filter((name) => /[.]/.test(name)).sort()).toEqual([
    ...['bau/MEMORY.md', 'bau/PROJECT.md', 'bau/a.txt', 'bau/files/MEMORY.md', 'neu/PROJECT.md'],
  ]);
  expect(read(join(folder, 'bau/PROJECT.md'))).toBe('hub');
  // Ordinary names must be sorted out before the protection is looked up.
  expect(asked.some((path) => path.endsWith('a.txt'))).toBe(false);

  node.run = () => {
    expect(['PROJECT.md', 'MEMORY.md'].map((name) => read(node.path(folder, 'bau', name)))).toEqual([
      ...['hub', 'hub'],
    ]);
    return 0;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
});

test('files are exchanged while a run works, without disturbing it', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  const target = connection.target();
  const onNode = (name: string) => node.path(folder, name);
  for (const name of ['edited', 'deleted', 'app/.git/config']) edit(join(folder, name), 'old');
  let endRun = (_code: number) => {};
  // The promise stays open until `endRun` is called, so the run is still working while the test
  // syncs.
  node.run = () =>
    new Promise((resolve) => {
      endRun = resolve;
    });
  const run = runOn(connection, [folder]);
  await vi.waitFor(() => expect(node.log).toContain('start'));

  edit(onNode('report.md'), 'report');
  edit(onNode('edited'), 'by the run');
  rmSync(onNode('deleted'));
  edit(onNode('app/.git/config'), 'by the run');
  // Both sides have now changed "edited". The hub keeps its own version and gets the run's beside
  // it, while the node's file is left alone until the run ends.
  edit(join(folder, 'edited'), 'by the hub');
  edit(join(folder, 'copy.pdf'), 'copy');
  await target.sync?.([folder]);
  expect(read(join(folder, 'report.md'))).toBe('report');
  expect(read(onNode('copy.pdf'))).toBe('copy');
  const touched = ['edited', 'deleted', 'app/.git/config'].map((name) => read(onNode(name)));
  expect(touched).toEqual(['by the run', null, 'by the run']);
  expect(String(await target.readFile?.(folder, 'edited'))).toBe('by the run');
  expect(await target.readFile?.(folder, 'deleted')).toBeNull();

  // A copy that the run has not changed is replaced by a newer one.
  edit(join(folder, 'copy.pdf'), 'newer copy');
  await target.sync?.([folder]);
  expect(read(onNode('copy.pdf'))).toBe('newer copy');

  endRun(0);
  // No conflict is reported here, because the sync during the run has already placed the copy and
  // recorded the node's version.
  expect(await run).toEqual({ code: 0, stderr: '' });
  const results = ['edited', 'edited.conflict-mac', 'deleted'].map((name) => read(join(folder, name)));
  expect(results).toEqual(['by the hub', 'by the run', null]);
});

test('a run starts only with the configuration that the daemon has written', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  const run = 'tasks/tsk_1';
  const skill = `${run}/.norv-skills/skills/a/SKILL.md`;
  // These files are new on the node, so no earlier state lists them. They must be deleted all the
  // same, also `Claude.md`, whose case differs from the usual name.
  const added = [
    `${run}/.norv-skills/hooks/hooks.json`,
    `${run}/Claude.md`,
    `${run}/.agents/skills/b/SKILL.md`,
  ];
  edit(join(folder, skill), 'safe');
  await runOn(connection, [folder]);
  // The connection broke before these changes could return.
  for (const name of [skill, ...added, `${run}/app/CLAUDE.md`]) edit(node.path(folder, name), 'by an agent');
  node.run = () => {
    expect([skill, ...added].map((name) => read(node.path(folder, name)))).toEqual([
      'safe',
      null,
      null,
      null,
    ]);
    return 0;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
  expect(read(join(folder, skill))).toBe('safe');
  // Only files directly in the run folder are configuration. The same name inside `app` is
  // ordinary work and returns.
  expect(read(join(folder, `${run}/app/CLAUDE.md`))).toBe('by an agent');
});

test('work is not lost by a second run, a lost connection or a restart', async () => {
  const { folder, connect } = await nodeScene();
  const first = await connect();
  edit(join(folder, 'plan'), 'plan 1');
  first.node.run = async ({ id }, node) => {
    // The callback serves both runs. The second `start` in the log belongs to run B, which ends at
    // once.
    if (node.log.filter((type) => type === 'start').length > 1) return 0;
    edit(node.path(folder, 'by A'), 'work of A');
    edit(node.path(folder, 'plan'), 'plan 2');
    // Run B starts and ends while run A is still working.
    await runOn(first.connection, [folder]);
    edit(node.path(folder, 'late'), 'late work of A');
    node.socket.terminate();
    return id ? 0 : 1;
  };
  const { error } = await runOn(first.connection, [folder]);
  expect(error).toBe('Mac-Verbindung getrennt');
  // The sync after run B brought the first file of A to the hub. "late" was written after that
  // sync, and the connection ended before another one.
  expect([read(join(folder, 'by A')), read(join(folder, 'late'))]).toEqual(['work of A', null]);

  // The new connection finds the stored state, so "late" counts as new work and is fetched before
  // the run starts.
  const { node, connection } = await connect();
  node.run = () => {
    expect(read(node.path(folder, 'late'))).toBe('late work of A');
    return 0;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
  expect(read(join(folder, 'late'))).toBe('late work of A');
  expect(read(join(folder, 'plan'))).toBe('plan 2');
});

test('if both sides change a file, both sides keep both versions', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  edit(join(folder, 'a.txt'), '0');
  const fight = (version: number) => {
    node.run = () => {
      edit(join(folder, 'a.txt'), `hub ${version}`);
      edit(node.path(folder, 'a.txt'), `node ${version}`);
      return 0;
    };
  };
  fight(1);
  const { stderr } = await runOn(connection, [folder]);
  expect(stderr).toBe('[norv] Konflikt beim Abgleich (Fassung vom Mac als .conflict-mac): a.txt\n');
  expect(console.warn).toHaveBeenCalledWith(stderr.trim());
  // The name `a.txt.conflict-mac` is taken by "node 1", which has other content, so "node 2" gets
  // the number 2.
  fight(2);
  await runOn(connection, [folder]);
  // A run without changes reports nothing, and its first sync leaves the node with the hub's
  // version and both copies.
  node.run = () => 0;
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
  for (const place of [folder, node.path(folder)]) {
    expect(readdirSync(place).sort()).toEqual(['a.txt', 'a.txt.2.conflict-mac', 'a.txt.conflict-mac']);
    expect(read(join(place, 'a.txt'))).toBe('hub 2');
    expect(read(join(place, 'a.txt.conflict-mac'))).toBe('node 1');
    expect(read(join(place, 'a.txt.2.conflict-mac'))).toBe('node 2');
  }
});

test("a folder that disappears on the node does not delete the hub's files", async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  edit(join(folder, 'a/b'), 'b');
  node.run = () => {
    rmSync(node.path(folder), { recursive: true });
    return 0;
  };
  // The run keeps its exit code although the sync after it fails. An empty or unreadable folder is
  // not taken as a deletion of its files.
  const { code, stderr } = await runOn(connection, [folder]);
  expect(code).toBe(0);
  expect(stderr).toMatch(/^\[norv\] Abgleich vom Mac fehlgeschlagen: /);
  expect(read(join(folder, 'a/b'))).toBe('b');
  // Before a run, the same loss is no error: the folder is treated as unknown and filled again
  // from the hub.
  node.run = () => {
    expect(read(node.path(folder, 'a/b'))).toBe('b');
    return 0;
  };
  expect(await runOn(connection, [folder])).toEqual({ code: 0, stderr: '' });
});

test('a laptop that is restored from its backup neither deletes nor replaces newer work', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  for (const name of ['same', 'plan', 'later deleted']) edit(join(folder, name), `${name} 1`);
  await runOn(connection, [folder]);
  const copies = node.path(folder);
  cpSync(copies, `${copies}-backup`, { recursive: true });
  node.run = () => {
    edit(node.path(folder, 'plan'), 'plan 2');
    edit(node.path(folder, 'new'), 'new');
    return 0;
  };
  await runOn(connection, [folder]);
  rmSync(copies, { recursive: true });
  // The path is the same, but another folder now lies there, in the state before "plan 2" and
  // "new".
  renameSync(`${copies}-backup`, copies);
  write(node.path(folder, 'only in the backup'), 'kept');

  node.run = () => 0;
  await runOn(connection, [folder]);
  // "new" is missing in the backup but is not deleted on the hub, and the old "plan 1" gets
  // another name. "same" has equal content and needs no copy, even if its time differs.
  const files = ['later deleted', 'new', 'only in the backup', 'plan', 'plan.conflict-mac', 'same'];
  for (const place of [folder, copies]) {
    expect(readdirSync(place).sort()).toEqual(files);
    expect(['plan', 'plan.conflict-mac', 'new'].map((name) => read(join(place, name)))).toEqual([
      ...['plan 2', 'plan 1', 'new'],
    ]);
  }
  // From now on, the folder is known again.
  node.run = () => {
    rmSync(node.path(folder, 'later deleted'));
    return 0;
  };
  await runOn(connection, [folder]);
  expect(read(join(folder, 'later deleted'))).toBeNull();
});

test('copies that a person removes from the laptop are not deleted on the hub', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  for (const name of ['Huber/a', 'Maier/a']) edit(join(folder, name), name);
  await runOn(connection, [folder]);
  // This happens while no run works, unlike a deletion in `node.run`, so it counts as cleaning up
  // and the files are sent again.
  rmSync(node.path(folder, 'Maier'), { recursive: true });
  await runOn(connection, [folder]);
  expect([read(join(folder, 'Maier/a')), read(node.path(folder, 'Maier/a'))]).toEqual(['Maier/a', 'Maier/a']);
});

test('files below a folder that the node cannot read stay on the hub', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  edit(join(folder, 'a/b'), 'b');
  edit(join(folder, 'c'), 'c');
  await runOn(connection, [folder]);
  // Answers the manifest request in place of the node. The entry for "c" is its size of 1 byte and
  // its time, which is still `seconds` because "c" was edited last.
  node.before = ({ t, ...message }) => {
    if (t !== 'manifest' || !('id' in message)) return;
    const manifest = { c: [1, seconds] };
    node.send({ t: 'response', id: message.id, ok: true, manifest, unreadable: ['a'] });
  };
  await runOn(connection, [folder]);
  expect(read(join(folder, 'a/b'))).toBe('b');
});

test('changes that cannot be transferred are kept on the node', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  edit(join(folder, 'a/b'), '1');
  await runOn(connection, [folder]);
  edit(node.path(folder, 'a/b'), '2');
  edit(node.path(folder, 'a/new'), 'new');
  // A container of the hub has replaced the folder with a link.
  rmSync(join(folder, 'a'), { recursive: true });
  // Writing through this link would place the node's files in `/tmp`, outside the synced folder.
  symlinkSync('/tmp', join(folder, 'a'));
  const { stderr } = await runOn(connection, [folder]);
  expect(stderr).toContain(
    'Vom Mac nicht übernommen (zu groß, Verknüpfung im Weg oder keine normale Datei): ',
  );
  // The hub lacks both files now, but changes that were not transferred must be neither
  // overwritten nor deleted on the node.
  expect([read(node.path(folder, 'a/b')), read(node.path(folder, 'a/new'))]).toEqual(['2', 'new']);
  rmSync(join(folder, 'a'));
  await runOn(connection, [folder]);
  expect(read(join(folder, 'a/new'))).toBe('new');
  // The hub has lost "a/b" while the node changed it from "1" to "2", which is a conflict, so it
  // returns under another name. "a/new" was unknown to the hub and keeps its name.
  expect(read(join(folder, 'a/b.conflict-mac'))).toBe('2');
});

test('a stop during the first sync ends the run before it starts', async () => {
  const { folder, connect } = await nodeScene();
  const { node, connection } = await connect();
  // The 60 MB need more than one part, so the stop can fall between two transfers.
  for (let i = 0; i < 3; i++) write(join(folder, `${i}`), Buffer.alloc(20_000_000));
  const process = connection.target().start(['exec', 'x'], {}, { folder: [folder] });
  const ended = new Promise((resolve) => process.on('close', resolve));
  node.before = ({ t }) => {
    if (t === 'unpack') process.endBeforeStart?.();
  };
  expect(await ended).toBeNull();
  await vi.waitFor(() => expect(node.log.filter((type) => type === 'unpack')).toHaveLength(1));
  // Waits long enough for a further `unpack` or a `start` to show up in the log if the stop had no
  // effect.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(node.log).toEqual(['welcome', 'manifest', 'unpack']);
  await runOn(connection, [folder]);
  expect(readdirSync(node.path(folder))).toEqual(['0', '1', '2']);
});

test('a Mac gets only one of several files whose names differ only in case', () => {
  const collisions = (names: string[], onMac: string[] = []) => [
    ...findCaseCollisions(names, (name) => onMac.includes(name)),
  ];
  expect(collisions(['makefile', 'Makefile', 'a/ß', 'a/SS'])).toEqual(['makefile']);
  // A name that the Mac already has wins over the other spelling.
  expect(collisions(['Makefile', 'makefile'], ['makefile'])).toEqual(['Makefile']);
  // `SRC` as a file cannot exist beside a folder `src`, so all files below the folder are left
  // out, in either spelling.
  expect(collisions(['Src/a', 'src/b', 'src/c/d', 'SRC'])).toEqual(['Src/a', 'src/b', 'src/c/d']);
  expect(collisions(['__proto__', 'a/__proto__', 'constructor'])).toEqual([]);
});
