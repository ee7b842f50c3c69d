/*
 * Checks what a start makes of the state it finds. Each test prepares the database, the folders,
 * the git repository or the trash, calls `restarted`, and compares the store and the disk
 * afterwards. Versions exist only where `testFolders` is given `git: true`. Commits of offline
 * edits and the warning about a large trash are awaited after the start.
 */
import { existsSync, mkdirSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { interruptedFolders, noteNewFolder } from '#services/new-folders.ts';
import { commitOfflineEdits } from './sync.ts';
import { testFolders } from './testing.ts';

// A stubbed `PATH` or a silenced `console.warn` would otherwise carry over into the next tests,
// and those with versions need git.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

describe('agents that exist only in the database', () => {
  it('get a folder, and their earlier work moves into their work folder', () => {
    const { store, path, read, restarted } = testFolders({ git: true });
    const { agent } = testAgent(store, { name: 'Ada', description: 'Prüft Rechnungen.' });
    const { agent: second } = testAgent(store, { name: 'Ada' });
    // The earlier work lies under the agent's id, not its slug, and must be found under `work`
    // with the same id.
    mkdirSync(path('agents', agent.id, 'chat'), { recursive: true });
    const { config } = restarted();
    expect(existsSync(path('work', agent.id, 'chat'))).toBe(true);
    // Both agents are called Ada, so the second one gets a number.
    expect(store.agent(agent.id)).toMatchObject({ slug: 'ada', configError: null, level: 'L1' });
    expect(store.agent(second.id)).toMatchObject({ slug: 'ada-2', configError: null });
    expect(read('agents/ada/AGENT.md')).toMatch(/Prüft Rechnungen.\n$/);
    // One commit covers both new folders.
    expect(config.git?.log(['.'], 1)).toMatchObject([
      { author: 'Norvd', message: 'Agent-Ordner angelegt (2 aus der Datenbank übernommen)' },
    ]);
  });

  it('keep the memory file that is already in their folder', () => {
    const { config, store, path, agent, restarted } = testFolders();
    const ada = agent('Ada');
    config.remember('agent', ada, 'Mag Tee', 'human', 'Gemerkt');
    // The folder stays, with the memory in it. The start has to restore the agent's file without
    // replacing what is there.
    rmSync(path('agents/ada/AGENT.md'));
    expect(restarted().config.memory('agent', store.agent(ada.id))).toContain('Mag Tee');
  });
});

it('the folder of an agent whose creation was interrupted is removed, or becomes that agent', () => {
  const { store, path, restarted } = testFolders();
  const mia = store.addUser('Mia');
  for (const slug of ['ada', 'ben']) {
    // The note holds what `AGENT.md` below does not say: owner, visibility and incognito. The
    // agent that `ada` becomes must get them from here.
    noteNewFolder(store, 'agents', slug, {
      id: `agt_${slug}`,
      createdBy: 'human',
      userId: mia,
      visibility: 'private',
      incognito: true,
    });
    mkdirSync(path('agents', slug));
    // A temporary file alone does not make an agent, so `ben` is removed. `ada` gets a finished
    // `AGENT.md` below.
    writeFileSync(path('agents', slug, '.AGENT.md.tmp'), '');
  }
  // Without a note, an empty folder is not taken for an interrupted creation and stays.
  mkdirSync(path('agents/cleo'));
  writeFileSync(
    path('agents/ada/AGENT.md'),
    '---\nid: agt_ada\nname: Ada\nrole: Rechnet\nmodel: sonnet\n---\n',
  );
  restarted();
  expect(store.agents()).toMatchObject([
    { id: 'agt_ada', visibility: 'private', ownerUserId: mia, incognito: true, configError: null },
  ]);
  expect(['ben', 'cleo'].map((slug) => existsSync(path('agents', slug)))).toEqual([false, true]);
  // Both notes are used up, whichever way the folder went.
  expect(interruptedFolders(store, 'agents')).toEqual([]);
});

describe('versions', () => {
  it('are not created for unchanged folders, whose files are not rewritten', () => {
    const { config, path, agent, restarted } = testFolders({ git: true });
    agent('Ada');
    // Modification times also reveal a file that was rewritten with the same content.
    const times = () =>
      ['.gitignore', 'NORV.md', 'agents/ada/AGENT.md'].map((name) => statSync(path(name)).mtimeMs);
    const before = [config.git?.log(['.'], 1), times()];
    expect([restarted().config.git?.log(['.'], 1), times()]).toEqual(before);
  });

  it('are created for edits that were made while the daemon was stopped', async () => {
    const { edit, agent, restarted } = testFolders({ git: true });
    agent('Ada');
    edit('NORV.md', (text) => `${text}Duzt alle\n`);
    edit('agents/ada/MEMORY.md', (text) => `${text}- Mag Tee\n`);
    const { config } = restarted();
    // The start does not wait for this commit, so the test does. Both edits end up in one version.
    await commitOfflineEdits(config);
    expect(config.git?.log(['.'], 1)).toMatchObject([
      { author: 'Norvd', message: 'Norvd-Konfiguration', files: ['NORV.md', 'agents/ada/MEMORY.md'] },
    ]);
  });

  // Each row makes git unusable in another way. The settings and the memory must still be written,
  // with `commit: null` as the only difference for the caller.
  it.each([
    [
      'a lock that a killed git left',
      (path: (name: string) => string) => writeFileSync(path('.git/index.lock'), ''),
    ],
    ['a broken repository', (path: (name: string) => string) => writeFileSync(path('.git/HEAD'), '')],
    ['no git', () => void vi.stubEnv('PATH', '/nowhere')],
  ])('are optional: with %s, changes are still saved', (_, damage) => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const { store, path, agent, edit, restarted } = testFolders({ git: true });
    const ada = agent('Ada');
    edit('agents/ada/AGENT.md', (text) => text.replace('level: L1', 'level: L2'));
    // Comes after the edit and before the restart, so the start meets an uncommitted change and an
    // unusable git together.
    damage(path);
    const { config } = restarted();
    expect(store.agent(ada.id)?.level).toBe('L2');
    expect(config.change(ada.id, { effort: 'high' }, 'human')).toMatchObject({
      agent: { effort: 'high' },
      commit: null,
    });
    expect(config.remember('agent', ada, 'Mag Tee', 'human', 'Gemerkt')).toEqual({
      written: true,
      commit: null,
    });
    expect(warn).toHaveBeenCalled();
  });

  it('continue after an old lock file', async () => {
    const { path, agent, edit, restarted } = testFolders({ git: true });
    agent('Ada');
    edit('NORV.md', (text) => `${text}Duzt alle\n`);
    writeFileSync(path('.git/index.lock'), '');
    // The time is in seconds, so the lock appears to date from 2001. Its age is what sets it apart
    // from the fresh lock in the test above, which prevents the commit.
    utimesSync(path('.git/index.lock'), 1e9, 1e9);
    const { config } = restarted();
    await commitOfflineEdits(config);
    expect(config.git?.changed()).toEqual([]);
  });
});

