/*
 * Takes agents through creation, changes, renaming, archiving and restoring, and compares the
 * files on disk with the records, chats, events and commits that should go with them. The tests
 * play the part of the caller: they move the agent's folder and archive its record without a sync
 * in between, and move its work in a separate later step. A restore is simulated by renaming the
 * archived `agent/` folder back into `agents/` and calling `sync`. The last test covers the
 * folders of a removed person, where links must not be followed.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { settingLock } from '@norv/shared/team/agent-rights';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testProject, testTask } from '#db/store/testing.ts';
import { openTaskFile } from '#services/tasks/files.ts';
import { configHistory } from './history.ts';
import { testFolders } from './testing.ts';

describe('a new agent', () => {
  it('gets a folder, a record and a chat, and the commit names the person who created it', () => {
    const { config, store, read, agent } = testFolders({ git: true });
    const mia = store.addUser('Mia');
    // The third argument is the person who creates the agent. Here it makes Mia the owner of a
    // private agent, so the owner of the installation gets no chat with it.
    const ada = agent(
      'Ädä & Co.',
      { visibility: 'private', voice: { provider: 'openai', voice: 'alloy' } },
      mia,
    );
    expect(ada).toMatchObject({
      slug: 'aedae-co',
      visibility: 'private',
      ownerUserId: mia,
      configError: null,
    });
    expect(store.chatForAgent(ada.id, mia)).not.toBeNull();
    expect(store.chatForAgent(ada.id, OWNER_ID)).toBeNull();
    expect(config.voice(ada.id)).toEqual({ provider: 'openai', voice: 'alloy' });
    expect(read('agents/aedae-co/MEMORY.md')).toContain('Gedächtnis von Ädä & Co.');
    expect(configHistory(config, ada.id)).toMatchObject([
      { author: 'ein Mensch', human: true, message: 'Ädä & Co. angelegt' },
    ]);
    // An empty list shows that the creation left no file of the folder uncommitted.
    expect(config.git?.changed()).toEqual([]);
  });

  // The three attempts fail for different reasons: a name that differs from Mia's only in case, a
  // role one character over the limit of 160, and a private agent without a person to own it.
  it('leaves nothing behind when it is refused', () => {
    const { config, store, path, agent } = testFolders();
    const mia = store.addUser('Mia');
    expect(() => agent('mia')).toThrow(HttpError);
    expect(() => agent('Ada', { role: 'x'.repeat(161) })).toThrow('role: höchstens 160 Zeichen');
    expect(() => agent('Ada', { visibility: 'private' })).toThrow(HttpError);
    expect(existsSync(path('agents/ada'))).toBe(false);
    // A leftover folder in `agents/` would be picked up here and reported as a changed agent.
    expect(config.sync().changed).toEqual([]);
    expect(store.agents()).toEqual([]);
    // Compares Mia's chats with those that have no agent. This holds however many other chats she
    // has, and fails as soon as one belongs to an agent.
    expect(store.chats(mia)).toHaveLength(store.chats(mia).filter((chat) => !chat.agentId).length);
  });
});

describe('a change', () => {
  it('rewrites only its own lines of the file, and nothing if nothing differs', () => {
    const { config, read, edit, agent, eventsOf } = testFolders({ git: true });
    const ada = agent('Ada');
    // The extra spaces, the quotes and the comment would be lost if the header were written anew
    // from its parsed values, so they show that the line is left alone.
    edit('agents/ada/AGENT.md', (text) => text.replace(/^role: .*/m, 'role:   "Rechnet"  # noch'));
    const before = read('agents/ada/AGENT.md');
    // The values are compared after trimming, so ` Rechnet` equals the role in the file, and
    // `medium` is already the effort.
    expect(config.change(ada.id, { role: ' Rechnet', effort: 'medium' }, 'human').commit).toBeNull();
    expect(read('agents/ada/AGENT.md')).toBe(before);

    const seen = eventsOf('agent.updated').length;
    const { agent: changed } = config.change(
      ada.id,
      { role: 'Rechnet', effort: 'high', connectors: [' Gmail', 'Gmail'] },
      'Ben',
    );
    expect(changed).toMatchObject({ effort: 'high', connectors: ['Gmail'] });
    // Built from the old text with two replacements, so any other difference in the file fails the
    // test. The two spellings of Gmail become one entry, because names are trimmed before
    // duplicates are dropped.
    expect(read('agents/ada/AGENT.md')).toBe(
      before.replace('effort: medium', 'effort: high').replace('connectors: []', 'connectors: [Gmail]'),
    );
    // The message names the role too, although its line in the file stays as it was.
    expect(config.git?.log(['.'], 1)).toMatchObject([
      { author: 'Ben', message: 'Ada: Rolle, Aufwand, Konnektoren geändert' },
    ]);
    // One change gives exactly one event, and it carries the same record that the caller gets.
    expect(eventsOf('agent.updated').slice(seen)).toEqual([{ type: 'agent.updated', agent: changed }]);
  });

  // A model given in the patch wins if it fits the new harness, as `gpt-5.5` does. A Claude chat
  // model sent along with `grok` does not fit and is translated like the agent's current model. A
  // chat model that is not set stays null.
  it.each([
    [{ harness: 'codex' }, { model: 'gpt-6-astra', chatModel: null }],
    [{ harness: 'codex', model: 'gpt-5.5' }, { model: 'gpt-5.5' }],
    [
      { harness: 'grok', chatModel: 'claude-haiku-9' },
      { model: 'grok-4.7', chatModel: 'grok-4.5' },
    ],
  ])('to another harness takes a model of the same rank: %o', (patch, expected) => {
    const { config, agent } = testFolders();
    const ada = agent('Ada', { model: 'opus' });
    expect(config.change(ada.id, patch, 'human').agent).toMatchObject(expected);
  });

  // The patch comes unchecked from the client, so its values can have any type. `{ toString: 0 }`
  // is the hardest case: putting it into a message as a string would itself throw a TypeError, so
  // the text must show it as JSON.
  it.each([
    [{ harness: 'gpt' }, 'KI-Programm muss claude, codex oder grok sein'],
    [{ mascot: '15' }, 'mascot: Figur 01 bis 14'],
    [{ departmentId: 'nirgends' }, 'Abteilung „nirgends“ gibt es nicht'],
    [{ departmentId: { toString: 0 } }, 'Abteilung „{"toString":0}“ gibt es nicht'],
    [{ connectors: 'Gmail' }, 'connectoren muss eine Liste von Namen sein'],
    [{ level: 'L7' }, 'level: L0, L1, L2 oder L3'],
    [{ name: 5 }, 'name: muss Text sein'],
    [{ name: 'Norvd' }, 'Name des Empfangs'],
    [{ description: {} }, 'description muss Text sein'],
  ])('that makes no sense is refused: %o', (patch, message) => {
    const { config, read, agent } = testFolders();
    const ada = agent('Ada');
    const before = read('agents/ada/AGENT.md');
    expect(() => config.change(ada.id, patch, 'human')).toThrow(message);
    expect(read('agents/ada/AGENT.md')).toBe(before);
  });

  it('of a file that is missing or broken is refused', () => {
    const { config, path, edit, agent } = testFolders();
    const ada = agent('Ada');
    edit('agents/ada/AGENT.md', (text) => text.replace('level: L1', 'level: L5'));
    config.sync();
    expect(() => config.change(ada.id, { effort: 'high' }, 'human')).toThrow(
      /^AGENT.md ist fehlerhaft — erst reparieren \(agents\/ada\/AGENT.md — Zeile/,
    );
    // No sync follows the move, so the record still exists while its file is gone.
    renameSync(path('agents/ada'), path('ada'));
    expect(() => config.change(ada.id, { effort: 'high' }, 'human')).toThrow('agents/ada/AGENT.md fehlt');
  });

  it('of the CEO by a member is refused where it decides what the CEO does', () => {
    const { config, agent } = testFolders();
    const ceo = agent('CEO', { id: 'agt_ceo', heartbeat: 'montags 09:00' });
    const byMember = { person: 'usr_mia' };
    // The patch mixes locked fields with a free one. The message lists just the role and the
    // connectors, and the effort alone is accepted below.
    expect(() =>
      config.change(
        ceo.id,
        { role: 'Spioniert', connectors: ['Gmail'], effort: 'high' },
        'human',
        undefined,
        byMember,
      ),
    ).toThrow('Beim CEO ändert nur der Besitzer: Rolle, Konnektoren.');
    expect(config.change(ceo.id, { effort: 'high' }, 'human', undefined, byMember).agent.effort).toBe('high');
  });

  // The locks grow with what the agent can do. By default a member cannot set the heartbeat or
  // connectors. One connector also locks the role and description, and level L3 locks all six
  // fields tried here.
  it.each([
    [{}, ['heartbeat', 'connectors']],
    [{ connectors: ['Gmail'] }, ['role', 'description', 'heartbeat', 'connectors']],
    [{ level: 'L3' }, ['role', 'description', 'heartbeat', 'connectors', 'effort', 'color']],
  ])('of an agent with %j by a member is refused where its profile is locked', (values, locked) => {
    const { config, agent } = testFolders();
    const { id } = agent('Ada');
    const ada = config.change(id, values, 'human').agent;
    const texts = { role: 'Neu', description: 'Neu', heartbeat: 'alle 4h' };
    const changes = { ...texts, connectors: ['Drive'], effort: 'high', color: '#112233' };
    const refused = Object.entries(changes).filter(([field, value]) => {
      // The shared `settingLock` gives the reason for a lock, and the server must refuse with that
      // same text. Where it gives none, the change has to succeed, since an error would end the
      // test. The accepted changes touch neither level nor connectors, so the record from before
      // the loop remains a valid basis.
      const lock = settingLock(ada, field, 'usr_mia', value);
      const change = () => config.change(id, { [field]: value }, 'human', undefined, { person: 'usr_mia' });
      if (lock) expect(change).toThrow(lock);
      else change();
      return lock;
    });
    // The order is that of the keys in `changes`, because `Object.entries` and `filter` keep it.
    expect(refused.map(([field]) => field)).toEqual(locked);
  });
});

