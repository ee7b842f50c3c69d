/*
 * Checks the code that reads, writes and patches the header of a project's file, on literal
 * strings and without touching a disk. The `file` helper builds most inputs and also the expected
 * texts, so reading, serializing and patching are held to one layout. The last two tests cover
 * neighbours of that code: the templates, whose hints must vanish from prompts, and the search for
 * a task's id in a path.
 */
import { expect, test } from 'vitest';
import { withoutComments } from '#services/config/templates.ts';
import { norvTaskIn } from './paths.ts';
import { type HeaderPatch, parseProjectMd, patchHeader, serializeProjectMd } from './project-file.ts';
import { briefingTemplate, briefingTemplateExternal, memoryTemplate } from './templates.ts';

/**
 * Has the exact layout that the serializer and the patcher return, including the blank line after
 * the header and one final line end, because results are compared with `toBe`.
 */
const file = (header: string, body = 'Text') => `---\n${header}\n---\n\n${body}\n`;

test('a file is read with defaults, a cleaned name and any line ends', () => {
  // The name holds a u with a separate combining diaeresis and a zero-width space. Cleaning
  // removes the space and joins the two parts into one ü. The closing marker has a trailing space
  // and must still count.
  const parsed = parseProjectMd(
    '\uFEFF---\r\nname: " Bu\u0308\u200Bro "\r\ngoal:\r\n--- \r\n\r\nEins\r\nZwei\r\n\r\n',
  );
  expect(parsed).toMatchObject({
    ok: true,
    header: {
      name: 'Büro',
      goal: null,
      status: 'active',
      members: [],
      inherits: true,
      apps: [],
      skills: [],
    },
    body: 'Eins\nZwei',
  });
});

test.each([
  ['--- \nname: A\n---\n', 'Zeile 1: Der Kopf fehlt — die Datei muss mit „---“ beginnen.'],
  ['---\n---\n', 'name: fehlt'],
  [file('name: A\nfarbe: rot'), 'Zeile 3: Unbekanntes Feld „farbe“.'],
  [file('name: "\u200B"'), 'Zeile 2: name: darf nicht leer sein'],
  [file(`name: ${'x'.repeat(61)}`), 'Zeile 2: name: höchstens 60 Zeichen'],
  [file(`name: A\ngoal: ${'x'.repeat(301)}`), 'Zeile 3: goal: höchstens 300 Zeichen'],
  [file('name: A\nstatus: archived'), 'Zeile 3: status: active, paused oder done'],
  [file('name: A\ninherits : yes'), 'inherits: true oder false'],
  [file('name: A\nmembers:'), 'Zeile 3: members: Liste, z. B. [nora]'],
  [file('name: A\nmax_level: L9'), 'Zeile 3: max_level: L0, L1, L2 oder L3'],
  [file('name: A\nmonthly_budget_eur: viel'), 'Zeile 3: monthly_budget_eur: Zahl in Euro'],
  [file('id: ../x\nname: A'), 'Zeile 2: id: nur Buchstaben, Ziffern, _ und -'],
])('an error is reported with its line (%#)', (raw, error) => {
  expect(parseProjectMd(raw)).toMatchObject({ ok: false, error });
});

test('the id can be read even from a broken file', () => {
  // The id stands below the header here, on the line after its key and in quotes. The plain search
  // finds it all the same, because it looks through the whole text.
  expect(parseProjectMd(file('name: [', "id:\n  'ab'"))).toMatchObject({ ok: false, id: 'ab' });
  expect(parseProjectMd(file('name: ['))).toMatchObject({ ok: false, id: null });
});

test('a new file has its fields in order, with hints and without empty values', () => {
  const header = {
    members: [],
    apps: [],
    skills: ['a'],
    goal: null,
    lead: 'nora',
    name: 'A: B',
    id: 'prj_1',
  };
  // An empty `members` is written, while an empty `apps` and a null `goal` are dropped.
  expect(serializeProjectMd(header, '\nText ')).toBe(
    file(
      'id: prj_1\nname: "A: B"\nlead: nora # Agent (Ordnername), leitet das Projekt\nmembers: [] # weitere Agenten, z. B. [nora]\nskills: [a]',
    ),
  );
});

test.each<[header: string, patch: HeaderPatch, patched: string]>([
  ['# Meins\n\nname:   A # so\n# Ende', { id: 'prj_1' }, '# Meins\n\nid: prj_1\nname:   A # so\n# Ende'],
  ['{name: A}', { id: 'prj_1' }, '{id: prj_1, name: A}'],
  ['status: done # meiner\nname: A', { status: 'paused' }, 'status: paused # meiner\nname: A'],
  ['status: done\nname: A', { status: 'paused' }, 'status: paused # active · paused · done\nname: A'],
  ['goal: x\nname: A\nlead: b', { goal: null, lead: null, department: null }, 'name: A'],
  [
    'members:\n  - a\nname: A',
    { members: ['b', 'c'] },
    'members: [b, c] # weitere Agenten, z. B. [nora]\nname: A',
  ],
  ['name: A', { inherits: false }, 'name: A\ninherits: false # Briefing der Eltern-Projekte mitlesen'],
])('a patch changes only its own lines (%#)', (header, patch, patched) => {
  // The indented body shows that leading spaces survive a patch. A person's own comment on a
  // replaced line stays, and a hint is added only where there was none.
  expect(patchHeader(file(header, '    Code'), patch)).toBe(file(patched, '    Code'));
});

test('the hints in the templates never appear in prompts', () => {
  // The name contains the end mark of a comment, which would let the rest of the template leak
  // into the prompt if it were inserted unchanged.
  expect(withoutComments(memoryTemplate('A --> B'))).toBe('');
  expect(withoutComments(briefingTemplate('Sparen'))).toMatch(
    /^## Ziel\nSparen\n\n## Regeln\n-\n\n## Ergebnis/,
  );
  expect(withoutComments(briefingTemplateExternal())).toMatch(
    /^## Ziel\n…\n\n## Regeln\n- Bestehende .*\n-$/,
  );
});

test.each([
  ['.NORV/Tasks/tsk_1/a.md', 'tsk_1'],
  ['teil\\.norv\\tasks\\tsk_1/.norv/tasks/tsk_2/a', 'tsk_1'],
  ['.norv/tasks/', null],
  ['files/tasks/tsk_1', null],
])('the run folder of %s belongs to %s', (path, task) => {
  // With two run folders in one path, the outer one wins: `tsk_1`, not `tsk_2`.
  expect(norvTaskIn(path)).toBe(task);
});
