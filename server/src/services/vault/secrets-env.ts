import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { HttpError } from '#base/http-error.ts';
import { makePrivate, replacePrivate } from './private-file.ts';

const LINE = /^\s*(?:export\s+)?([A-Za-z_][A-Za-z0-9_]*)\s*=\s*(.*?)\r?$/s;

/**
 * Passes each value of `secrets.env`, the plain text file of earlier versions, to `take`, and deletes the file. If
 * lines are refused, the file stays and loses only the lines that were taken. If the daemon is killed meanwhile, the
 * next start reads the same lines again.
 */
export function takeSecretsEnv(
  dataDir: string,
  take: (name: string, value: string) => void,
): { count: number; left: number } | null {
  const path = join(dataDir, 'secrets.env');
  if (!existsSync(path)) return null;

  const text = readFileSync(path, 'utf8');
  const refused: string[] = [];
  const left: string[] = [];
  let count = 0;
  for (const line of text.split('\n')) {
    const [, name, raw] = LINE.exec(line) ?? [];
    const value = unquoted(raw ?? '');
    if (!name || !value) {
      left.push(line);
      continue;
    }
    try {
      take(name.toUpperCase(), value);
      count++;
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      refused.push(name);
      left.push(line);
    }
  }

  if (refused.length === 0) {
    rmSync(path, { force: true });
    return { count, left: 0 };
  }
  const rest = left.join('\n');
  if (rest === text) makePrivate(path);
  else replacePrivate(path, rest);
  console.warn(
    `[norvd] secrets.env: ${refused.join(', ')} nimmt der Tresor nicht an (Name unter 2 Zeichen oder schon vergeben, Wert leer oder über 16 000 Zeichen). Die Zeilen bleiben in der Datei.`,
  );
  return { count, left: refused.length };
}

function unquoted(value: string): string {
  const [first] = value;
  return (first === '"' || first === "'") && value.endsWith(first) ? value.slice(1, -1) : value;
}
