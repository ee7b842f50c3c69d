/*
 * Runs the history against real git repositories: `configHistory` lists entries, and their hashes
 * go into `commitDiff` and `resetToCommit`. The tests cover three concerns. An agent must see only
 * its own time in a folder, even if the folder's name is reused. Its history must stay complete
 * and quick to read across renames and hundreds of commits. A reset must bring back texts without
 * touching rights or overwriting changes that no commit holds.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { commitDiff, configHistory, resetToCommit } from './history.ts';
import type { Configuration } from './index.ts';
import { testFolders } from './testing.ts';

/** Makes a commit for each text of the file, faster than the daemon would. */
function commitEach(config: Configuration, file: string, texts: readonly string[]): void {
  // Builds one input stream for `git fast-import`, which needs a single process for all commits.
  const commits = texts.map((text, index) => {
    // Only the first commit names its parent, the present tip of main. Each later one continues
    // the branch within the stream.
    const from = index === 0 ? 'from refs/heads/main^0\n' : '';
    const head = `commit refs/heads/main\ncommitter A <a@b> ${1_700_000_000 + index} +0000\ndata 0\n${from}`;
    // `data` expects a length in bytes. With the number of characters, a text with umlauts would
    // be cut off too early.
    return `${head}M 100644 inline ${file}\ndata ${Buffer.byteLength(text)}\n${text}\n`;
  });
  config.git?.run(['fast-import', '--quiet'], undefined, commits.join(''));
  // The import moves only the branch. Without this, the index and the files on disk would still
  // have the old state and look like new edits.
  config.git?.run(['reset', '--hard', '--quiet']);
}

describe('a folder name that is reused for another agent', () => {
  it('shows nothing of the agent that had it before', () => {
    const { config, store, agent } = testFolders({ git: true });
    const [mia, ben] = [store.addUser('Mia'), store.addUser('Ben')];
    const first = agent('Steuer', { visibility: 'private' }, mia);
    config.remember('agent', first, 'Mia hat Schulden', 'human', 'Gemerkt');
    // Taken before the rename, while the first agent is still in the folder that the second one
    // gets later.
    const secrets = configHistory(config, first.id);
    config.change(first.id, { name: 'Finanzen' }, 'human');

    const second = agent('Steuer', { visibility: 'private' }, ben);
    config.remember('agent', second, 'Mag Tee', 'human', 'Gemerkt');
    const entries = configHistory(config, second.id);
    expect(entries.map(({ message }) => message)).toEqual(['Gemerkt', 'Steuer angelegt']);
    expect(entries.map(({ hash }) => commitDiff(config, second.id, hash).diff).join('\n')).not.toContain(
      'Schulden',
    );
    // The commit of the rename removes the first agent's files from the old folder, so its plain
    // patch would show their content to Ben.
    const departure = configHistory(config, first.id)[0];
    for (const { hash } of [...secrets, departure!]) {
      expect(() => commitDiff(config, second.id, hash)).toThrow(expect.objectContaining({ status: 400 }));
    }
    // At this commit the folder exists, but with the first agent's id in it. That is why the
    // answer differs from the one for an unknown commit.
    expect(() => resetToCommit(config, second.id, secrets[0]!.hash)).toThrow(
      'Dieser Stand gehört zu einem anderen Agenten.',
    );
  });

  it("shows only the new agent's content when two agents swapped folders in one commit", () => {
    const { config, path, agent } = testFolders({ git: true });
    const [ada, ben] = [agent('Ada', { description: 'Geheim' }), agent('Ben')];
    // A swap needs a third name. Only one `sync` follows, so git gets both moves in one commit.
    renameSync(path('agents/ada'), path('agents/x'));
    renameSync(path('agents/ben'), path('agents/ada'));
    renameSync(path('agents/x'), path('agents/ben'));
    config.sync();
    for (const { id } of [ada, ben]) expect(configHistory(config, id)).toHaveLength(2);
    const patches = configHistory(config, ben.id).map(
      ({ hash }) => commitDiff(config, ben.id, hash.slice(0, 7)).diff,
    );
    // Newest first. The swap compares `agents/ben` before it with `agents/ada` after it, which are
    // equal, so the patch is empty. The creation has no entry before it and is compared with the
    // empty tree. A plain patch of `agents/ada` would show Ada's description as removed.
    expect(patches).toEqual(['', expect.stringContaining(`+id: ${ben.id}`)]);
    expect(patches.join()).not.toContain('Geheim');
  });
});

