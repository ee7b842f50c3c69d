/*
 * Exercises the memory files through the configuration from `testFolders`, calling `findFact`,
 * `noticeEdits` and `agentFiles` directly. The first tests add, replace and find single facts and
 * then read the file back. Next, a long test plays another program whose edits fall between calls
 * of `noticeEdits`; its steps build on each other, because each settled look changes the stored
 * facts that the next is compared with. The last tests cover refused ids, the length limit and
 * which memories a run is told.
 */
import { renameSync, writeFileSync } from 'node:fs';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testRound } from '#db/store/testing.ts';
import { agentFiles } from './editing.ts';
import { findFact, noticeEdits } from './memory-files.ts';
import { testFolders } from './testing.ts';

/**
 * Author and commit message, spread into the calls after the fact; the person or round id and the
 * section follow them.
 */
const BY = ['Ada', 'Gemerkt'] as const;

describe('a fact', () => {
  it('is written once, also without git', () => {
    const { config, agent, read } = testFolders();
    // Without git even a written fact has no commit, so only `written` tells a new fact from a
    // known one.
    config.git = null;
    const ada = agent('Ada');
    expect(config.remember('agent', ada, ' - Mag \n Tee ', ...BY)).toEqual({ written: true, commit: null });
    expect(config.remember('agent', ada, 'mag tee', ...BY)).toEqual({ written: false, commit: null });
    expect(config.remember('agent', ada, 'Mag Tee.', ...BY).written).toBe(false);
    // `Mag Tee` contains `Mag` but does not say the same, so the shorter fact is added as well.
    expect(config.remember('agent', ada, 'Mag', ...BY).written).toBe(true);
    expect(read('agents/ada/MEMORY.md')).toMatch(/-->\n- Mag Tee\n- Mag\n$/);
    expect(() => config.remember('agent', ada, ' - ', ...BY)).toThrow('Leerer Eintrag');
  });

  it('is removed or corrected without the longer lines that contain it, and reported', () => {
    const { config } = testFolders();
    const removed: unknown[] = [];
    config.onFactsRemoved = (place, facts) => removed.push([place.scope, place.userId, ...facts]);
    const text = () => config.memory('person', null, OWNER_ID);
    const place = { scope: 'person', agent: null, userId: OWNER_ID } as const;
    const full = 'x'.repeat(7_950);
    // This text has 7,981 characters. The correction to `Mag Kaffee!…` adds 53 and passes the
    // limit of 8,000, yet it must succeed.
    config.writePersonMemory(OWNER_ID, `- ${full}\n- Mag Tee nur kalt\n- Mag Tee`);
    expect(config.forget('person', null, 'Tee', ...BY, OWNER_ID).ok).toBe(false);
    expect(config.replaceFact(place, '* mag  TEE!', `Mag Kaffee${'!'.repeat(50)}`, '')).toBe(true);
    // The new sentence already stands in another line, so the old line is dropped instead of
    // leaving a duplicate.
    expect(config.replaceFact(place, 'Mag Kaffee', 'Mag Tee nur kalt.', '')).toBe(true);
    expect(text()).toBe(`- ${full}\n- Mag Tee nur kalt\n`);
    expect(removed).toEqual([
      ['person', OWNER_ID, 'Mag Tee'],
      ['person', OWNER_ID, `Mag Kaffee${'!'.repeat(50)}`],
    ]);
  });

  it('cannot hide other facts from the prompt with a comment mark', () => {
    const { config, agent } = testFolders();
    const ada = agent('Ada');
    // The order matters: with the marks intact, one comment would run from the first fact to the
    // third and swallow `Mag Tee`.
    for (const fact of ['Beginnt mit <!-- x', 'Mag Tee', 'Endet mit -->']) {
      config.remember('agent', ada, fact, ...BY);
    }
    expect(config.promptContext(ada, OWNER_ID).memory).toContain('- Mag Tee\n');
  });

  it('is never found in headings and hints', () => {
    const text = '<!--\n  Eine Zeile = ein Fakt.\n-->\n# Fakt\n- Ein Fakt\nNoch ein Fakt\n';
    // No line equals `Fakt`, so the lines containing it count. Removing the hint keeps its line
    // breaks, so the numbers still fit the original text.
    expect(findFact(text, 'Fakt')).toEqual([4, 5]);
    expect(findFact(text, 'ein fakt')).toEqual([4]);
    // Only punctuation leaves an empty search text, which every line would contain; it must match
    // nothing.
    expect(findFact(text, ' . ')).toEqual([]);
  });

  it('about a person is written into a section, and one about a round into a list', () => {
    const { config, store, read } = testFolders();
    const mia = store.addUser('Mia');
    const round = testRound(store, OWNER_ID, [mia]);
    config.remember('person', null, 'Ben: 030 123', ...BY, mia, 'Kontakte');
    // The chat id leads to the round's file despite the scope `person`, and the section is ignored
    // there.
    config.remember('person', null, 'Trifft sich montags', ...BY, round, 'Kontakte');
    expect(read('people', mia, 'MEMORY.md')).toBe('## Kontakte\n- Ben: 030 123\n');
    expect(read('groups', round, 'MEMORY.md')).toBe('- Trifft sich montags\n');
  });
});