it('the trash keeps displaced files for 30 days', () => {
  const { store, path, clock, restarted } = testFolders();
  const audit = vi.spyOn(store, 'audit');
  // Only the `keep-` entry has a grace period; `rest` is already gone after the first restart.
  mkdirSync(path('.trash/rest/tief'), { recursive: true });
  writeFileSync(path('.trash/keep-x'), 'x');
  const day = 86_400_000;
  // The files were created just now, so the clock moves instead: 29 days is within the limit of
  // 30, and 31 is past it.
  clock.now = new Date(Date.now() + 29 * day);
  restarted();
  expect([existsSync(path('.trash/rest')), existsSync(path('.trash/keep-x'))]).toEqual([false, true]);
  // Removing `rest` is not recorded; only the purge of a kept entry is.
  expect(audit).not.toHaveBeenCalled();
  clock.now = new Date(Date.now() + 31 * day);
  restarted();
  expect(existsSync(path('.trash/keep-x'))).toBe(false);
  expect(audit).toHaveBeenCalledWith('norv', 'trash.keep_purged', 'keep-x', { days: 30 });
});

it('warns of a large trash without delaying the start', async () => {
  const { path, restarted } = testFolders();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  mkdirSync(path('.trash/keep-x/deep'), { recursive: true });
  writeFileSync(path('.trash/keep-x/deep/file'), '');
  // Extends the empty file to 1,610,612,736 bytes without writing any data, which the warning
  // reports as 1,5 GB.
  truncateSync(path('.trash/keep-x/deep/file'), 1.5 * 1024 ** 3);
  restarted();
  // Right after the start there must be no warning yet. If the size were measured during the
  // start, this would fail.
  expect(warn).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith(expect.stringContaining('belegt 1,5 GB')));
});
