import { extname, posix } from 'node:path';
import type { AttachmentKind } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';

/**
 * Returns the kind of an attachment. `mime` must be lower case and without parameters. SVG and AVIF count as plain
 * files, because models do not accept them.
 */
export function kindOf(mime: string, voice: boolean): AttachmentKind {
  if (voice || mime.startsWith('audio/')) return 'voice';
  return IMAGES.includes(mime) ? 'image' : 'file';
}

const IMAGES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

/** Whether a file is text, by its type or its name. Browsers know only few text types, so the name often decides. */
export function isText(name: string, mime: string): boolean {
  if (mime.startsWith(OFFICE)) return false;
  if (mime.startsWith('text/') || TEXT_TYPES.some((word) => mime.includes(word))) return true;
  return TEXT_EXTENSIONS.has(extname(name).slice(1).toLowerCase());
}

/** Word, Excel and PowerPoint files are ZIP archives, although their type contains "xml". */
const OFFICE = 'application/vnd.openxmlformats-officedocument';

const TEXT_TYPES = ['json', 'xml', 'yaml', 'javascript', 'typescript', 'csv', 'x-sh', 'sql', 'toml'];

const TEXT_EXTENSIONS = new Set(
  [
    'txt md markdown csv tsv json jsonl yaml yml toml xml html htm css scss js mjs cjs jsx ts tsx py rb go rs java',
    'kt swift c h cpp hpp cs php sh zsh bash sql ini env log conf cfg properties gradle vue svelte tex srt vtt ics vcf',
    // Statements of banks.
    'sta',
  ].flatMap((line) => line.split(' ')),
);

/** The format in which a person has to save a file so that agents can read it. */
export function saveAs(name: string): string {
  const format = READABLE_FORMATS.find(({ from }) => from.includes(extname(name).toLowerCase()));
  return format ? `${format.to} (in ihrem Programm mit „Speichern unter“) oder als PDF` : 'PDF oder Text';
}

const READABLE_FORMATS = [
  { to: '.docx', from: ['.doc', '.odt', '.rtf'] },
  { to: '.xlsx', from: ['.xls', '.xlsb', '.ods'] },
  { to: '.pptx', from: ['.ppt', '.odp'] },
  // Photos of an iPhone, and scans.
  { to: '.jpg', from: ['.heic', '.heif', '.tif', '.tiff', '.bmp'] },
];

/**
 * Turns any given name into a safe file name: one path segment that is not hidden, and short enough to take the extra
 * ending of a temporary file. A Mac writes an umlaut as a letter and two dots, and an agent that writes it as one
 * letter would not find the file.
 */
