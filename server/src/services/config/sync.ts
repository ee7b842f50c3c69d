import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorLine } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { parseSchedule } from '#base/time/schedule-language.ts';
import { attempt } from '#db/attempt.ts';
import type { AgentConfig } from '#db/store/agents.ts';
import { id as newId } from '#db/store/core.ts';
import { writeText } from '#db/text-files.ts';
import { newFolderValues } from '#services/new-folders.ts';
import { isReservedAgentName } from '#services/people/names.ts';
import { noteFormerNames } from '#services/projects/agent-renames.ts';
import type { Projects } from '#services/projects/index.ts';
import { type ParsedAgentMd, parseAgentMd, patchHeader } from './agent-file.ts';
import { type AgentFolder, agentIdOf } from './agent-folders.ts';
import type { AgentHeaderData } from './agent-schema.ts';
import {
  announce,
  announceMemory,
  commitAll,
  DAEMON_MESSAGE,
  editorMessage,
  uncommitted,
} from './commits.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';
import { agentMemoryTemplate } from './templates.ts';

/*
 * Updates the database from the agents' files, which are the source of truth. An agent whose file is broken or
 * missing is never deleted: it keeps its last settings and starts no run until the file is valid again.
 */

/** A folder with the id of its agent; null if a person created the folder for a new agent. */
interface AssignedFolder extends AgentFolder {
  id: string | null;
}

export function sync(config: Configuration, commitAs: string | null): { changed: string[] } {
  const { engine } = config;
  const { store } = engine;
  // The first sync runs before the projects service exists.
  const projects: Projects | undefined = engine.projects;
  if (engine.departments.load()) projects?.sync({ commitAs: null });

  const before = new Map(store.agents().map((agent) => [agent.id, agent]));
  const written = new Set<string>();
  store.transaction(() => {
    const claims = assignFolders(config.folders.read(), before);
    freeSlugs(config, claims, before, written);
    const seen = new Set<string | null>();
    for (const folder of claims) {
      seen.add(folder.id);
      try {
        syncFolder(config, folder, before, written);
      } catch (error) {
        // An error in one folder must not stop the sync of the others.
        console.error(`[norvd] agents/${folder.slug} übersprungen:`, error);
      }
    }
    for (const id of before.keys()) if (!seen.has(id)) markMissing(config, id, written);
    for (const agent of before.values())
      if (isRenamed(agent, store.agent(agent.id))) noteFormerNames(store, agent);
  });
  const changed = [...written].filter((id) => !isDeepStrictEqual(before.get(id), store.agent(id)));
  for (const id of changed) announce(config, id, !before.has(id));
  // Project files name their agents, so a new, restored or renamed agent can change who belongs to a project.
  if (projects && changed.some((id) => isRenamed(before.get(id), store.agent(id)))) {
    attempt('Projekte abgleichen', () => projects.sync({ commitAs: null }));
  }
  if (commitAs !== null) {
    const files = commitOutside(config, commitAs);
    for (const id of agentsOf(config, files)) if (!changed.includes(id)) announce(config, id);
    if (files.some((file) => !file.startsWith(`${AGENTS}/`))) announceMemory(config);
  }
  return { changed };
}

/** Whether an agent has another name or folder than before. True for a new one. */
function isRenamed(before: Agent | undefined, agent: Agent | null): boolean {
  return before?.slug !== agent?.slug || before?.name !== agent?.name;
}

/** The database values for a valid file. */
export function configFrom(
  config: Configuration,
  slug: string,
  header: AgentHeaderData,
  body: string,
  agent: Pick<Agent, 'color'>,
): AgentConfig {
  const isOff = !header.heartbeat || parseSchedule(header.heartbeat)?.kind === 'off';
  return {
    slug,
    name: header.name,
    role: header.role,
    description: body,
    level: header.level,
    harness: header.harness,
    model: header.model,
    chatModel: header.chat_model,
    effort: header.effort,
    computer: header.computer,
    location: header.location,
    connectors: header.connectors,
    color: header.color ?? agent.color,
    mascot: header.mascot,
    heartbeat: isOff ? null : header.heartbeat,
    artifactReview: header.artifact_review,
    computerUse: header.computer_use,
    computerUseApps: header.computer_use_apps,
    computerUseDirs: header.computer_use_dirs,
    computerUseAutonomy: header.computer_use_autonomy,
    departmentId: config.engine.departments.resolve(header.department, agentFilePath(slug)),
    monthlyBudgetEur: header.monthly_budget_eur,
    heartbeatBudgetEur: header.heartbeat_budget_eur,
    taskBudget: header.task_budget,
    limitedUntil: header.limited_until,
  };
}

