/** The format of a skill: its `SKILL.md`, the checks of its file set, and what is derived from the files. */

import { extname } from 'node:path';
import { fields, isRecord, textOf } from '@norv/shared/json';
import type { SkillFile, SkillTrust } from '@norv/shared/records/skills';
import { cut, truncate } from '@norv/shared/text';
import { BAD_YAML_ALIAS, HEADER_MAX, parseYaml, yamlFaultText } from '#base/files/front-matter.ts';
import { HttpError } from '#base/http-error.ts';
import { sha256Hex } from '#base/sha256.ts';
import { shortInertLine } from '#prompts/result-block.ts';

export const SKILL_MD = 'SKILL.md';

export const MAX_FILES = 200;
export const MAX_BYTES = 10 * 1024 * 1024;

const MAX_PATH = 300;
const MAX_DESCRIPTION = 1024;
const MAX_SLUG = 64;

const SCRIPT_EXTENSIONS: ReadonlySet<string> = new Set([
  '.sh',
  '.bash',
  '.zsh',
  '.py',
  '.js',
  '.mjs',
  '.cjs',
  '.ts',
  '.rb',
  '.pl',
  '.php',
  '.ps1',
  '.bat',
  '.cmd',
  '.exe',
]);

/** The fields of a `SKILL.md` that the system reads. All others stay in the file untouched. */
export interface SkillFrontmatter {
  name: string;
  description: string;
  category?: string;
  /** The name that people see in place of `name`. */
  norv_name?: string;
}

export type FrontmatterResult = { ok: true; header: SkillFrontmatter } | { ok: false; error: string };

/** Reads and checks the front matter of a `SKILL.md`. Never throws: a fault is returned as a German sentence. */
export function skillFrontmatter(text: string): FrontmatterResult {
  const failed = (error: string) => ({ ok: false as const, error });
  const [, yaml] = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(text) ?? [];
  if (yaml === undefined) {
    return failed('SKILL.md braucht einen Frontmatter-Block (--- name/description ---).');
  }
  if (yaml.length > HEADER_MAX) return failed(`Frontmatter ist zu groß (max. ${HEADER_MAX} Zeichen).`);

  const parsed = readHeader(yaml);
  if ('fault' in parsed) return failed(`Frontmatter ist kein gültiges YAML: ${parsed.fault}`);
  if (typeof parsed.value !== 'object' || parsed.value === null) return failed('Frontmatter ist leer.');

  const { name, description, category, norv_name } = fields(parsed.value);
  if (!isFilled(name)) return failed('Frontmatter: „name“ fehlt.');
  if (!isFilled(description)) return failed('Frontmatter: „description“ fehlt.');
  if (description.length > MAX_DESCRIPTION) {
    return failed(`„description“ ist zu lang (max. ${MAX_DESCRIPTION} Zeichen).`);
  }
  return {
    ok: true,
    header: {
      name: name.trim(),
      description: description.trim(),
      ...(typeof category === 'string' && { category }),
      ...(typeof norv_name === 'string' && { norv_name }),
    },
  };
}

/** Like `skillFrontmatter`, but throws `HttpError` 400 for a fault. */
export function mustReadFrontmatter(text: string): SkillFrontmatter {
  const result = skillFrontmatter(text);
  if (!result.ok) throw new HttpError(400, result.error);
  return result.header;
}

/** The name that people see. */
export function displayName({ name, norv_name }: SkillFrontmatter): string {
  return norv_name?.trim() ? norv_name : name;
}

const PROMPT_NAME_MAX = 80;

/**
 * A skill's name for a prompt or a tool's answer. Strangers choose these names, so they must not form lines or tags of
 * their own there.
 */
export function promptName(name: string): string {
  return shortInertLine(name, PROMPT_NAME_MAX);
}

/** Checks a file set from outside and returns it in its stored form. Throws `HttpError` 400 or 413. */
export function checkFiles(files: unknown): SkillFile[] {
  if (!Array.isArray(files) || files.length === 0) throw new HttpError(400, 'Keine Dateien');
  if (files.length > MAX_FILES) throw tooManyFiles();
  const checked = new Map<string, SkillFile>();
  let totalBytes = 0;
  for (const entry of files) {
    const file = checkFile(entry);
    if (checked.has(file.path)) throw new HttpError(400, `Datei doppelt: ${file.path}`);
    checked.set(file.path, file);
    totalBytes += sizeOf(file);
  }
  if (totalBytes > MAX_BYTES) throw tooLarge();
  if (checked.get(SKILL_MD)?.encoding !== 'utf8') throw new HttpError(400, 'SKILL.md fehlt.');
  return [...checked.values()];
}

export function tooManyFiles(): HttpError {
  return new HttpError(413, `Zu viele Dateien (max. ${MAX_FILES}).`);
}

export function tooLarge(): HttpError {
  return new HttpError(413, `Skill ist zu groß (max. ${MAX_BYTES / 1024 / 1024} MB).`);
}

/** The text of the `SKILL.md` in a checked file set. */
export function skillMdOf(files: readonly SkillFile[]): string {
  return files.find(({ path }) => path === SKILL_MD)?.content ?? '';
}

export function trustOf(files: readonly Pick<SkillFile, 'path' | 'executable'>[]): SkillTrust {
  const isScript = ({ path, executable }: Pick<SkillFile, 'path' | 'executable'>) =>
    executable || SCRIPT_EXTENSIONS.has(extname(path).toLowerCase());
  if (files.some(isScript)) return 'scripts';
  return files.length > 1 ? 'files' : 'markdown_only';
}

/** The hash of a file set's content. Databases hold these hashes, so neither the order nor the JSON may change. */
export function hashOf(files: readonly SkillFile[]): string {
  const triples = [...files]
    .sort((a, b) => a.path.localeCompare(b.path))
    .map(({ path, content, executable }) => [path, content, Boolean(executable)]);
  return sha256Hex(JSON.stringify(triples)).slice(0, 16);
}

/** The folder name of a skill with this name: lower-case ASCII letters, digits and hyphens, never empty. */
export function skillSlug(text: string): string {
  const slug = cut(text, HEADER_MAX)
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036F]/g, '')
    .replaceAll('ß', 'ss')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG);
  return slug || 'skill';
}

/** Reads YAML whose length has been checked. */
function readHeader(yaml: string): { value: unknown } | { fault: string } {
  try {
    const document = parseYaml(yaml, { prettyErrors: false });
    const [fault] = document.errors;
    // The header begins on the second line of its file.
    if (fault) return { fault: yamlFaultText(yaml, fault, 2) };
    return { value: document.toJS() };
  } catch (error) {
    return { fault: error instanceof ReferenceError ? BAD_YAML_ALIAS : 'Es ist zu tief verschachtelt.' };
  }
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function checkFile(entry: unknown): SkillFile {
  const { path: rawPath, content, encoding, executable } = isRecord(entry) ? entry : {};
  const path = textOf(rawPath).replaceAll('\\', '/').replace(/^\/+/, '');
  const isInvalid =
    path.length > MAX_PATH || path.includes('\0') || path.split('/').some((name) => /^\.{0,2}$/.test(name));
  if (isInvalid) throw new HttpError(400, `Ungültiger Dateipfad: ${truncate(path, MAX_PATH) || '(leer)'}`);
  return {
    path,
    content: textOf(content),
    encoding: encoding === 'base64' ? 'base64' : 'utf8',
    ...(executable ? { executable: true } : {}),
  };
}

function sizeOf({ content, encoding }: SkillFile): number {
  return encoding === 'base64' ? Math.floor((content.length * 3) / 4) : Buffer.byteLength(content);
}