describe('a new name', () => {
  // A name that differs only in case gives the same slug, so the folder stays. `Ada` is taken by
  // the other agent, so the folder becomes `ada-2`.
  it.each([
    ['Buchhaltung', 'buchhaltung', 'buchhaltung'],
    ['Buchhaltung', 'Steuer', 'steuer'],
    ['Buchhaltung', 'Ada', 'ada-2'],
  ])('moves the folder where it no longer fits: from %s to %s', (from, to, slug) => {
    const { config, read, agent } = testFolders();
    agent('Ada');
    const renamed = config.change(agent(from).id, { name: to }, 'human').agent;
    expect(renamed).toMatchObject({ name: to, slug, configError: null });
    // The heading still has the old name, which shows that the folder was moved with its content
    // and not created again.
    expect(read('agents', slug, 'MEMORY.md')).toContain(`Gedächtnis von ${from}`);
  });

  it('keeps the number of the folder while another agent has the plain name', () => {
    const { config, agent } = testFolders();
    agent('Ada');
    const second = agent('Ada');
    // `ADA` gives the slug `ada`, which the first agent holds. The current `ada-2` still fits such
    // a name, so nothing moves.
    expect(config.change(second.id, { name: 'ADA' }, 'human').agent.slug).toBe('ada-2');
  });
});

