/*
 * These tests cover reading, writing and patching of AGENT.md. Most of them build a small file
 * from header lines, then compare either the parsed header or the exact text. Parsing returns
 * errors as values with German messages, whereas patchHeader throws. The patch tests also check
 * that lines outside the patch survive unchanged, since people write these files by hand.
 */
import type { Agent } from '@norv/shared/records/agent';
import { expect, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { headerFrom, parseAgentMd, patchHeader, serializeAgentMd } from './agent-file.ts';

const HEAD = ['name: Ida', 'role: Rechnet', 'model: sonnet'];

function file(...lines: string[]): string {
  return `---\n${lines.join('\n')}\n---\n\nRechnungen prüfen.\n`;
}

/**
 * Throwing the parse error makes a failing test show the German message instead of a missing
 * header.
 */
function headerOf(raw: string) {
  const parsed = parseAgentMd(raw);
  if (!parsed.ok) throw new Error(parsed.error);
  return parsed.header;
}

test('a file with only the required fields gets default values for the others', () => {
  expect(parseAgentMd(file(...HEAD))).toMatchObject({
    ok: true,
    body: 'Rechnungen prüfen.',
    header: {
      level: 'L1',
      harness: 'claude',
      chat_model: null,
      effort: 'medium',
      connectors: [],
      heartbeat: null,
      artifact_review: true,
      computer_use: 'off',
      computer_use_autonomy: 'careful',
    },
  });
});

test('Windows line ends and a byte-order mark make no difference', () => {
  const unix = parseAgentMd(file(...HEAD, 'level: L2'));
  const windows = parseAgentMd(`\uFEFF${file(...HEAD, 'level: L2').replaceAll('\n', '\r\n')}`);
  // Only raw may differ, because it keeps the text exactly as it was given, with its mark and line
  // ends.
  expect(windows).toEqual({ ...unix, raw: windows.raw });
});

// YAML may read 05 as the number 5, which the schema pads back to '05'. A field with no value is
// null in YAML and becomes an empty list for computer_use_apps, and the date must stay a string.
test.each([
  ['mascot: 05', { mascot: '05' }],
  ['mascot: 5', { mascot: '05' }],
  ['heartbeat: off', { heartbeat: 'off' }],
  ['heartbeat: werktags 08:00, 14:00', { heartbeat: 'werktags 08:00, 14:00' }],
  ['computer_use_apps:', { computer_use_apps: [] }],
  ['limited_until: 2024-01-31', { limited_until: '2024-01-31' }],
  ['voice: {provider: openai, voice: alloy}', { voice: { provider: 'openai', voice: 'alloy' } }],
])('%s is read as %o', (line, expected) => {
  expect(headerOf(file(...HEAD, line))).toMatchObject(expected);
});

const TOO_SHORT =
  'Zeile 5: heartbeat: z. B. off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00';

test.each([
  [['id: agt_1', ...HEAD, 'color: "#aabbcc"', 'level: L5'], 'Zeile 7: level: L0, L1, L2 oder L3'],
  [[...HEAD, 'mascot: 15'], 'Zeile 5: mascot: Figur 01 bis 14'],
  [[...HEAD, 'heartbeat: alle 5min'], TOO_SHORT],
  [[...HEAD, 'connectors: Gmail'], 'Zeile 5: connectors: Liste, z. B. [Gmail]'],
  [[...HEAD, 'voice:', '  tempo: 3'], 'Zeile 5: voice: höchstens 2'],
  [['name:', 'role: a', 'model: b'], 'Zeile 2: name: darf nicht leer sein'],
  [['name: Ida', 'role: Rechnet', 'level: L2'], 'model: fehlt'],
  [[], 'name: fehlt'],
  // The unknown field is reported before the missing one, because the typo caused both errors.
  [['name: Ida', 'role: Rechnet', 'modell: opus'], 'Zeile 4: Unbekanntes Feld „modell“.'],
  [[...HEAD, 'voice:', '  name: alloy'], 'Unbekanntes Feld „name“.'],
  [[...HEAD, '__proto__: {a: 1}'], 'Zeile 5: Unbekanntes Feld „__proto__“.'],
  [[...HEAD, 'level: L1', 'level: L2'], 'Zeile 6: Das Feld steht doppelt da.'],
  [
    ['name: Ida: die Erste'],
    'Zeile 2: Zweiter Doppelpunkt im Wert — bitte den Wert in Anführungszeichen setzen.',
  ],
  [['- name'], 'Der Kopf muss aus „feld: wert“-Zeilen bestehen.'],
  [
    [...HEAD, 'level: *hoch'],
    'Zeile 1: Verweise mit „*“ gehen hier nicht — Werte mit Sternchen in Anführungszeichen setzen.',
  ],
])('%j is refused', (lines, error) => {
  // With no lines, file() would still put an empty line between the markers. This case needs the
  // two markers directly after each other.
  expect(parseAgentMd(lines.length ? file(...lines) : '---\n---\n')).toMatchObject({ ok: false, error });
});

test('a file without a header is refused, but its id is still found', () => {
  // The id is searched for in the raw text here, so the quotes around it must be skipped.
  expect(parseAgentMd("id: 'agt_1'\n")).toMatchObject({
    error: 'Zeile 1: Der Kopf fehlt — die Datei muss mit „---“ beginnen.',
    id: 'agt_1',
  });
  // Four dashes do not close the header. The id must also come back without the carriage return
  // that follows it.
  expect(parseAgentMd('---\r\nname: Ida\r\nid: agt_2\r\n----\r\n')).toMatchObject({
    error: 'Der Kopf ist nicht abgeschlossen — es fehlt die zweite „---“-Zeile.',
    id: 'agt_2',
  });
});

test('a new file with all its hints parses back to the same values', () => {
  const { agent } = testAgent(testStore(), { name: 'Ida: die #1', color: '#aabbcc' });
  const full: Agent = {
    ...agent,
    mascot: '05',
    chatModel: null,
    connectors: ['Gmail', 'Google Drive'],
    heartbeat: 'alle 4h',
    artifactReview: false,
    computerUse: 'operate',
    computerUseApps: ['Mail'],
    computerUseDirs: ['~/Buchhaltung'],
    departmentId: 'finanzen',
  };
  // headerFrom returns no voice, so it is added here to cover a nested field as well.
  const text = serializeAgentMd(
    { ...headerFrom(full), voice: { provider: 'openai', voice: 'alloy' } },
    ' Hallo\n',
  );
  // The name holds both a colon with a space and a space with '#'. Unquoted, the first would break
  // the line and the second would start a comment.
  expect(text).toMatch(/^---\nid: agt_\w+\nname: "Ida: die #1"\n/);
  expect(text).toContain('\nmascot: "05" # Figur 01–14 (Maskottchen)\n');
  // chat_model is not among the fields that are removed when empty, so its null is written out,
  // with the hint behind it.
  expect(text).toContain('\nchat_model: null # für den Chat (null = wie model)\n');
  expect(text).toMatch(/\nconnectors: \[Gmail, Google Drive\] # .*\[Gmail\]\n/);
  expect(text.endsWith('\n---\n\nHallo\n')).toBe(true);
  expect(headerOf(text)).toMatchObject({
    id: agent.id,
    name: 'Ida: die #1',
    color: '#aabbcc',
    mascot: '05',
    department: 'finanzen',
    chat_model: null,
    connectors: ['Gmail', 'Google Drive'],
    heartbeat: 'alle 4h',
    artifact_review: false,
    computer_use: 'operate',
    computer_use_apps: ['Mail'],
    computer_use_dirs: ['~/Buchhaltung'],
    voice: { provider: 'openai', voice: 'alloy' },
  });
});

/**
 * The header mixes what a rewrite could easily damage: uneven spaces, quotes, blank lines,
 * comments and an unusual field order. Inside the folded role, '# und prüft' is part of the text,
 * while the unindented '# Ende' is a comment.
 */
const WRITTEN_BY_HAND = file(
  '# Meine Buchhalterin',
  'model:   opus',
  "name: 'Ida'",
  '',
  '',
  '  # eingerückt',
  'effort:  low   # reicht',
  '# Nur Post',
  'connectors: [ Gmail,Drive ]',
  'department: finanzen',
  'role: >-',
  '  Rechnet',
  '',
  '  # und prüft',
  '# Ende',
);

/**
 * This finds new or altered lines only. A line that was deleted leaves no trace here, so the
 * caller also compares the number of lines.
 */
function changedLines(before: string, after: string): string[] {
  const old = new Set(before.split('\n'));
  return after.split('\n').filter((line) => !old.has(line));
}

// A replaced field stays in its place and a new one gets its own line. Setting department to null
// deletes its line, and an empty computer_use_apps adds nothing, so both expect no new lines.
test.each([
  [{ effort: 'high' }, ['effort: high # reicht']],
  [{ connectors: ['Gmail'] }, ['connectors: [Gmail]']],
  [{ chat_model: null }, ['chat_model: null']],
  [{ level: 'L2', name: 'Eva' }, ['name: Eva', 'level: L2']],
  [{ department: null }, []],
  [{ computer_use_apps: [] }, []],
] as const)('%o changes just these lines: %j', (patch, lines) => {
  const after = patchHeader(WRITTEN_BY_HAND, patch as Parameters<typeof patchHeader>[1]);
  expect(changedLines(WRITTEN_BY_HAND, after)).toEqual(lines);
  expect(parseAgentMd(after).ok).toBe(true);
  // For example, the patch with level and name adds one line, because name replaces an existing
  // line and level is new.
  const removed = 'department' in patch ? 1 : 0;
  const added = 'chat_model' in patch || 'level' in patch ? 1 : 0;
  expect(after.split('\n')).toHaveLength(WRITTEN_BY_HAND.split('\n').length - removed + added);
});

// In neither notation does a field start at the beginning of its own line, so the test compares
// parsed values and not the text.
test.each(['{name: Ida, role: Rechnet, model: sonnet}', '  name: Ida\n  role: Rechnet\n  model: sonnet'])(
  'a header in another YAML notation can be changed, too: %s',
  (header) => {
    expect(headerOf(patchHeader(file(header), { model: 'opus', level: 'L2' }))).toMatchObject({
      name: 'Ida',
      model: 'opus',
      level: 'L2',
    });
  },
);

test('a list written line by line keeps the comment above it', () => {
  const raw = file(...HEAD, 'connectors: # Konto', '  - Gmail', '  - Drive', 'level: L2');
  // The items on their own lines collapse into one inline list. The comment moves behind it, and
  // level must follow directly, with no old item left over.
  expect(patchHeader(raw, { connectors: ['Gmail'] })).toContain('\nconnectors: [Gmail] # Konto\nlevel: L2\n');
});

test('a new body replaces the old one', () => {
  // The space and line breaks around the new body are trimmed, and one blank line separates it
  // from the header.
  expect(patchHeader(file(...HEAD), {}, '\n Neu \n')).toBe(`---\n${HEAD.join('\n')}\n---\n\nNeu\n`);
  expect(patchHeader(file(...HEAD), {}, '')).toBe(`---\n${HEAD.join('\n')}\n---\n`);
});

test('a header of more than 16,000 characters is refused, and the file stays tied to its agent', () => {
  // The id stands before the long comment, so it is still found when the search is cut off at the
  // length limit. The other lines, their line breaks and '# ' add 52 characters: 15,900 gives
  // 15,952, which fits, and 16,000 gives 16,052, which does not.
  const padded = (length: number) => file('id: agt_ida', ...HEAD, `# ${'x'.repeat(length)}`);
  expect(parseAgentMd(padded(15_900)).ok).toBe(true);
  expect(parseAgentMd(padded(16_000))).toMatchObject({
    id: 'agt_ida',
    error: 'Der Kopf ist zu lang (max. 16000 Zeichen).',
  });
  expect(() => patchHeader(padded(16_000), { role: 'Liest' })).toThrow('Der Kopf ist zu lang');
});
