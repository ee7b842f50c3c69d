import { existsSync, lstatSync, mkdirSync, renameSync, rmdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import { firstFree } from '#base/files/free-names.ts';
import { tryTo } from '#base/safe-fs/handles.ts';
import { shortTimeText } from '#base/time/berlin-time.ts';
import { guardFileWrite } from '#db/outage.ts';
import { writeText } from '#db/text-files.ts';
import { agentIdOf } from './agent-folders.ts';
import { commitAll } from './commits.ts';
import { namesIn, removeMatching } from './folders.ts';
import type { Configuration } from './index.ts';
import { AGENTS, ARCHIVE, outsideRoot } from './layout.ts';
import { moveEntry } from './work-migration.ts';

/*
 * Archives a deleted agent in two steps. The agent's folder is moved at once, because an agent whose folder is still
 * in `agents/` counts as restored. The work folders are moved later, when no container writes to them any more.
 */

/** The subfolder of an archive for copies of the agent's folder, which carry the same agent id. */
const COPIES = 'copies';

export function archiveFolder(config: Configuration, agent: Agent, archive: string): void {
  guardFileWrite(() => mkdirSync(archive, { recursive: true }));
  try {
    guardFileWrite(() => moveFolders(config, agent, archive));
  } catch (error) {
    tryTo(() => rmdirSync(join(archive, COPIES)));
    tryTo(() => rmdirSync(archive));
    throw error;
  }
  writeReadme(config, agent, archive);
  const message = `${agent.name} gelöscht (archiviert nach archiv/${basename(archive)})`;
  const commit = commitAll(config, 'human', message);
  config.engine.store.audit('human', 'config.changed', null, { message, commit });
}

export function archiveWork(config: Configuration, agent: Agent, archive: string): void {
  const { root } = config;
  archiveWorkFolder(config, config.workDir(agent.id), join(archive, 'work'));
  for (const area of ['members', 'rounds']) {
    for (const holder of namesIn(join(root, area)).filter((name) => !isOfOthers(config, agent, name))) {
      archiveWorkFolder(config, join(root, area, holder, agent.id), join(archive, area, holder));
    }
  }
  const isOwn = (name: string) => name === agent.id || name.startsWith(`${agent.id}.`);
  for (const name of namesIn(outsideRoot(config.root)).filter(isOwn)) {
    const holder = name.slice(agent.id.length + 1).replace(/^round-/, '');
    if (isOfOthers(config, agent, holder)) continue;
    move(config, join(outsideRoot(config.root), name), join(archive, 'outside', name));
  }
  // These folders hold only run tokens, which are not worth keeping.
  removeMatching(config, join(root, 'private'), isOwn);
  writeReadme(config, agent, archive);
}

/**
 * Whether a work folder belongs to somebody who did not delete the agent: to another person, or to a round. What the agent
 * has delivered to them stays where it is.
 */
function isOfOthers({ engine: { store } }: Configuration, agent: Agent, holder: string): boolean {
  if (store.isRound(holder)) return !store.chatDeleted(holder);
  const isPrivateTo = agent.visibility === 'private' && agent.ownerUserId === holder;
  return !isPrivateTo && store.user(holder) !== null;
}

/**
 * Archives a work folder without the run folders of projects' tasks. A project outlives the agent, and its people still
 * open the results on their cards. After a kill in between, the next call puts back what is missing.
 */
function archiveWorkFolder(config: Configuration, from: string, to: string): void {
  const { root, engine } = config;
  if (!existsSync(to)) move(config, from, to);
  for (const taskId of namesIn(join(to, 'tasks'))) {
    if (!engine.store.task(taskId)?.projectId) continue;
    const runFolder = (work: string) => ({ path: join(work, 'tasks', taskId), anchor: root });
    moveEntry({ store: engine.store, config }, runFolder(to), runFolder(from));
  }
}

/**
 * Moves the agent's folder and every copy of it, or none of them. A copy left in `agents/` would restore the agent.
 */
function moveFolders(config: Configuration, agent: Agent, archive: string): void {
  const moves = config.folders
    .read()
    .filter(({ slug, file }) => slug !== agent.slug && agentIdOf(file) === agent.id)
    .map(({ slug }) => ({ from: config.agentFolder({ slug }), to: join(archive, COPIES, slug) }));
  if (moves.length > 0) mkdirSync(join(archive, COPIES));
  const folder = config.agentFolder(agent);
  if (existsSync(folder)) moves.push({ from: folder, to: join(archive, 'agent') });
  try {
    for (const { from, to } of moves) renameSync(from, to);
  } catch (error) {
    for (const { from, to } of moves) tryTo(() => renameSync(to, from));
    throw error;
  }
}

export function freePlace({ root, engine }: Configuration, slug: string): string {
  const stamp = engine.now().toISOString().slice(0, 16).replace(/[T:]/g, '-');
  return firstFree(join(root, ARCHIVE, `${slug}-${stamp}`), existsSync);
}

/** Moves a folder unless it is a link. A failure is only logged, so that the other folders are still moved. */
function move({ root }: Configuration, from: string, to: string): void {
  try {
    if (!lstatSync(from, { throwIfNoEntry: false })?.isDirectory()) return;
    mkdirSync(dirname(to), { recursive: true });
    renameSync(from, to);
  } catch (error) {
    console.warn(`[norvd] ${from.slice(root.length + 1)} nicht archiviert: ${errorText(error)}`);
  }
}

/** The possible contents of an archive, and the folder where each was before. */
const CONTENTS: { folder: string; holds: string; place?: (agentId: string) => string }[] = [
  { folder: 'agent/', holds: 'AGENT.md, MEMORY.md und Skills' },
  { folder: `${COPIES}/<Ordner>/`, holds: 'Kopien des Ordners mit derselben id' },
  { folder: 'work/', holds: 'Chat-Ordner, Aufträge und Anhänge', place: (id) => `work/${id}` },
  { folder: 'members/<Mensch>/', holds: 'Arbeit für ein Mitglied', place: (id) => `members/<Mensch>/${id}` },
  { folder: 'rounds/<Runde>/', holds: 'Arbeit in einer Runde', place: (id) => `rounds/<Runde>/${id}` },
  { folder: 'outside/<Ordner>/', holds: 'Läufe, die von außen kamen', place: () => 'outside/<Ordner>' },
];

/**
 * Writes a README that lists the archive's contents and explains how to restore the agent. A failure is only logged.
 */
function writeReadme(config: Configuration, agent: Agent, archive: string): void {
  try {
    writeText(join(archive, 'README.md'), readme(config, agent, archive));
  } catch (error) {
    console.warn(`[norvd] README.md im Archiv nicht geschrieben: ${errorText(error)}`);
  }
}

function readme({ root, engine }: Configuration, agent: Agent, archive: string): string {
  const home = homedir();
  const data = root.startsWith(`${home}/`) ? `~${root.slice(home.length)}` : root;
  const found = CONTENTS.filter(({ folder }) => existsSync(join(archive, folder.split('/', 1).join())));
  const list = found.map(({ folder, holds }) => `- \`${folder}\`: ${holds}`).join('\n');
  const work = found.flatMap(({ folder, place }) =>
    place ? [`- \`${folder}\` nach \`${data}/${place(agent.id)}\``] : [],
  );
  const workBack = `\nWenn du magst, gehören auch die Arbeitsordner wieder an ihren Platz. Gibt es dort schon einen, leg nur den Inhalt dazu: Ergebnisse aus Projekten sind dort geblieben.\n\n${work.join('\n')}\n`;
  return `# ${agent.name}, archiviert am ${shortTimeText(engine.now())}

${agent.role}

Hier liegt:

${list}

## Zurückholen

Verschieb den Ordner \`agent/\` nach \`${data}/${AGENTS}\` und nenn ihn \`${agent.slug}\`. Gibt es dort schon einen Ordner mit diesem Namen, nimm einen anderen, z. B. \`${agent.slug}-alt\`. Norvd nimmt den Agenten beim nächsten Abgleich wieder auf, mit Chatverlauf, Aufträgen und Kosten, aber ohne seine Routinen und Zusagen.
${work.length > 0 ? workBack : ''}`;
}
