import { existsSync, lstatSync, mkdirSync, renameSync, rmSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import { Slices } from '#base/async/slices.ts';
import { GITIGNORE } from '#base/git/index.ts';
import { purge } from '#base/safe-fs/index.ts';
import { attempt } from '#db/attempt.ts';
import { readText, writeText } from '#db/text-files.ts';
import { endNewFolder, interruptedFolders } from '#services/new-folders.ts';
import { headerFrom, serializeAgentMd } from './agent-file.ts';
import { agentIdOf } from './agent-folders.ts';
import { commitAll, DAEMON_MESSAGE } from './commits.ts';
import { namesIn } from './folders.ts';
import { HeaderCache } from './header-cache.ts';
import type { Configuration } from './index.ts';
import { AGENTS, workRoots } from './layout.ts';
import { freeSlug } from './slug.ts';
import { agentMemoryTemplate, NORV_MD, SHARED_MEMORY } from './templates.ts';

/**
 * How many days the trash keeps the entries named `keep-*`, which were found in place of the folder that was to be
 * moved or removed.
 */
const KEEP_DAYS = 30;
const DAY = 24 * 3_600_000;

const GIB = 1024 ** 3;
const TRASH_WARN_BYTES = GIB;
const TRASH_MAX_FOLDERS = 200_000;

/**
 * Once the folders exist, every failure is logged and retried at the next start, because an error here would keep the
 * daemon from starting.
 */
export function init(config: Configuration): number {
  const { root } = config;
  for (const folder of [join(root, AGENTS), ...workRoots(config.root)])
    mkdirSync(folder, { recursive: true });
  attempt('Papierkorb nicht geleert', () => emptyTrash(config));

  attempt('.gitignore nicht geschrieben', () => {
    const path = join(root, '.gitignore');
    if (readText(path) !== GITIGNORE) writeText(path, GITIGNORE);
  });
  for (const [name, text] of [
    ['NORV.md', NORV_MD],
    ['MEMORY.md', SHARED_MEMORY],
  ] as const) {
    attempt(`${name} nicht angelegt`, () => {
      if (!existsSync(join(root, name))) writeText(join(root, name), text);
    });
  }

  const interrupted = interruptedFolders(config.engine.store, AGENTS);
  attempt('Unfertige Agent-Ordner nicht entfernt', () => {
    for (const slug of interrupted) {
      const folder = config.agentFolder({ slug });
      if (!existsSync(join(folder, 'AGENT.md'))) rmSync(folder, { recursive: true, force: true });
    }
  });
  let migrated = 0;
  attempt('Agent-Ordner nicht geprüft', () => {
    migrated = foldersForAll(config);
  });
  attempt('Agenten nicht abgeglichen', () => {
    config.sync({ commitAs: null });
    for (const slug of interrupted) endNewFolder(config.engine.store, AGENTS, slug);
  });
  if (migrated > 0) {
    commitAll(config, 'norv', `Agent-Ordner angelegt (${migrated} aus der Datenbank übernommen)`);
  } else if (!existsSync(join(root, '.git'))) {
    commitAll(config, 'norv', DAEMON_MESSAGE);
  }
  return migrated;
}

/** Creates a folder for each agent that exists only in the database. Returns their number. */
function foldersForAll(config: Configuration): number {
  const { store } = config.engine;
  const headers = new HeaderCache(store);
  const elsewhere = new Set(config.folders.read(headers.read).map(({ file }) => agentIdOf(file)));
  attempt('Gelesene Agent-Dateien nicht vermerkt', () => headers.save());
  let count = 0;
  for (const agent of store.agents()) {
    attempt(`Kein Ordner für ${agent.name}`, () => {
      moveRunData(config, agent);
      // The folder of a renamed agent is found by the sync.
      if (existsSync(join(config.agentFolder(agent), 'AGENT.md')) || elsewhere.has(agent.id)) return;
      const slug =
        keptFolder(config, agent) ?? freeSlug(store, join(config.root, AGENTS), agent.name, agent.id);
      const folder = config.agentFolder({ slug });
      writeText(join(folder, 'AGENT.md'), serializeAgentMd(headerFrom(agent), agent.description));
      if (!existsSync(join(folder, 'MEMORY.md')))
        writeText(join(folder, 'MEMORY.md'), agentMemoryTemplate(agent.name));
      store.setSlug(agent.id, slug);
      count++;
    });
  }
  return count;
}

/** The name of the agent's existing folder if only its `AGENT.md` is missing. Its memory and skills are kept. */
function keptFolder(config: Configuration, agent: Agent): string | null {
  // An agent that never had a folder has its id in place of a folder name.
  return agent.slug !== agent.id && existsSync(config.agentFolder(agent)) ? agent.slug : null;
}

/** Older versions stored an agent's work in `agents/<id>`. Moves it into the work folder. */
function moveRunData(config: Configuration, agent: Agent): void {
  const from = join(config.root, AGENTS, agent.id);
  if (!existsSync(from) || existsSync(join(from, 'AGENT.md'))) return;
  const to = config.workDir(agent.id);
  if (existsSync(to)) {
    console.warn(`[norvd] ${from} und ${to} existieren beide — bitte von Hand zusammenführen`);
    return;
  }
  renameSync(from, to);
}

/** Deletes the remains of interrupted removals at once, and the entries named `keep-*` after `KEEP_DAYS`. */
function emptyTrash(config: Configuration): void {
  const { engine } = config;
  const trash = config.trashDir();
  for (const name of namesIn(trash)) {
    const keep = name.startsWith('keep-');
    const since = statusOf(join(trash, name))?.ctimeMs ?? 0;
    if (keep && engine.now().getTime() - since < KEEP_DAYS * DAY) continue;
    if (purge(trash, name) && keep) {
      engine.store.audit('norv', 'trash.keep_purged', name, { days: KEEP_DAYS });
    }
  }
  void warnOfLargeTrash(trash);
}

/** Logs a warning if the trash is large. Runs in slices, because measuring many folders would delay the start. */
async function warnOfLargeTrash(trash: string): Promise<void> {
  const size = await sizeOf(trash);
  if (size <= TRASH_WARN_BYTES) return;
  const text = (size / GIB).toFixed(1).replace('.', ',');
  console.warn(
    `[norvd] Papierkorb ${trash} belegt ${text} GB (verdrängte Einträge keep-*, nicht aufräumbare Reste) — bitte nachsehen`,
  );
}

async function sizeOf(folder: string): Promise<number> {
  const slices = new Slices();
  const waiting = [folder];
  let size = 0;
  for (let read = 0; waiting.length > 0 && read < TRASH_MAX_FOLDERS; read++) {
    const current = waiting.pop() ?? folder;
    for (const name of namesIn(current)) {
      const status = statusOf(join(current, name));
      if (status?.isDirectory()) waiting.push(join(current, name));
      else size += status?.size ?? 0;
      await slices.pause();
    }
  }
  return size;
}

function statusOf(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}
