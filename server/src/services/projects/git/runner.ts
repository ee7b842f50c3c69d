/** Runs git for device projects, and turns its errors into texts that may be stored and shown. */

import { errorText } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { type GitCommand, GitFailed, git, type Repository, type Setting } from '#base/git/run.ts';

const TIMEOUT_MS = 120_000;
const LS_REMOTE_TIMEOUT_MS = 30_000;
const ERROR_MAX = 300;

export type AccessKind = 'github' | 'deploy-key';

/** Address and credentials for one fetch or push. The caller removes them in every case. */
export interface GitAccess {
  kind: AccessKind;
  /** The address to use. Holds no credentials. */
  url: string;
  settings: readonly Setting[];
  ssh?: string;
  /** Texts that no error may repeat. */
  secrets: readonly string[];
  remove(): void;
}

export interface RunResult {
  ok: boolean;
  /** Trimmed. */
  out: string;
  /** Git's error text when it failed, without credentials. */
  err: string;
}

/** Runs one command, over the network only with an access. Never rejects. */
export async function run(
  repository: Repository,
  command: GitCommand,
  access?: GitAccess,
): Promise<RunResult> {
  const settings = [...(repository.settings ?? []), ...(access?.settings ?? [])];
  try {
    const out = await git(
      { ...repository, minimalEnv: true, settings },
      { timeout: TIMEOUT_MS, ...command, network: access !== undefined, ssh: access?.ssh },
    );
    return { ok: true, out: out.trim(), err: '' };
  } catch (error) {
    const text = error instanceof GitFailed ? error.stderr : errorText(error);
    return { ok: false, out: '', err: withoutSecrets(text.trim(), access?.secrets) };
  }
}

/** Asks origin for one branch. The output is empty when it has none of exactly this name. */
export function askOrigin(access: GitAccess, branch: string): Promise<RunResult> {
  const args = ['ls-remote', '--heads', access.url, `refs/heads/${branch}`];
  return run({ folder: '/' }, { args, timeout: LS_REMOTE_TIMEOUT_MS }, access);
}

/** The output of a run. Throws an error that begins with `what` when the run failed. */
export async function must(result: Promise<RunResult>, what = 'git'): Promise<string> {
  const { ok, out, err } = await result;
  if (!ok) throw new Error(`${what}: ${clean(err)}`);
  return out;
}

/** The end of an error text of git or `ssh-keygen`, without credentials. */
export function clean(text: string): string {
  const lines = withoutSecrets(text)
    .split('\n')
    .filter((line) => line.trim());
  return cut(lines.slice(-2).join(' '), ERROR_MAX);
}

/**
 * Returns a sentence that says what to do about a git error. Pass the whole error text, because the cause is rarely at
 * its end.
 */
export function hint(error: string, kind: AccessKind | null): string {
  if (/not found/i.test(error)) {
    if (kind === 'github') return REPOSITORY_NOT_FOUND;
    if (kind === 'deploy-key') return 'Repo nicht gefunden — ist der Deploy-Key beim Repo eingetragen?';
  }
  if (/permission denied|publickey/i.test(error)) {
    return 'Zugriff verweigert — Deploy-Key beim Repo eintragen (mit Schreibrecht).';
  }
  if (/authentication failed|403|401/i.test(error)) {
    return 'Anmeldung abgelehnt — GitHub-Verbindung unter Apps neu anmelden.';
  }
  return clean(error);
}

export const REPOSITORY_NOT_FOUND =
  'Repo nicht gefunden — für Org-Repos muss die Org die GitHub-App von Norvd freigeben (oder beim Zugang „Deploy-Key“ wählen).';

function withoutSecrets(text: string, secrets: readonly string[] = []): string {
  let masked = text;
  for (const secret of secrets) masked = masked.replaceAll(secret, '***');
  return masked
    .replace(/(authorization:[^\S\n]*)[^\s'"]+(?:[^\S\n]+[^\s'"]+)?/gi, '$1***')
    .replace(/https?:\/\/[^/\s]*@/gi, 'https://***@');
}