export function safeName(raw: string | null | undefined, mime: string): string {
  const last = posix.basename((raw ?? '').replaceAll('\\', '/')).normalize('NFC');
  const name =
    last
      .replace(FORBIDDEN, '-')
      // Remove leading dots and spaces together: agents cannot read hidden files, and a dot behind a space would
      // remain as the first character.
      .replace(/^[.\s]+/, '')
      .trimEnd() || 'datei';
  return shorten(extname(name) ? name : name + (EXTENSIONS.get(essence(mime)) ?? ''));
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out.
const FORBIDDEN = /[\u0000-\u001f\u007f/:*?"<>|]+/g;

const EXTENSIONS = new Map([
  ['audio/webm', '.webm'],
  ['audio/mp4', '.m4a'],
  ['audio/ogg', '.ogg'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['application/pdf', '.pdf'],
  ['text/plain', '.txt'],
]);

/** Returns a MIME type in lower case and without parameters. */
export function essence(mime: string): string {
  return (mime.split(';')[0] ?? '').trim().toLowerCase();
}

/** Linux allows names of 255 bytes. This leaves room for a number and a temporary ending. */
const BYTES_MAX = 200;

function shorten(name: string): string {
  if (name.length <= 120 && Buffer.byteLength(name) <= BYTES_MAX) return name;
  const extension = cut(extname(name), 20);
  let stem = cut(name, 100);
  while (Buffer.byteLength(stem + extension) > BYTES_MAX) stem = cut(stem, stem.length - 1);
  return stem + extension;
}

/**
 * Returns a test for the names of files that may be versions of one document with this file: "Angebot.docx" and
 * "angebot_neu-2.pdf", or "Angebot.pdf" and "Angebot Ott final.pdf". One name then has all words of the other. The ships
 * "Nordstern" and "Nordstern II" are two customers.
 */
export function versionTest(name: string): (other: string) => boolean {
  const words = wordsOf(name);
  return (other) => {
    // A large team has sent very many files, and most names have nothing in common.
    const lowered = other.normalize('NFC').toLowerCase();
    if (!words.some((word) => lowered.includes(word))) return false;
    const others = wordsOf(other);
    const [added = '', ...more] = [...words, ...others].filter(
      (word) => !words.includes(word) || !others.includes(word),
    );
    if (more.length === 0 && ROMAN_NUMBER.test(added)) return false;
    return words.every((word) => others.includes(word)) || others.every((word) => words.includes(word));
  };
}

const ROMAN_NUMBER = /^(?:i{2,3}|iv|vi{1,3}|ix)$/;

/** Whether two names have the same words, except those that only tell versions apart. */
export function haveSameWords(name: string, other: string): boolean {
  return addedWords(name, other).length === 0 && addedWords(other, name).length === 0;
}

/**
 * Moves the likeliest versions of a file to the front: "Angebot Ott" may be no version of "Angebot", and the PDF of a Word
 * file was perhaps made from the old text.
 */
export function likeliestFirst<T extends { name: string }>(name: string, files: readonly T[]): T[] {
  const doubts = (other: string) => {
    if (!haveSameWords(other, name)) return 2;
    return extname(other).toLowerCase() === extname(name).toLowerCase() ? 0 : 1;
  };
  return [...files].sort((one, other) => doubts(one.name) - doubts(other.name));
}

/** The words of a file's name that are not in another one, except those that only tell versions apart. */
export function addedWords(name: string, other: string): string[] {
  const known = wordsOf(other);
  return wordsOf(name).filter((word) => !known.includes(word));
}

/** Whether a name says more than the kind of the file: "Angebot Möller", but not "Angebot" or "Bericht 2027-01". */
export function isSpecific(name: string): boolean {
  return wordsOf(name).filter((word) => /\p{L}/u.test(word)).length > 1;
}

const NUMBERED = /rechnung|gutschrift|angebot|voranschlag|auftrag|lieferschein|mahnung|invoice|^r[eg]$/;

/**
 * Whether a file has a number of its own: "Rechnung 2027-011", but not "Bericht 2027-01". Scanners and phones give many
 * files the name "Scan 001".
 */
export function isNumbered(name: string): boolean {
  const words = wordsOf(name);
  const hasNumber = words.some((word) => /^\d{3,}$/.test(word) && !/^20\d\d$/.test(word));
  return hasNumber && words.some((word) => NUMBERED.test(word));
}

function wordsOf(name: string): string[] {
  const stem = stemOf(name).normalize('NFC').toLowerCase();
  const words = stem
    .replace(DAY, ' ')
    .replace(VERSION_NUMBER, '')
    .match(/[\p{L}\d]+/gu) ?? [stem];
  const others = words.filter((word) => !VERSION_WORD.test(word));
  return others.length > 0 ? others : words;
}

/** The day in "Angebot 2027-01-11" and "11.01.2027_Angebot". A correction often gets the day on which it was made. */
const DAY = /(?<!\d)(?:20\d\d([-_.]?)[01]\d\1[0-3]\d|[0-3]\d([-_.])[01]\d\2(?:20)?\d\d)(?!\d)/g;
/** The end of "Angebot-2", "Angebot (1)" and "Vertrag v1.2", but not of "Rechnung-17" or "Bericht 2027-01". */
const VERSION_NUMBER = /(?:(?<!\d)[-_]\d| ?\(\d{1,2}\)|(?<=v\d{1,2})\.\d{1,2})$/;
const VERSION_WORD =
  /^(?:neue?|alt|entwurf|final|fassung|version|v|kopie|korrektur|(?:korrigiert|überarbeitet|geändert|aktualisiert|aktuell)e?)\d*$/;

/** A name without its extension. */
export function stemOf(name: string): string {
  return name.slice(0, name.length - extname(name).length);
}
