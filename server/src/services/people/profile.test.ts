/*
 * Covers how names are cleaned, stored, shown and refused. The owner's name lives in a setting and
 * a member's in their user record, so several tests run the same steps for both. Names are
 * compared in a stricter form than the one that is stored, which is why lookalikes are refused
 * although their spelling differs.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { assertNotOwner, validUserName } from './names.ts';
import { agentLabel, readUserProfile, updateUserProfile, userLabel, userName } from './profile.ts';

// Cleaning removes angle brackets and direction marks and collapses spaces, but keeps the joiner
// inside an emoji. Unreadable JSON or a name that isn't text counts as no name.
test.each([
  ['{"name":" Ida  <b>\\u202e "}', 'Ida b'],
  ['{"name":"Ida 👩‍👧"}', 'Ida 👩‍👧'],
  ['{"name":"\\u200b"}', null],
  ['{"name":7}', null],
  ['{kaputt', null],
  [null, null],
])('the stored profile %s names the owner %s', (profile, name) => {
  const store = testStore();
  store.writeSetting('owner:profile', profile);
  expect(userName(store, OWNER_ID)).toBe(name);
  expect(userName(store, null)).toBe(name);
});

test('people and agents who have left keep their names in transcripts', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  const { id } = testAgent(store, { name: 'Max' }).agent;
  expect([userName(store, mia), userLabel(store, mia), agentLabel(store, id)]).toEqual(['Mia', 'Mia', 'Max']);
  store.removeUser(mia);
  store.archiveAgent(id);
  expect([userName(store, mia), userLabel(store, mia), agentLabel(store, id)]).toEqual([
    null,
    'Mia (nicht mehr im Team)',
    'Max (nicht mehr im Team)',
  ]);
});

test('people change their own names, and an empty name removes the stored one', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  for (const person of [OWNER_ID, mia]) {
    expect(updateUserProfile(store, person, { name: ' Änne\n<Büro> ' })).toEqual({ name: 'Änne Büro' });
    expect(updateUserProfile(store, person, {})).toEqual({ name: 'Änne Büro' });
    expect(readUserProfile(store, person)).toEqual({ name: 'Änne Büro' });
    expect(userLabel(store, person)).toBe('Änne Büro');
    // A zero-width space and a blank leave nothing after cleaning, so this counts as an empty
    // name.
    updateUserProfile(store, person, { name: '\u200b ' });
    expect(userLabel(store, person)).toBe('Nutzer');
  }
  store.removeUser(mia);
  expect(() => updateUserProfile(store, mia, { name: 'Mia' })).toThrow('Mensch nicht gefunden');
});

const RESERVED = 'ist für Norvd reserviert — nimm deinen Vornamen';

// `toThrow` with a string looks for a part of the message. The length limit applies to the trimmed
// input.
test.each([
  [7, 'name muss Text oder null sein'],
  ['x'.repeat(41), 'name darf höchstens 40 Zeichen haben'],
  ['Ｎｏｒｖｄ', `„Norvd“ ${RESERVED}`],
  ['Nor\u200dvd', RESERVED],
  ['\u202eNorvd', `„Norvd“ ${RESERVED}`],
  ['NUTZER', RESERVED],
  [
    'a\u200cda',
    'So heißt schon dein Agent Ada — wähle einen anderen Namen, sonst sind Gespräche doppeldeutig',
  ],
])('a person can’t be called %j', (name, message) => {
  const store = testStore();
  testAgent(store, { name: 'Ada' });
  expect(() => validUserName(store, name)).toThrow(message);
});

// The limit is applied again after normalising. In the last case, 37 + 1 + 2 = 40 units pass the
// first check, but the ligature becomes two letters, which makes 41. Cutting at 40 would split the
// emoji, so it is dropped whole and 39 units remain.
test.each([
  [` ${'x'.repeat(40)} `, 'x'.repeat(40)],
  ['Sys tem', 'Sys tem'],
  // A character that normalising turns into several, and one of two UTF-16 units at the length limit.
  ['ﷺ'.repeat(3), 'ﷺ'.repeat(3).normalize('NFKC').slice(0, 40)],
  [`${'x'.repeat(37)}ﬀ😀`, `${'x'.repeat(37)}ff`],
])('a person may be called %j', (name, stored) => {
  expect(validUserName(testStore(), name)).toBe(stored);
});

test('agents can’t be called like people, the reception or the system’s own authors', () => {
  const store = testStore();
  updateUserProfile(store, OWNER_ID, { name: 'Ida' });
  store.addUser('Mia');
  const removed = store.addUser('Eva');
  store.removeUser(removed);
  expect(() => assertNotOwner(store, 'I\u200bDA')).toThrow('I\u200bDA ist dein eigener Name');
  expect(() => assertNotOwner(store, 'ｍｉａ')).toThrow('ｍｉａ ist der Name eines Menschen im Team');
  // The reception's name is checked before the system's authors, so this message wins.
  expect(() => assertNotOwner(store, ' nor\u200dvd')).toThrow('ist der Name des Empfangs (Norvd)');
  expect(() => assertNotOwner(store, 'human')).toThrow('„human“ ist für Norvd reserviert');
  expect(assertNotOwner(store, 'Norvd', CEO_ID)).toBe('Norvd');
  // Removing a person frees their name for agents.
  expect(assertNotOwner(store, 'Eva')).toBe('Eva');
  // `RESERVED` in `names.ts` contains "editor", but it applies only to people.
  expect(assertNotOwner(store, 'Editor')).toBe('Editor');
});