/**
 * Assigns the folders to agents.
 *
 * If several folders have the same id, the agent keeps the one that it had, and the others count as copies. If it had
 * none of them, the first one wins. A folder without an id belongs to the agent that had it before, because somebody
 * probably deleted the line, unless that agent's id is in another folder now.
 */
function assignFolders(
  folders: readonly AgentFolder[],
  active: ReadonlyMap<string, Agent>,
): AssignedFolder[] {
  const ids = new Set(folders.map(({ file }) => agentIdOf(file)));
  const former = new Map([...active.values()].map((agent) => [agent.slug, agent.id]));
  const isPreviousFolder = ({ slug, file }: AgentFolder) =>
    former.has(slug) && former.get(slug) === agentIdOf(file);
  const stayed = new Set(folders.filter(isPreviousFolder).map(({ file }) => agentIdOf(file)));
  const taken = new Set<string>();
  return folders.flatMap((folder): AssignedFolder[] => {
    const before = former.get(folder.slug);
    const id = agentIdOf(folder.file) ?? (before && !ids.has(before) ? before : null);
    if (id && (taken.has(id) || (stayed.has(id) && !isPreviousFolder(folder)))) {
      console.warn(`[norvd] agents/${folder.slug}: id ${id} ist schon vergeben — Ordner wird ignoriert`);
      return [];
    }
    if (id) taken.add(id);
    return [{ ...folder, id }];
  });
}

/**
 * Clears the stored folder names of agents that moved or whose folder now belongs to another agent. The names are
 * unique in the database, so two agents could not swap them otherwise.
 */
function freeSlugs(
  { engine }: Configuration,
  claims: readonly AssignedFolder[],
  active: ReadonlyMap<string, Agent>,
  written: Set<string>,
): void {
  const folders = new Map(claims.flatMap(({ id, slug }) => (id ? [[id, slug]] : [])));
  const holders = new Map(claims.map(({ id, slug }) => [slug, id]));
  const freed = [...active.values()]
    .filter(({ id, slug }) => (folders.get(id) ?? slug) !== slug || (holders.get(slug) ?? id) !== id)
    .map(({ id }) => id);
  engine.store.clearSlugs(freed);
  for (const id of freed) written.add(id);
}

/** Updates the database from one folder, and creates or restores its agent if necessary. */
function syncFolder(
  config: Configuration,
  { id, slug, file }: AssignedFolder,
  active: ReadonlyMap<string, Agent>,
  written: Set<string>,
): void {
  const { store } = config.engine;
  const fault = file.ok ? reservedName(slug, file.header.name, id) : `${agentFilePath(slug)} — ${file.error}`;
  const agent = id ? (active.get(id) ?? restore(config, id, slug)) : null;
  if (!agent) {
    if (file.ok) written.add(create(config, id ?? newId('agt'), slug, file, fault));
    else console.warn(`[norvd] ${agentFilePath(slug)}: ${file.error}`);
    return;
  }

  if (file.ok && !file.header.id) writeId(config, slug, file.raw, agent.id);
  const isMoved = written.has(agent.id) || agent.slug !== slug;
  const isBack = !active.has(agent.id);
  if (file.ok && !fault) {
    const values = configFrom(config, slug, file.header, file.body, agent);
    if (!isMoved && !isBack && !agent.configError && !differs(agent, values)) return;
    store.setAgentConfig(agent.id, values);
  } else {
    if (!isMoved && !isBack && agent.configError === fault) return;
    store.setSlug(agent.id, slug);
    store.setConfigError(agent.id, fault);
  }
  written.add(agent.id);
}

function differs(agent: Agent, { limitedUntil: _, ...values }: AgentConfig): boolean {
  return !isDeepStrictEqual({ ...agent, ...values }, agent);
}

/** Reactivates an archived agent whose folder is back in `agents/`. Returns null for an unknown id. */
function restore({ engine }: Configuration, id: string, slug: string): Agent | null {
  const { store } = engine;
  const agent = store.agent(id);
  if (!agent) return null;
  store.reactivateAgent(id, slug);
  // If the person to whom a private agent belonged has left, the agent goes to the owner, who put the folder back.
  if (agent.ownerUserId && !store.user(agent.ownerUserId)) store.setAgentVisibility(id, 'private', OWNER_ID);
  store.ensureDirectChats(id);
  store.audit('editor', 'agent.restored', id, { slug });
  return store.agent(id);
}