it('reads the history of an agent with many former names with as few git commands as with one', () => {
  const { config, agent } = testFolders({ git: true });
  const ada = agent('Ada');
  const rename = (name: string) => config.change(ada.id, { name }, 'human');
  // Counts the calls of `log` and `versions` for one reading of the history.
  const commandsOfHistory = () => {
    const log = vi.spyOn(config.git!, 'log');
    const versions = vi.spyOn(config.git!, 'versions');
    configHistory(config, ada.id);
    return log.mock.calls.length + versions.mock.calls.length;
  };
  rename('Bea');
  const once = commandsOfHistory();
  // Removes the spies, so that the second count starts at zero.
  vi.restoreAllMocks();
  // Goes back to "Ada" and "Bea" on purpose, so the same folders belong to the agent several
  // times.
  for (const name of ['Cleo', 'Ada', 'Dora', 'Bea', 'Emma']) rename(name);
  expect(commandsOfHistory()).toBe(once);
  const messages = configHistory(config, ada.id).map(({ message }) => message);
  // The creation and six renames.
  expect(messages).toHaveLength(7);
  expect(messages.at(-1)).toBe('Ada angelegt');
});

it('lists what changed under another name after the agent has its old name back', () => {
  const { config, agent } = testFolders({ git: true });
  const ada = agent('Ada');
  const change = (values: { name?: string; role?: string }) => config.change(ada.id, values, 'human');
  const roles = (n?: number) =>
    configHistory(config, ada.id, n).filter(({ message }) => message === 'Bea: Rolle geändert');
  // Fills the cache of former folders while there are none. The cache key contains the commit of
  // the arrival, so the return to `agents/ada` below gets a key of its own. With the agent's id
  // alone, the empty list would be used again and the change under "Bea" would be lost.
  configHistory(config, ada.id);
  change({ name: 'Bea' });
  change({ role: 'Forscht' });
  change({ name: 'Ada' });
  // `agents/ada` has three commits of its own: creation, departure and return. With a limit of 3
  // they fill the list, but the newest is an arrival, so the former folders must still be read.
  // The three newest entries are then the return, the role and the departure.
  expect(roles()).toHaveLength(1);
  // As many entries as there are in the current folder.
  expect(roles(3)).toHaveLength(1);
  const { diff } = commitDiff(config, ada.id, configHistory(config, ada.id)[0]!.hash);
  // The pattern needs a word character after the sign, which skips the `---` and `+++` lines. The
  // return is compared with the last state in `agents/bea`, so only the name differs.
  expect(diff.match(/^[-+]\w.*/gm)).toEqual(['-name: Bea', '+name: Ada']);
});