it('edits by another program are reported once the file has stayed the same for a minute', () => {
  const { config, agent, path, read, restarted } = testFolders();
  const ada = agent('Ada');
  config.remember('agent', ada, 'Mag Tee', ...BY);
  config.remember('agent', agent('Ben'), 'Mag süße Äpfel', ...BY);
  const edits: unknown[] = [];
  // Each pass stands for five seconds. Looks count from 0, so 65 seconds make 13 looks and reach
  // the 12 that settles a file, while 60 end at 11.
  const look = (seconds: number, at = config) => {
    at.onMemoryEdited = (_place, edit) => edits.push(edit);
    for (let passed = 0; passed < seconds; passed += 5) noticeEdits(at);
  };
  const file = path('agents/ada/MEMORY.md');
  // The first settled look only stores the facts found, since there is nothing to compare them
  // with.
  look(65);
  config.remember('agent', ada, 'Mag Kuchen', ...BY);
  const text = read('agents/ada/MEMORY.md');
  look(65);
  expect(edits.splice(0)).toEqual([{ removed: [], added: ['Mag Kuchen'] }]);

  writeFileSync(file, text.slice(0, 20));
  look(60);
  // Norvd writes into a file that was lost, as after a full disk.
  writeFileSync(file, '');
  // Two known facts are gone and the file is empty, so it counts as lost: nothing is reported, but
  // the stored facts become an empty list.
  look(65);
  config.remember('agent', ada, 'Mag Obst', ...BY);
  look(65);
  // A missing file is not reported either, but it clears the stored facts. That is why `Mag Obst`
  // is not listed as removed later.
  renameSync(file, `${file}~`);
  look(65);
  renameSync(`${file}~`, file);
  writeFileSync(file, text);
  // In this encoding the file is skipped and its stored facts stay; otherwise its line would seem
  // to be new.
  writeFileSync(path('agents/ben/MEMORY.md'), '- Mag süße Äpfel\n', 'latin1');
  look(65);
  expect(edits.splice(0)).toEqual([
    { removed: [], added: ['Mag Obst'] },
    { removed: [], added: ['Mag Tee', 'Mag Kuchen'] },
  ]);

  writeFileSync(file, text.replace('- Mag Tee\n', '- Mag Kaffee\n'));
  // The known facts are kept in the store's settings, so the new configuration can still compare
  // the edit with them.
  const { config: next } = restarted();
  look(60, next);
  expect(edits).toEqual([]);
  // The first of these looks reaches 12 and reports; later ones go past it and do not report
  // again.
  look(65, next);
  expect(edits).toEqual([{ removed: ['Mag Tee'], added: ['Mag Kaffee'] }]);
});

// The id becomes a folder name, so only letters, digits, `_` and `-` may follow its prefix. A
// valid person id is still no round.
it.each([
  ['person', 'usr_../../x', 'Mensch fehlt'],
  ['person', null, 'Mensch fehlt'],
  ['group', 'usr_owner', 'Runde fehlt'],
  ['group', 'chat_/..', 'Runde fehlt'],
] as const)('the scope %s has no memory for %s', (scope, id, message) => {
  const { config } = testFolders();
  expect(() => config.memory(scope, null, id)).toThrow(expect.objectContaining({ status: 400, message }));
});

it('a memory that is too long is refused and the old one stays', () => {
  const { config } = testFolders();
  // Exactly 8,000 characters fit, because the length is checked before the final line end is
  // added.
  config.writePersonMemory(OWNER_ID, 'x'.repeat(8_000));
  expect(() => config.writePersonMemory(OWNER_ID, 'y'.repeat(8_001))).toThrow('Gedächtnis zu lang.');
  expect(config.memory('person', null, OWNER_ID)).toBe(`${'x'.repeat(8_000)}\n`);
});

it('each run gets the memory of its person or round, without the hints for people', () => {
  const { config, store, agent } = testFolders();
  const ada = agent('Ada');
  const mia = store.addUser('Mia');
  const alone = testRound(store, OWNER_ID);
  const together = testRound(store, OWNER_ID, [mia]);
  config.writeNorvFile('NORV.md', 'Duzt alle', 'human');
  config.remember('norv', null, 'Firma in Kiel', ...BY);
  config.remember('agent', ada, 'Rundet ab', ...BY);
  for (const id of [OWNER_ID, mia, alone, together]) config.remember('person', null, `Von ${id}`, ...BY, id);

  const told = (principal: string) => config.promptContext(ada, principal);
  const all = { norvInstructions: 'Duzt alle', norvMemory: '- Firma in Kiel', memory: '- Rundet ab' };
  // A person's fact without a section lands under `Sonstiges`, while a round's list has no
  // headings.
  const own = (id: string) => `## Sonstiges\n- Von ${id}`;
  expect(told(OWNER_ID)).toEqual({ ...all, personMemory: own(OWNER_ID), groupMemory: '' });
  expect(told(mia)).toEqual({ ...all, personMemory: own(mia), groupMemory: '' });
  expect(told(together)).toEqual({ ...all, personMemory: '', groupMemory: `- Von ${together}` });

  // While this is pending, the shared memory reaches only the owner and the round without other
  // people; `agentFiles` withholds it from Mia, too.
  store.writeSetting('memory:split', 'pending');
  const shared = [OWNER_ID, alone, mia, together].map((id) => told(id).norvMemory);
  expect(shared).toEqual(['- Firma in Kiel', '- Firma in Kiel', '', '']);
  expect(agentFiles(config, ada.id, mia)).toMatchObject({ norvMemory: '', personMemory: `${own(mia)}\n` });
  expect(agentFiles(config, ada.id, OWNER_ID).norvMemory).toContain('Firma in Kiel');
});
