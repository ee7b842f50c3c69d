/*
 * Checks how the text of `departments.yaml` becomes departments and warnings, and how it is
 * written back. Faults have two levels: one in the file as a whole empties the list and sets
 * `error`, while one in an item costs that item or its parent and leaves `error` null. The last
 * test passes the whole reading on to the writer, because the unknown keys and refused items
 * travel in it.
 */
import { expect, test } from 'vitest';
import { parseDepartmentsYaml, serializeDepartmentsYaml } from './file.ts';

/**
 * Nine levels, each a list of nine references to the level before. The text is tiny, but expanding
 * the last level would give 9^9, or about 387 million, values.
 */
const ALIAS_BOMB = Array.from({ length: 9 }, (_, level) => {
  return `- &a${level} [${Array(9).fill(level ? `*a${level - 1}` : 'x')}]`;
}).join('\n');

// An empty list is a valid state and must not block changes. White space returns before the parser
// runs, whereas a file of comments parses to null and is then taken as a list without items.
test.each([
  ['white space', ' \n\t\n'],
  ['only comments', '# leer\n'],
  ['the written form of no department', serializeDepartmentsYaml([])],
])('%s is an empty list', (_name, text) => {
  expect(parseDepartmentsYaml(text)).toMatchObject({ departments: [], warnings: [], error: null });
});

// The rows fail at different steps: the tab in the parser, the aliases in the conversion to plain
// values, the mapping in the check for a list, and the 24,000 characters before any parsing.
test.each([
  ['a tab', '- id: a\n\tname: A\n', /^departments\.yaml: Zeile 2: .*(Tabs|Einrückung)/],
  ['a mapping', 'id: a\nname: A\n', /^departments\.yaml muss eine Liste sein \(„- id: …“\)$/],
  ['an unknown alias', '- id: a\n  name: *b\n', /^departments\.yaml: Verweise mit/],
  ['an alias bomb', ALIAS_BOMB, /^departments\.yaml: Verweise mit/],
  ['deep nesting', '['.repeat(15_000), /^departments\.yaml: /],
  ['too much text', '- id: a\n'.repeat(3_000), /^departments\.yaml: Die Datei ist zu lang/],
])('%s breaks the whole file', (_name, text, warning) => {
  expect(parseDepartmentsYaml(text)).toMatchObject({
    departments: [],
    warnings: [expect.stringMatching(warning)],
    error: expect.any(String),
  });
});

test('an invalid item is skipped, or loses only its parent', () => {
  // The leading byte order mark must not disturb the first item. "anchor" is accepted here because
  // the reader checks just the form of a symbol.
  const { departments, warnings, error } = parseDepartmentsYaml(`\uFEFF
- { id: Marketing, name: " " }
- { id: 2024, name: Jahr }
- { id: leer, name: " " }
- Vertrieb
- { id: buero, name: " Büro ", lead: "", symbol: anchor }
- { id: buero, name: Zweites }
- { id: post, name: Post, parent: buero, lead: agt_1, farbe: rot }
- { id: briefe, name: Briefe, parent: post }
- { id: lose, name: Lose, parent: weg }
`);
  expect(error).toBeNull();
  expect(departments).toEqual([
    { id: 'buero', name: 'Büro', symbol: 'anchor', parentId: null },
    { id: 'post', name: 'Post', symbol: 'folder', parentId: 'buero', leadId: 'agt_1' },
    { id: 'briefe', name: 'Briefe', symbol: 'folder', parentId: null },
    { id: 'lose', name: 'Lose', symbol: 'folder', parentId: null },
  ]);
  // Parents are checked after all items have been read, so their warnings come last. Item 1 has
  // two faults, of which the first is reported.
  expect(warnings).toEqual([
    'departments.yaml, Eintrag 1: id Kleinbuchstaben, Ziffern und -, höchstens 40 Zeichen',
    'departments.yaml, Eintrag 2: id muss Text sein',
    'departments.yaml, Eintrag 3: name darf nicht leer sein',
    'departments.yaml, Eintrag 4: muss aus „feld: wert“-Zeilen bestehen',
    'departments.yaml: id „buero“ doppelt — zweiter Eintrag ignoriert',
    'departments.yaml: „post“ — unbekannte Felder (bleiben erhalten, werden nicht benutzt): farbe',
    'departments.yaml: „briefe“ — Elternabteilung „post“ ist selbst eine Unterabteilung, als Wurzelabteilung geführt',
    'departments.yaml: „lose“ — Elternabteilung „weg“ unbekannt, als Wurzelabteilung geführt',
  ]);
});

test('the written form keeps unknown keys and refused items', () => {
  // These 149 characters would be folded over several lines at the default line width of the YAML
  // writer.
  const note = 'sehr '.repeat(30).trim();
  const file = parseDepartmentsYaml(`
- { id: Falsch, name: Tippfehler }
- { 7: sieben, __proto__: x, notiz: ${note}, lead: agt_1, name: "2024", id: "2024" }
- { id: q1, name: "Q1: Plan", parent: "2024" }
`);
  // The id "2024" must keep its quotes, or the next reading would take it for a number and refuse
  // it. The refused item moves behind the departments and gets no default symbol.
  expect(serializeDepartmentsYaml(file.departments, file)).toBe(
    `# Abteilungen für Agenten und Projekte — Reihenfolge = Reihenfolge in Norvd.
# Zuordnung: \`department: <id>\` in AGENT.md bzw. PROJECT.md. \`lead: <Agent-ID>\` = Leitung (Organigramm).
- id: "2024"
  name: "2024"
  symbol: folder
  lead: agt_1
  "7": sieben
  __proto__: x
  notiz: ${note}
- id: q1
  name: "Q1: Plan"
  symbol: folder
  parent: "2024"
- id: Falsch
  name: Tippfehler
`,
  );
});