describe('an earlier state', () => {
  it('is found in a long history, also beyond the entries that a page lists', () => {
    const { config, agent, read } = testFolders({ git: true });
    const ada = agent('Ada', { description: 'Text 0' });
    const file = 'agents/ada/AGENT.md';
    const texts = Array.from({ length: 60 }, (_, index) => read(file).replace('Text 0', `Text ${index + 1}`));
    commitEach(config, file, texts);
    // The default limit is 50 entries. Of the texts 60 down to 0, the last one listed is 60 - 49 =
    // 11.
    const { hash } = configHistory(config, ada.id).at(-1)!;
    expect(commitDiff(config, ada.id, hash).diff).toContain('-Text 10\n+Text 11\n');
    // The creation lies behind the 51 entries that `entriesUntil` reads first, so finding it takes
    // the second, deeper reading.
    const [oldest] = configHistory(config, ada.id, 100).slice(-1);
    for (const [wanted, text] of [
      [hash, 'Text 11'],
      [oldest!.hash, 'Text 0'],
    ] as const) {
      resetToCommit(config, ada.id, wanted);
      expect(read(file)).toContain(text);
    }
  });

  it('is found behind hundreds of changes of the memory, also with a job description of 90 KB', () => {
    const { config, agent } = testFolders({ git: true });
    // 18,000 times 5 bytes are 90,000 bytes. To find the owner, the history asks for `AGENT.md` at
    // every commit, here about 300 times, which comes to some 27 MB.
    const ada = agent('Ada', { description: 'Wort '.repeat(18_000) });
    const facts = Array.from({ length: 300 }, (_, index) => `- Fakt ${index}\n`);
    commitEach(config, 'agents/ada/MEMORY.md', facts);
    const [oldest] = configHistory(config, ada.id, 1000).slice(-1);
    expect(commitDiff(config, ada.id, oldest!.hash).diff).toContain('+Wort Wort');
  });

  it('brings back what its entry is about, from the folder of its time, and never a right', () => {
    const { config, store, agent, edit, read } = testFolders({ git: true });
    const ada = agent('Ada', { description: 'Eins', level: 'L3' });
    config.change(ada.id, { connectors: ['Gmail'], description: 'Zwei', role: 'Rät' }, 'human');
    config.remember('agent', ada, 'Mag Tee', 'human', 'Gemerkt');
    config.change(ada.id, { name: 'Bea', description: 'Drei' }, 'human');
    config.setVoice(ada.id, { voice: 'iris' }, 'human');
    // Takes away the rights that the earlier states still contain. No reset below may bring them
    // back.
    config.change(ada.id, { level: 'L0', connectors: [] }, 'human');
    const rights = { name: 'Bea', slug: 'bea', level: 'L0', connectors: [], configError: null };
    const voice = config.voice(ada.id);
    const states = configHistory(config, ada.id).reverse();
    // Compares only the part before the colon, so the exact list of changed fields does not
    // matter.
    expect(states.map(({ message }) => message)).toEqual(
      [
        ...['Ada angelegt', 'Ada: Rolle, Stellenbeschreibung, Konnektoren geändert', 'Gemerkt'],
        ...['Ada: Name, Stellenbeschreibung geändert', 'Bea: Stimme geändert'],
        'Bea: Stufe, Konnektoren geändert',
      ].map((message) => expect.stringContaining(message.split(':')[0]!)),
    );

    // The description expected after going back to each state, oldest first. Null stands for the
    // entry that changed only the memory.
    const texts = ['Eins', 'Zwei', null, 'Drei', 'Drei', 'Drei'];
    // The list was read before the loop, so the commits that the resets add do not shift the
    // positions.
    for (const [at, { hash }] of states.entries()) {
      const before = store.agent(ada.id)!;
      const memory = config.memory('agent', before);
      // Every other time, the file is broken, and going back repairs it.
      if (at % 2 === 1 && texts[at])
        edit('agents/bea/AGENT.md', (text) => text.replace('level:', 'level: ['));
      // `memory` is set only for an entry that changed nothing but the memory file.
      const { memory: facts } = commitDiff(config, ada.id, hash);
      expect(facts !== undefined, hash).toBe(texts[at] === null);
      try {
        resetToCommit(config, ada.id, hash);
      } catch (error) {
        // The only error allowed. It comes at position 4, for example: the change of the voice
        // left the role and description as they were at position 3, which was just restored.
        expect(error).toMatchObject({ message: 'Die Texte sind schon auf diesem Stand.' });
      }
      const after = store.agent(ada.id)!;
      expect(after).toMatchObject({ ...rights, description: texts[at] ?? before.description });
      // The record has no voice. After a broken file, it can only come from the last valid version
      // in git.
      expect(config.voice(ada.id)).toEqual(voice);
      const kept = config.memory('agent', after);
      // A reset to a memory entry brings back as many facts as its diff announced. Any other reset
      // leaves the memory alone.
      if (facts) expect(kept.match(/^- /gm)).toHaveLength(facts.earlier);
      else expect(kept).toBe(memory);
    }
    expect(read('agents/bea/AGENT.md')).toContain('level: L0');
  }, 180_000);

  it.each<[string, (config: Configuration, agentId: string, hash: string) => unknown]>([
    ['a whole new text', (config, agentId) => config.writeFile(agentId, 'MEMORY.md', 'Neu', 'human')],
  ])('%s first commits what was just written with another program', (_, replace) => {
    const { config, edit, agent } = testFolders({ git: true });
    const ada = agent('Ada');
    const [first] = configHistory(config, ada.id);
    // There is no `sync` after this edit, so the text is in no commit yet when the replacement
    // starts.
    edit('agents/ada/MEMORY.md', (text) => `${text}- Von Hand\n`);
    replace(config, ada.id, first!.hash);
    // The second newest entry, because the replacement has its own commit on top.
    const [, byHand] = configHistory(config, ada.id);
    expect(byHand?.author).toBe('Editor');
    expect(commitDiff(config, ada.id, byHand!.hash).diff).toContain('+- Von Hand');
  });

  it('of the shared files is restored from their own history', () => {
    const { config, agent, read } = testFolders({ git: true });
    agent('Ada');
    // Returns the hash of its commit, which serves as the state to go back to.
    const before = config.writeNorvFile('NORV.md', 'Duzt alle', 'human');
    config.writeNorvFile('NORV.md', 'Siezt alle', 'human');
    expect(configHistory(config, null).map(({ message }) => message)).toEqual([
      'Anweisungen für alle bearbeitet',
      'Anweisungen für alle bearbeitet',
      'Norvd-Konfiguration',
    ]);
    expect(commitDiff(config, null, before ?? '').diff).toContain('+Duzt alle');
    resetToCommit(config, null, before ?? '');
    expect(read('NORV.md')).toBe('Duzt alle\n');
  });

  // `--all` fails the check of the format, so it never reaches git as an option. `abcdef0` has the
  // right format but is not in the history.
  it.each([
    ['--all', 400, 'Ungültiger Commit'],
    ['abcdef0', 409, 'Diesen Stand gibt es im Verlauf nicht.'],
  ])('named %s is refused', (hash, status, message) => {
    const { config, agent } = testFolders({ git: true });
    const ada = agent('Ada');
    expect(() => resetToCommit(config, ada.id, hash)).toThrow(expect.objectContaining({ status, message }));
    // `commitDiff` turns every error from its search into a 400, so both cases get the same status
    // here.
    expect(() => commitDiff(config, ada.id, hash)).toThrow(expect.objectContaining({ status: 400 }));
  });
});

