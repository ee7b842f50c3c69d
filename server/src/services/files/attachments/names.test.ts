/*
 * Feeds tables of file names and MIME types to the naming helpers and compares the results with
 * fixed values. The rows cover three matters in turn: cleaning a raw name, telling text and kind
 * from name and type, and deciding whether two names may be versions of one document. The helpers
 * take plain strings, so the rows need no setup and do not depend on each other.
 */
import { expect, it } from 'vitest';
import { isText, kindOf, safeName, versionTest } from './names.ts';

// The last rows check the two limits, 120 characters and 200 bytes. 65 signs of 3 bytes plus
// ".jpeg" give exactly 200. With the fox, 1 + 48 × 4 + 5 = 198 bytes, and a 49th would make 202.
it.each<[string | null, string, string]>([
  ['../../etc/passwd', 'application/octet-stream', 'passwd'],
  ['C:\\Users\\Anna\\Plan.xlsx', 'application/octet-stream', 'Plan.xlsx'],
  ['Angebot Mu\u0308ller.pdf', 'application/pdf', 'Angebot M\u00fcller.pdf'],
  ['a:b?c.txt', 'application/octet-stream', 'a-b-c.txt'],
  ['a\n<b>"c".md', 'text/markdown', 'a-b-c-.md'],
  ['...versteckt', 'application/octet-stream', 'versteckt'],
  ['...versteckt', 'text/plain', 'versteckt.txt'],
  [' .. ', 'image/png', 'datei.png'],
  [' . .x', 'application/zip', 'x'],
  [null, 'application/pdf', 'datei.pdf'],
  ['Memo', 'audio/webm;codecs=opus', 'Memo.webm'],
  [`${'a'.repeat(130)}.jpeg`, 'image/jpeg', `${'a'.repeat(100)}.jpeg`],
  [`${'a'.repeat(115)}.jpeg`, 'image/jpeg', `${'a'.repeat(115)}.jpeg`],
  [`${'文'.repeat(100)}.jpeg`, 'image/jpeg', `${'文'.repeat(65)}.jpeg`],
  [`a${'🦊'.repeat(55)}.jpeg`, 'image/jpeg', `a${'🦊'.repeat(48)}.jpeg`],
])('%j of type %s is called %s', (raw, mime, name) => {
  expect(safeName(raw, mime)).toBe(name);
});

it.each<[string, string, string, boolean]>([
  ['a.webm', 'audio/webm', 'voice', false],
  ['a.jpg', 'image/jpeg', 'image', false],
  ['a.svg', 'image/svg+xml', 'file', true],
  ['a.avif', 'image/avif', 'file', false],
  ['a.CSV', 'application/vnd.ms-excel', 'file', true],
  ['a', 'application/ld+json', 'file', true],
  ['a.eml', 'message/rfc822', 'file', false],
  ['a.txt', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'file', false],
  ['a.xls', 'application/vnd.ms-excel', 'file', false],
])('%s of type %s is of kind %s, text: %s', (name, mime, kind, text) => {
  expect(kindOf(mime, false)).toBe(kind);
  expect(isText(name, mime)).toBe(text);
  expect(kindOf(mime, true)).toBe('voice');
});

// "Nordstern" and "Nordstern II" differ only by "ii", which is refused. Plain "Lieferschein" lacks
// two words, so the rule for a single Roman number does not apply.
it.each([
  ['Angebot.pdf', 'Angebot-2.docx', true],
  ['Angebot_v2.pdf', 'angebot_final3.pdf', true],
  ['Angebot Ott geändert.pdf', 'Angebot Ott korrigierte Fassung.pdf', true],
  ['Vertrag v1.1.docx', 'Vertrag_V1.2.docx', true],
  ['Angebot (1).pdf', 'Angebot Ott neu.pdf', true],
  ['Angebot Ott.pdf', 'Angebot Ott mit Skonto.pdf', true],
  ['Angebot Ott.pdf', 'Angebot Egli.pdf', false],
  ['Rechnung-17.pdf', 'Rechnung-18.pdf', false],
  ['Rechnung-1043.pdf', 'Rechnung-1044.pdf', false],
  ['Rechnung 2027-0112.pdf', 'Rechnung 2027-0113.pdf', false],
  ['Bericht 2027-01.pdf', 'Bericht 2027-02.pdf', false],
  ['Angebot_Ott_2027-01-11.pdf', '12.01.2027 Angebot Ott.pdf', true],
  ['Entwurf.pdf', 'Angebot.pdf', false],
  ['Lieferschein Nordstern.docx', 'Lieferschein Nordstern II.docx', false],
  ['Lieferschein.docx', 'Lieferschein Nordstern II.docx', true],
])('%s and %s may be versions of one document: %s', (one, other, expected) => {
  // Both directions must agree, because callers may start from either file.
  expect([versionTest(one)(other), versionTest(other)(one)]).toEqual([expected, expected]);
});