describe('a deleted agent', () => {
  it('stays deleted while its containers are still running, and all its files come into one folder', () => {
    const { config, store, path, read, agent } = testFolders({ git: true });
    const ada = agent('Ada');
    const ben = agent('Ben');
    // Where the work lies, and where it belongs inside the archive folder. The agent's id drops
    // out of the first three, but `outside` keeps it as part of the run folder's name.
    const folders = {
      [`work/${ada.id}/chat`]: 'work/chat',
      [`members/usr_mia/${ada.id}/chat`]: 'members/usr_mia/chat',
      [`rounds/chat_1/${ada.id}/chat`]: 'rounds/chat_1/chat',
      [`outside/${ada.id}.usr_mia/tasks`]: `outside/${ada.id}.usr_mia/tasks`,
    };
    // The two added folders are not in the map, because they must not be archived: Ada's private
    // folder is deleted, and Ben's work stays.
    for (const folder of [...Object.keys(folders), `private/${ada.id}.usr_mia`, `work/${ben.id}`]) {
      mkdirSync(path(folder), { recursive: true });
    }

    const place = config.archiveFolder(ada);
    store.archiveAgent(ada.id);
    // A change to another agent between the two archiving steps must not bring Ada back. Her work
    // folders are still in place, but only a folder in `agents/` counts as restored.
    config.remember('agent', ben, 'Mag Tee', 'human', 'Ben merkt sich: Mag Tee');
    expect(store.archived(ada.id)).not.toBeNull();
    // Limited to Ada's old path, the log leaves out Ben's later commit.
    expect(config.git?.log(['agents/ada'], 1)).toMatchObject([
      { author: 'Mensch', message: 'Ada gelöscht (archiviert nach archiv/ada-2026-09-23-10-00)' },
    ]);

    config.archiveWork(ada, place);
    expect(place).toBe(path('archive/ada-2026-09-23-10-00'));
    for (const [from, to] of Object.entries(folders)) {
      expect(existsSync(path(from))).toBe(false);
      expect(existsSync(`${place}/${to}`)).toBe(true);
    }
    expect(existsSync(path(`private/${ada.id}.usr_mia`))).toBe(false);
    expect(existsSync(path(`work/${ben.id}`))).toBe(true);
    const readme = read('archive/ada-2026-09-23-10-00/README.md');
    // The same moment reads 10-00 in the folder's name and 12:00 here, so the two use different
    // time zones.
    expect(readme).toContain('# Ada, archiviert am 23.09.26, 12:00\n');
    expect(readme).toContain(
      `Verschieb den Ordner \`agent/\` nach \`${path('agents')}\` und nenn ihn \`ada\``,
    );
    expect(readme).toContain('ohne seine Routinen und Zusagen');
    expect(readme).toContain(`- \`members/<Mensch>/\` nach \`${path('members/<Mensch>', ada.id)}\``);
  });

  // A project's card opens a result by its path in the agent's work folder, so that task's folder
  // must be there even after the agent is archived.
  it('leaves the results of projects where their cards open them, also after a kill while it is archived', () => {
    const { config, engine, store, path, agent } = testFolders();
    const ada = agent('Ada');
    const chatId = store.chatForAgent(ada.id, OWNER_ID)?.id ?? '';
    const [own, inProject] = [testTask(store, ada.id, chatId), testTask(store, ada.id, chatId)];
    store.db
      .prepare('UPDATE tasks SET project_id = ? WHERE id = ?')
      .run(testProject(store, 'prj_bau'), inProject);
    const folder = (taskId: string) => path('work', ada.id, 'tasks', taskId);
    for (const taskId of [own, inProject]) {
      mkdirSync(folder(taskId), { recursive: true });
      writeFileSync(join(folder(taskId), 'a.pdf'), '');
    }
    const place = config.archiveFolder(ada);
    store.archiveAgent(ada.id);
    // The kill comes after the first of the two steps.
    renameSync(path('work', ada.id), join(place, 'work'));
    // The whole work folder is already in the archive, so the first run has to bring the project's
    // task back. The second must not move it away again.
    for (let run = 1; run <= 2; run++) config.archiveWork(ada, place);
    // Throws if the result cannot be opened. The descriptor is closed at once, as only the opening
    // matters.
    closeSync(openTaskFile(engine, inProject, `.norv/tasks/${inProject}/a.pdf`, OWNER_ID).fd);
    expect(readdirSync(path('work', ada.id, 'tasks'))).toEqual([inProject]);
    expect(readdirSync(join(place, 'work/tasks'))).toEqual([own]);
  });

  it('is restored with its chats when its folder is put back, also for people who joined since', () => {
    const { config, store, path, agent, eventsOf } = testFolders();
    const ada = agent('Ada');
    const chat = store.chatForAgent(ada.id, OWNER_ID);
    const place = config.archiveFolder(ada);
    store.archiveAgent(ada.id);
    const mia = store.addUser('Mia');
    agent('Ada');
    // The first archive folder already has this name, which goes down to the minute, so the second
    // gets a number.
    expect(config.archiveFolder({ ...ada, slug: 'ada' })).toBe(`${place}-2`);

    const seen = eventsOf('chat.updated').length;
    // The new folder name differs from the old slug on purpose: the agent keeps its id, and its
    // slug follows the folder.
    renameSync(`${place}/agent`, path('agents/ada-alt'));
    config.sync();
    expect(store.agents()).toContainEqual(
      expect.objectContaining({ id: ada.id, slug: 'ada-alt', configError: null }),
    );
    expect(store.chatForAgent(ada.id, OWNER_ID)?.id).toBe(chat?.id);
    const chats = eventsOf('chat.updated')
      .slice(seen)
      .filter((event) => event.chat.agentId === ada.id);
    // The owner's old chat comes back with its id, and Mia, who joined while Ada was archived,
    // gets one as well.
    expect(chats.map((event) => event.chat.userId)).toEqual([OWNER_ID, mia]);
  });

  it('is restored to the owner if the person to whom it belonged has left', () => {
    const { config, store, path, agent } = testFolders();
    const mia = store.addUser('Mia');
    const steuer = agent('Steuer', { visibility: 'private' }, mia);
    const place = config.archiveFolder(steuer);
    store.archiveAgent(steuer.id);
    // Mia leaves after the archiving, so the restored agent names an owner who no longer exists.
    // It passes to the installation's owner and stays private.
    store.removeUser(mia);
    renameSync(`${place}/agent`, path('agents/steuer'));
    config.sync();
    expect(store.agentsFor(OWNER_ID)).toMatchObject([{ id: steuer.id, visibility: 'private' }]);
    expect(store.chatForAgent(steuer.id, OWNER_ID)).not.toBeNull();
  });
});

it('removing a person deletes all their folders, but not the targets of links in them', () => {
  const { config, path } = testFolders();
  const person = 'usr_mia';
  for (const folder of [
    `members/${person}/agt_a`,
    `private/agt_a.${person}.outside`,
    `outside/agt_a.${person}`,
    'work/agt_a',
  ]) {
    mkdirSync(path(folder), { recursive: true });
  }
  writeFileSync(path('work/agt_a/x'), '');
  // The link leads from Mia's area to the owner's whole work. A removal that followed it would
  // delete `work/agt_a/x`.
  symlinkSync(path('work'), path(`members/${person}/agt_a/link`));
  // The call for the owner must not touch `work` either, which the last line checks for both
  // calls.
  config.removeUserFolders(OWNER_ID);
  config.removeUserFolders(person);
  // Lists the folders that remain, so a failure names them.
  expect(
    [`members/${person}`, `private/agt_a.${person}.outside`, `outside/agt_a.${person}`].filter((name) =>
      existsSync(path(name)),
    ),
  ).toEqual([]);
  expect(existsSync(path('work/agt_a/x'))).toBe(true);
});
