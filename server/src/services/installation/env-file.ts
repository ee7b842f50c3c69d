/**
 * The environment file of an installation, `norv.env`. Besides the command line, Docker Compose and systemd read it,
 * and they interpret quotes, `$` and backslashes in different ways. Written values are therefore quoted so that all
 * three read the same, and a line whose value does not change keeps its text.
 */
import { mkdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { replacePrivate } from '#services/vault/private-file.ts';

/** The entries of an environment file. A key that is undefined is not written. */
export type EnvEntries = Record<string, string | undefined>;

const HEADER = [
  '# Norvd — Einstellungen dieser Installation (von `norvd setup` geschrieben, auch die .env des Compose-Stacks).',
  '# Ändern: `norvd setup` erneut ausführen oder hier bearbeiten und `norvd restart`.',
].join('\n');

interface Line {
  key: string;
  value: string;
  /** The whole line as it stands in the file, without surrounding blanks. */
  text: string;
}

/** Reads the entries of the file. Returns none if it does not exist, and throws if it exists but cannot be read. */
export function readEnv(file: string): EnvEntries {
  return readExistingEnv(file) ?? {};
}

/** Like `readEnv`, but returns null if the file does not exist. */
export function readExistingEnv(file: string): EnvEntries | null {
  const lines = readLines(file);
  return lines && Object.fromEntries(lines.map(({ key, value }) => [key, value]));
}

/**
 * Replaces the file atomically and makes it readable only by its owner. Comments are lost. Throws and leaves the file
 * unchanged if a new value cannot be written so that all readers get the same. `formerNames` maps renamed keys to
 * their names in the present file, so that their unchanged values keep their text.
 */
export function writeEnv(
  file: string,
  entries: EnvEntries,
  formerNames: Readonly<Record<string, string>> = {},
): void {
  const present = new Map(readLines(file)?.map((line) => [line.key, line]));
  const lines = Object.entries(entries)
    .filter((entry): entry is [string, string] => entry[1] !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, value]) => {
      const line = present.get(key) ?? present.get(formerNames[key] ?? '');
      if (line?.value !== value) return formatLine(key, value);
      return line.key === key ? line.text : key + line.text.slice(line.text.indexOf('='));
    });
  mkdirSync(dirname(file), { recursive: true });
  replacePrivate(resolveLink(file), `${[HEADER, ...lines].join('\n')}\n`);
}

function readLines(file: string): Line[] | null {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
  return text.split('\n').flatMap((raw) => {
    const line = raw.trim();
    const equals = line.indexOf('=');
    const key = line.slice(0, Math.max(equals, 0)).trimEnd();
    if (!/^[A-Z0-9_]+$/.test(key)) return [];
    return { key, value: unquote(line.slice(equals + 1).trim()), text: line };
  });
}

function unquote(value: string): string {
  const quote = value[0];
  const quoted = value.length > 1 && (quote === '"' || quote === "'") && value.endsWith(quote);
  return quoted ? value.slice(1, -1) : value;
}

function formatLine(key: string, value: string): string {
  if (!/[\s#"'$\\]/.test(value)) return `${key}=${value}`;
  // Compose would read a backslash before the closing quote as an escape.
  const oneLine = !/[\n\r\0]/.test(value) && !value.endsWith('\\');
  if (oneLine && !value.includes("'")) return `${key}='${value}'`;
  if (oneLine && !/["$`\\]/.test(value)) return `${key}="${value}"`;
  throw new Error(`Der neue Wert von ${key} enthält Zeichen, die in der Einstellungsdatei nicht gehen.`);
}

/** Follows a link, so that the file behind it is replaced and not the link. */
function resolveLink(file: string): string {
  try {
    return realpathSync(file);
  } catch {
    return file;
  }
}