it('keeps a version of a change whose author and message hold a NUL', () => {
  const { config, agent } = testFolders({ git: true });
  const ada = agent('Ada');
  config.remember('agent', ada, 'Mag Tee', 'A\0da', 'Merkt\0sich');
  // In both texts, the NUL has become a space.
  expect(configHistory(config, ada.id)[0]).toMatchObject({ author: 'A da', message: 'Merkt sich' });
});

it('names only its own files in the message of a commit from an editor', () => {
  const { config, store, agent, edit } = testFolders({ git: true });
  const ada = agent('Ada');
  agent('Scheidung', { visibility: 'private' }, store.addUser('Mia'));
  // One `sync` picks up the edits of two agents and of a shared file. The private agent's folder
  // name must not appear in the history of the others.
  for (const file of ['agents/ada/MEMORY.md', 'agents/scheidung/MEMORY.md', 'NORV.md']) {
    edit(file, (text) => `${text}- Von Hand\n`);
  }
  config.sync();
  expect(configHistory(config, ada.id)[0]?.message).toBe('Im Editor geändert: agents/ada/MEMORY.md');
  expect(configHistory(config, null)[0]?.message).toBe('Im Editor geändert: NORV.md');
});

describe('changes that git does not commit', () => {
  // Fits both refusals of `assertVersioned`: git cannot tell what has changed, or it reports a
  // change that is in no commit.
  const refused = expect.objectContaining({
    status: 409,
    message: expect.stringMatching(/^Nicht zurückgesetzt/),
  });

  function start() {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    onTestFinished(() => warn.mockRestore());
    const test = testFolders({ git: true });
    const ada = test.agent('Ada');
    const skill = test.path('agents/ada/skills/mail');
    return {
      ...test,
      ada,
      // A function, because the newest hash changes with every commit.
      newest: () => configHistory(test.config, ada.id)[0]?.hash ?? '',
      writeSkill(text: string) {
        mkdirSync(skill, { recursive: true });
        writeFileSync(`${skill}/SKILL.md`, text);
      },
      // Passes a name and an address along, so git does not depend on the settings of the machine.
      gitInSkill: (...args: string[]) =>
        execFileSync('git', ['-C', skill, '-c', 'user.name=Mia', '-c', 'user.email=mia@x', ...args], {
          stdio: 'pipe',
        }),
    };
  }

  it('in the repository of a new skill do not prevent other commits or resets', () => {
    const { config, agent, ada, newest, writeSkill, gitInSkill, read } = start();
    const ben = agent('Ben');
    const [before] = configHistory(config, ben.id);
    writeSkill('Neu');
    // The skill is now a repository without any commit, which `git add` refuses to add to the
    // outer one. The changes of Ben and Ada must be committed all the same.
    gitInSkill('init');
    const { commit } = config.change(ben.id, { role: 'Rät' }, 'human');
    expect(commitDiff(config, ben.id, commit ?? '').diff).toContain('+role: Rät');
    expect(resetToCommit(config, ben.id, before?.hash ?? '').commit).not.toBeNull();
    const hash = newest();
    config.change(ada.id, { role: 'Rät' }, 'human');
    expect(resetToCommit(config, ada.id, hash).commit).not.toBeNull();
    // The reset touches only Ada's texts, so the skill that was not committed is still on the
    // disk.
    expect(read('agents/ada/skills/mail/SKILL.md')).toBe('Neu');
  });

  // With a foreign `index.lock`, git cannot write its index. With a broken `index`, it cannot even
  // read it. In both cases the changes reach the disk but no commit.
  it.each(['index.lock', 'index'])('are not overwritten by a reset when .git/%s is damaged', (name) => {
    const { config, path, read, edit, ada, newest } = start();
    // Both hashes are read while the repository is still intact.
    const hash = newest();
    const [shared] = configHistory(config, null);
    writeFileSync(path('.git', name), 'kaputt');
    config.change(ada.id, { role: 'Rät' }, 'human');
    edit('NORV.md', () => 'Von Hand');
    expect(() => resetToCommit(config, ada.id, hash)).toThrow(refused);
    expect(() => resetToCommit(config, null, shared?.hash ?? '')).toThrow(refused);
    // The files on the disk hold the only copy of these changes, so the refusal has to come before
    // anything is written.
    expect(read('agents/ada/AGENT.md')).toContain('Rät');
    expect(read('NORV.md')).toBe('Von Hand');
  });
});