/**
 * Creates the record of an agent whose folder somebody made in an editor, or whose creation by the daemon was
 * interrupted.
 */
function create(
  config: Configuration,
  id: string,
  slug: string,
  { header, body, raw }: ParsedAgentMd & { ok: true },
  fault: string | null,
): string {
  const { store, workspaceId } = config.engine;
  // Write the id before creating the record. If writing fails, the next sync starts again without a duplicate.
  if (!header.id) writeId(config, slug, raw, id);
  const memory = join(config.agentFolder({ slug }), 'MEMORY.md');
  if (!existsSync(memory)) writeText(memory, agentMemoryTemplate(header.name));
  const noted = newFolderValues(store, AGENTS, slug);
  const { createdBy, userId, visibility, incognito } = noted.id === id ? noted : {};
  const { agent } = store.createAgent(
    workspaceId,
    {
      visibility: visibility === 'private' ? visibility : undefined,
      incognito: incognito === true,
      id,
      slug,
      name: header.name,
      role: header.role,
      description: body,
      level: header.level,
      monthlyBudgetEur: header.monthly_budget_eur,
      harness: header.harness,
      model: header.model,
      color: header.color,
      mascot: header.mascot,
    },
    typeof createdBy === 'string' ? createdBy : 'editor',
    typeof userId === 'string' ? userId : null,
  );
  if (fault) {
    console.warn(`[norvd] ${fault}`);
    store.setConfigError(id, fault);
  } else {
    store.setAgentConfig(id, configFrom(config, slug, header, body, agent));
  }
  return id;
}

/**
 * Adds the id to the file. Leaves the file as it is if the id would make it invalid; the agent is then recognised by
 * its folder name.
 */
function writeId(config: Configuration, slug: string, raw: string, id: string): void {
  const patched = parseAgentMd(patchHeader(raw, { id }));
  if (patched.ok) writeText(join(config.agentFolder({ slug }), 'AGENT.md'), patched.raw);
  else console.warn(`[norvd] ${agentFilePath(slug)}: id nicht eingetragen — ${patched.error}`);
}

function markMissing({ engine }: Configuration, agentId: string, written: Set<string>): void {
  const agent = engine.store.agent(agentId);
  const error = `Ordner agents/${agent?.slug}/ oder AGENT.md fehlt`;
  if (agent?.configError === error) return;
  engine.store.setConfigError(agentId, error);
  written.add(agentId);
}

function reservedName(slug: string, name: string, id: string | null): string | null {
  if (!isReservedAgentName(name, id)) return null;
  return `${agentFilePath(slug)} — „${name}“ ist der Name des Empfangs (${RECEPTION_NAME}), Übergaben an diesen Namen landen dort — bitte umbenennen`;
}

/** The path of an agent's file, for messages. */
function agentFilePath(slug: string): string {
  return `${AGENTS}/${slug}/AGENT.md`;
}

/**
 * Commits what was edited while the daemon was stopped. Call it once, soon after the start: if somebody changes an
 * agent before, their commit includes these edits. Never rejects.
 */
export async function commitOfflineEdits(config: Configuration): Promise<void> {
  try {
    const files = (await config.git?.findChanged()) ?? [];
    if (files.length > 0) commitAll(config, 'norv', DAEMON_MESSAGE);
  } catch (error) {
    console.warn(`[norvd] Versionen des Datenordners nicht lesbar: ${errorLine(error)}`);
  }
}

/** Commits edits that were made with other programs, and returns the changed files. */
function commitOutside(config: Configuration, author: string): string[] {
  const files = uncommitted(config);
  if (files.length === 0) return files;
  const commit = commitAll(config, author, editorMessage(files));
  if (commit) config.engine.store.audit(author, 'config.editor', null, { files, commit });
  return files;
}

/**
 * The agents in whose folders the files lie. A changed memory file changes no record, so its agent is found only
 * here.
 */
function agentsOf({ engine }: Configuration, files: readonly string[]): string[] {
  const slugs = new Set(files.map((file) => file.split('/')[1]));
  return files.length > 0
    ? engine.store.agents().flatMap(({ id, slug }) => (slugs.has(slug) ? [id] : []))
    : [];
}
