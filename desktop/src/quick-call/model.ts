/**
 * The speech model with which the quick call's page confirms the wake word. It is fetched once from its publisher,
 * checked, and repacked into the archive that the page reads: a gzip tar with the one folder `model/`.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isPlaceholder, MODEL_SHA256, MODEL_URL } from '@norv/shared/installation/publisher';
import { runCommand } from '../children/run-command.ts';

export interface ModelSource {
  url: string;
  /** The digest of the publisher's archive, as lowercase hexadecimal. */
  sha256: string;
}

const PUBLISHED: ModelSource = { url: MODEL_URL, sha256: MODEL_SHA256 };
const NAME = 'vosk-model-small-de-0.15';
const DOWNLOAD_MS = 5 * 60_000;
const TAR_MS = 120_000;

/** The running builds by folder. All callers share them. */
const builds = new Map<string, Promise<void>>();

/** Resolves to the path of the archive, and builds it first if it doesn't exist. */
export async function ensureModel(folder: string, source = PUBLISHED): Promise<string> {
  const archive = join(folder, 'model.tar.gz');
  if (existsSync(archive)) return archive;
  const running = builds.get(folder) ?? build(folder, archive, source).finally(() => builds.delete(folder));
  builds.set(folder, running);
  await running;
  return archive;
}

export async function modelBytes(folder: string, source?: ModelSource): Promise<Uint8Array> {
  return readFile(await ensureModel(folder, source));
}

async function build(folder: string, archive: string, { url, sha256 }: ModelSource): Promise<void> {
  if (isPlaceholder(url) || isPlaceholder(sha256))
    throw new Error('Für das Sprachmodell ist noch keine Adresse mit Prüfsumme eingetragen.');
  // Each process has its own work folder, because two apps may share the model folder.
  const work = join(folder, `tmp-${process.pid}`);
  try {
    await rm(work, { recursive: true, force: true });
    await mkdir(work, { recursive: true });
    const begun = Date.now();
    const seconds = () => ((Date.now() - begun) / 1000).toFixed(1);
    console.log('[norv-app] Vosk: lade Sprachmodell (45 MB) …');
    const bytes = await download(url);
    if (createHash('sha256').update(bytes).digest('hex') !== sha256)
      throw new Error('Das geladene Modell hat nicht die erwartete Prüfsumme — nicht verwendet.');
    console.log(`[norv-app] Vosk: geladen und geprüft (${seconds()} s), packe um …`);

    await writeFile(join(work, 'model.zip'), bytes);
    await tar(['-xf', join(work, 'model.zip'), '-C', work]);
    if (!existsSync(join(work, NAME, 'am/final.mdl')))
      throw new Error('Das Modell hat nicht den erwarteten Aufbau.');
    await rename(join(work, NAME), join(work, 'model'));
    await tar(['-czf', `${archive}.part`, '-C', work, 'model']);
    await rename(`${archive}.part`, archive);
    console.log(`[norv-app] Vosk: Sprachmodell bereit (${seconds()} s)`);
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

async function download(url: string): Promise<Buffer> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_MS) });
  if (!response.ok) throw new Error(`Download fehlgeschlagen (${response.status})`);
  return Buffer.from(await response.arrayBuffer());
}

/** The archiver of macOS and Windows, which also reads ZIP archives. */
async function tar(args: readonly string[]): Promise<void> {
  // On Windows, another `tar` may come first on the search path.
  const program =
    process.platform === 'win32' ? join(process.env.SystemRoot || 'C:\\Windows', 'System32/tar.exe') : 'tar';
  // Without this variable, the `tar` of macOS adds files with metadata.
  const env = { ...process.env, COPYFILE_DISABLE: '1' };
  const { code, err } = await runCommand(program, args, { timeoutMs: TAR_MS, env });
  if (code !== 0) throw new Error(err.trim());
}
