/*
 * Checks the documentation search from the bottom up: words, page splitting, ranking, and then the
 * finished answer. Tests that need pages write them to a temporary folder, while the ranking test
 * passes sections made in memory. The last table gives no folder, so it searches the documentation
 * that ships with the daemon, and an edit there can break it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DOCS_URL } from '@norv/shared/installation/publisher';
import { afterEach, expect, it } from 'vitest';
import { norvHelp } from './index.ts';
import { searchDocs } from './score.ts';
import { docSections } from './sections.ts';
import { terms } from './terms.ts';

/**
 * `splice(0)` empties the list after each test, so no folder is removed twice. Without `force`,
 * `rmSync` would throw for a path that is already gone.
 */
const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

/** A documentation folder with these pages. */
function docs(pages: Record<string, string>): string {
  const parent = mkdtempSync(join(tmpdir(), 'norv-help-'));
  folders.push(parent);
  // The name matters: each section's file starts with the folder's own name, and the web link is
  // made by removing `docs/` from it.
  const folder = join(parent, 'docs');
  mkdirSync(folder);
  for (const [name, text] of Object.entries(pages)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

const page = (title: string, body: string, description = '') =>
  `---\ntitle: "${title}"\ndescription: ${description}\n---\n${body}`;

// At most two endings go, and four letters must remain: "sichere" becomes "sicher" and then
// "sich", while "servers" becomes "server" and then "serv". Words below three characters stay only
// with a digit, so "5" is kept and "Öl" is dropped.
it.each([
  ['Wie sichere ich die Backups der Geräte?', 'sich backup gerät'],
  ['Server, Servers und Runden/Runde', 'serv serv rund rund'],
  ['D101 im 5. Öl-Test', 'd101 5 test'],
  ['Wie geht das mit dir, und wo?', 'dir'],
])('the terms of %j', (text, expected) => {
  expect(terms(text).join(' ')).toBe(expected);
});

it('splits pages at their headings, in the order of their names', async () => {
  // Capitals sort before small letters, so Arche comes before zoo. `empty.mdx` yields nothing
  // because it has neither text nor a heading below its title, whereas "Leer" in Arche has a
  // heading and is kept without text.
  const folder = docs({
    'guides/zoo.mdx': page(
      'Zoo',
      '\nimport X from "y"\n{/* ein\nKommentar */}Anfang\n## Tiere ##\n\n\n\nViele',
      'Kurz',
    ),
    'guides/Arche.md': '\n# Arche\r\n```sh\n# kein Titel\n```\n##### auch nicht\n## Leer\n',
    'guides/meta.json': '{}',
    'plain.mdx': 'Nur Text',
    'empty.mdx': page('Leer', ''),
  });
  // The link has no target, so reading it fails, and the page is skipped without losing the
  // others.
  symlinkSync('missing', join(folder, 'lost.md'));
  expect(await docSections(folder)).toEqual([
    { file: 'docs/guides/Arche.md', heading: 'Arche', text: '```sh\n# kein Titel\n```\n##### auch nicht' },
    { file: 'docs/guides/Arche.md', heading: 'Arche › Leer', text: '' },
    { file: 'docs/guides/zoo.mdx', heading: 'Zoo', text: 'Kurz\n\nAnfang' },
    { file: 'docs/guides/zoo.mdx', heading: 'Zoo › Tiere', text: 'Viele' },
    { file: 'docs/plain.mdx', heading: 'plain', text: 'Nur Text' },
  ]);
  expect(await docSections(join(folder, 'plain.mdx'))).toBeNull();
});

it('scores headings above texts, whole words above parts, and short texts above long ones', () => {
  const section = (name: string, heading: string, text: string) => ({
    file: `docs/${name}.mdx`,
    heading,
    text,
  });
  // "wo" and "mein" are stop words, which leaves "liegt" and "backup". A section with only one of
  // them has its score halved. "page" beats "head" by the small bonus for a match in the page
  // title, and "other" scores 0 and drops out.
  const ranked = searchDocs('Wo liegt mein Backup?', [
    section('long', 'Tabelle', `Ein Backup ${'Wort '.repeat(50)}`),
    section('part', 'Ziele', 'Das Backupziel liegt woanders'),
    section('other', 'Anderes', 'Nichts dazu'),
    section('short', 'Kurz', 'Ein Backup hier'),
    section('head', 'Seite › Backup', 'Ja'),
    section('page', 'Backup › Sonst', 'Ja'),
  ]);
  // The word "liegt" is rare and in one section only, which covers both words.
  expect(ranked.map(({ file }) => file.slice(5, -4))).toEqual(['part', 'page', 'head', 'short', 'long']);
  // One term in one of two sections: ln(1 + 2 / 2) * (3 + 0.1 + 2.2 / (1 + 1.2 * (0.25 + 0.75 * 1))).
  const [hit] = searchDocs('Backup', [section('a', 'Backup', 'Backup'), section('b', 'Zoo', 'Tiere')]);
  // Both texts have one term, the average length, so the last part is 2.2 / 2.2 = 1 and the sum is
  // 4.1.
  expect(hit?.score).toBeCloseTo(Math.LN2 * 4.1, 10);
});

it('answers with the best sections and their sources', async () => {
  const folder = docs({
    'index.mdx': page('Backup', 'Überblick'),
    'guides/backup.mdx': page(
      'Backup',
      `Los\n## Backup im Code\n${'x'.repeat(700)}\n\n\`\`\`sh\n${'y\n'.repeat(400)}`,
    ),
    'guides/zoo.mdx': page('Zoo', 'Das Backupziel steht in einer Tabelle mit vielen Wörtern'),
  });
  // Zoo has only "backupziel", half a match in the text. It would come fourth after three
  // headings, and its score is also below 30% of the best.
  const answer = await norvHelp(' Backup ', folder);
  expect(answer.split('\n\n---\n\n')).toHaveLength(3);
  expect(answer).toContain(`## Backup\nQuelle: docs/index.mdx · ${DOCS_URL}\n\nÜberblick`);
  expect(answer).toContain(`Quelle: docs/guides/backup.mdx · ${DOCS_URL}/guides/backup\n`);
  // The last paragraph break is at 700, past half of the 1,200 characters, so the text ends there,
  // before the code block opens.
  expect(answer).toMatch(/x\n…(\n|$)/);
  expect(answer).not.toContain('Zoo');
});

it('ends a long section after a sentence, and closes a code block that it cuts', async () => {
  const folder = docs({
    'a.md': `# Satz\n${'a'.repeat(800)}. ${'b'.repeat(800)}`,
    'b.md': `# Block\n\`\`\`\n${'c\n'.repeat(800)}\`\`\``,
  });
  expect(await norvHelp('Satz', folder)).toMatch(/a\.\n…$/);
  // With no paragraph or sentence end to use, the cut falls inside the block. One fence is an odd
  // number, so a closing one is added.
  expect(await norvHelp('Block', folder)).toMatch(/c\n```\n…$/);
});

// An empty folder counts like a missing one. The third question consists of stop words only, and
// its answer counts files, not sections: `a.md` has two sections but is one page.
it.each([
  ['  ', {}, 'Gib eine Frage oder Stichworte an'],
  ['Backup', {}, 'Die Norvd-Doku ist in dieser Installation nicht enthalten'],
  ['Wie geht das?', { 'a.md': 'Text\n## Mehr', 'b.md': 'Text' }, '(2 Seiten durchsucht)'],
])('says so when %j finds nothing', async (question, pages, answer) => {
  expect(await norvHelp(question, docs(pages))).toContain(answer);
});

it.each([
  ['Gehen meine Daten an Anthropic?', 'Ja, an den Anbieter, dessen Modell gerade antwortet.'],
  ['Wer sieht mein Projekt?', 'Projekte gehören allen Menschen im Team'],
  ['Was sieht ein neuer Mitarbeiter?', 'Wer neu dazukommt, sieht auch die alten'],
  ['Kann meine Chefin meine Chats lesen?', 'Technisch sicher vor ihm sind deine aber nicht'],
  ['Kann Birgit hier mitlesen?', 'Technisch sicher vor ihm sind deine aber nicht'],
  ['Ist mein Gespräch mit dem CEO geheim?', 'Technisch sicher vor ihm sind deine aber nicht'],
  [
    'Unser Fahrer benutzt den Computer im Büro mit, kann er meine Chats lesen?',
    'Ein Browser bleibt angemeldet',
  ],
  ['Wir teilen uns an der Rezeption ein Tablet, geht das?', 'Ein Browser bleibt angemeldet'],
  ['Sieht der Besitzer meine Artefakte?', 'gehören ihm danach dessen Live-Seiten in Projekten'],
  ['Wie melde ich mich im Browser ab?', 'Klicke beim Eintrag „dieses Gerät“'],
  ['Datenschutz', 'Anthropic, OpenAI, xAI: was der Agent liest'],
])('the manual answers %j first', async (question, answer) => {
  // The first piece holds the introduction and the best section, so the expected words must also
  // survive the shortening.
  const [first] = (await norvHelp(question)).split('\n---\n');
  expect(first).toContain(answer);
});
