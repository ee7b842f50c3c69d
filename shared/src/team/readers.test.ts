/*
 * Checks the German sentences that tell a person who else can read something. Each kind of thing
 * goes through `readersOf`, and its result is turned into a sentence for one reader and one team.
 * The text for an invitation is built separately, from the list of projects.
 */
import { expect, test } from 'vitest';
import { OWNER_ID } from './people.ts';
import { newcomerText, type Readable, readersOf, readersText } from './readers.ts';

const team = [
  { id: OWNER_ID, name: 'Ines' },
  { id: 'usr_mia', name: 'Mia' },
  { id: 'usr_tom', name: null },
];
/**
 * Tom is left out, so the round's sentence must name only Mia although both belong to the team.
 */
const shared = new Set(['usr_mia']);

test.each<[Readable, string]>([
  [{ type: 'project' }, 'Alle im Team können das lesen: Mia, jemand ohne Namen.'],
  [{ type: 'department' }, 'Alle im Team können das lesen: Mia, jemand ohne Namen.'],
  [{ type: 'memory', person: null }, 'Alle im Team können das lesen: Mia, jemand ohne Namen.'],
  [{ type: 'memory', person: OWNER_ID }, 'Nur du kannst das lesen.'],
  [{ type: 'agent', privateTo: OWNER_ID }, 'Nur du kannst das lesen.'],
  [{ type: 'chat', chat: { owner: OWNER_ID } }, 'Nur du kannst das lesen.'],
  [
    { type: 'chat', chat: { owner: OWNER_ID, others: shared } },
    'Alle in dieser Runde können das lesen: Mia.',
  ],
  [{ type: 'link' }, 'Wer den Link hat, kann das lesen, auch ohne Anmeldung.'],
])('who reads %j', (thing, text) => {
  expect(readersText(readersOf(thing), OWNER_ID, team)).toBe(text);
});

test('a person alone is told only about links', () => {
  // Links are answered before the other people are counted. Everything else gives null when nobody
  // remains besides the reader.
  const alone = team.slice(0, 1);
  expect(readersText(readersOf({ type: 'project' }), OWNER_ID, alone)).toBeNull();
  expect(readersText(readersOf({ type: 'link' }), OWNER_ID, alone)).not.toBeNull();
});

test('members read that the owner is among the readers, even if the owner has no name', () => {
  // Without a name, the owner is recognised by id and called "der Besitzer". Tom, also nameless,
  // becomes "jemand ohne Namen".
  const nameless = [{ id: OWNER_ID, name: null }, ...team.slice(1)];
  const text = readersText(readersOf({ type: 'project' }), 'usr_mia', nameless);
  expect(text).toBe('Alle im Team können das lesen: der Besitzer, jemand ohne Namen.');
});

test('a long list of readers ends with a number', () => {
  // The reader P0 is removed first, which leaves 10 people. Eight are named, P1 to P8, and 2 are
  // counted.
  const many = Array.from({ length: 11 }, (_, index) => ({ id: `usr_${index}`, name: `P${index}` }));
  expect(readersText(readersOf({ type: 'project' }), 'usr_0', many)).toMatch(/: P1, .*, P8 und 2 weitere\.$/);
});

test('an invitation names the own folders, which agents will also change for the new person', () => {
  const own = { name: 'Kunden', location: 'external' } as const;
  // Only folders with the location "external" count as own, so "Büro" is missing and the number is
  // 1.
  expect(newcomerText('Lena', [own, { name: 'Büro', location: 'norv' }])).toContain(
    'Dateien, auch 1 eigenen Ordner: „Kunden“. Agenten ändern und löschen dort auch für Lena Dateien. Ebenso',
  );
  // Without such a folder, the whole clause about changing and deleting files is dropped.
  expect(newcomerText('Lena', [])).not.toContain('löschen');
});
