import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AgentWithChat } from '@norv/shared/api/agents';
import { INSTRUCTIONS_MAX } from '@norv/shared/limits';
import { CEO_MASCOT, MASCOT_PALETTE, mascotLook, randomMascot } from '@norv/shared/mascots/mascots';
import type { Agent, AgentProposal, AgentVisibility } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { guardFileWrite, skipDuringOutage } from '#db/outage.ts';
import { id as newId } from '#db/store/core.ts';
import { assertUtf8, readText, writeText } from '#db/text-files.ts';
import { endNewFolder, noteNewFolder } from '#services/new-folders.ts';
import { assertNotOwner } from '#services/people/names.ts';
import { noteFormerNames } from '#services/projects/agent-renames.ts';
import {
  type HeaderPatch,
  headerFrom,
  type ParsedAgentMd,
  parseAgentMd,
  patchHeader,
  serializeAgentMd,
} from './agent-file.ts';
import type { VoiceConfig } from './agent-schema.ts';
import { commitChange } from './commits.ts';
import { type AgentChange, assertPersonMay, headerChange, labels } from './fields.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';
import { freeSlug, slugify } from './slug.ts';
import { configFrom } from './sync.ts';
import { agentMemoryTemplate } from './templates.ts';

/** The values of a new agent. */
export interface NewAgentFolder
  extends Pick<AgentProposal, 'name' | 'role' | 'description' | 'level' | 'harness'> {
  model: string;
  voice?: VoiceConfig;
  /** A department that does not exist is ignored. */
  departmentId?: string | null;
  /** Set for the CEO, which has a fixed id, and for an agent from a card, which has noted the id. */
  id?: string;
  /** Set only for the CEO. */
  heartbeat?: string;
  /** `private` needs the id of the person who creates the agent. */
  visibility?: AgentVisibility;
  incognito?: boolean;
}

export interface ChangeOptions {
  /** The person who makes the change, if it is one. Members may not change everything. */
  person?: string;
  /** The visibility that the same request gives the agent. */
  visibility?: AgentVisibility;
}

export function create(
  config: Configuration,
  values: NewAgentFolder,
  createdBy: string,
  userId: string | null,
): AgentWithChat {
  const { store, departments, workspaceId } = config.engine;
  const { id = newId('agt'), voice, departmentId, heartbeat, ...agentValues } = values;
  const name = assertNotOwner(store, values.name, id).trim();
  if (values.visibility === 'private' && !userId) {
    throw new HttpError(400, 'Ein privater Agent braucht einen Menschen, dem er gehört');
  }
  const look = isCeo(id)
    ? { mascot: CEO_MASCOT, color: MASCOT_PALETTE[0].hex }
    : randomMascot(store.agents().map(mascotLook));
  const slug = freeSlug(store, join(config.root, AGENTS), name);
  const folder = config.agentFolder({ slug });
  const { visibility, incognito } = values;
  noteNewFolder(store, AGENTS, slug, { id, createdBy, userId, visibility, incognito });
  try {
    const { agent, chat } = store.transaction(() => {
      // The budget has no effect any more, but its column must not be null.
      const made = store.createAgent(
        workspaceId,
        { ...agentValues, ...look, id, name, slug, monthlyBudgetEur: 10 },
        createdBy,
        userId,
      );
      const header = headerFrom(made.agent);
      if (heartbeat) header.heartbeat = heartbeat;
      if (voice) header.voice = voice;
      if (departments.has(departmentId)) header.department = departmentId;
      const file = mustParseAgentMd(serializeAgentMd(header, values.description));
      writeText(join(folder, 'MEMORY.md'), agentMemoryTemplate(name));
      // Written last, because this file makes the folder an agent.
      writeText(join(folder, 'AGENT.md'), file.raw);
      endNewFolder(store, AGENTS, slug);
      return made;
    });
    commitChange(config, createdBy, `${name} angelegt`, agent.id);
    return { agent: mustAgent(config, agent.id), chat };
  } catch (error) {
    if (!store.agents().some((agent) => agent.slug === slug))
      rmSync(folder, { recursive: true, force: true });
    skipDuringOutage(() => endNewFolder(store, AGENTS, slug));
    throw error;
  }
}

/** Returns what the change would write. */
export function checkChange(
  config: Configuration,
  agentId: string,
  change: AgentChange,
  { person, visibility }: ChangeOptions,
) {
  const { store, departments } = config.engine;
  const agent = mustAgent(config, agentId);
  const file = mustAgentMd(config, agent, (error) => agent.configError ?? error);

  const header = headerChange(change, file.header, (id) => departments.has(id));
  const { description = file.body } = change;
  if (description !== null && typeof description !== 'string') {
    throw new HttpError(400, 'description muss Text sein');
  }
  const next = mustParseAgentMd(patchHeader(file.raw, header, description ?? ''));
  // Check only a changed name, because an existing one may be from before this rule.
  if (next.header.name !== file.header.name) assertNotOwner(store, next.header.name, agent.id);
  if (person) {
    assertPersonMay(person, agent, configFrom(config, agent.slug, next.header, next.body, agent), visibility);
  }
  return { agent, file, header, next };
}

export function change(
  config: Configuration,
  agentId: string,
  change: AgentChange,
  author: string,
  message: string | undefined,
  options: ChangeOptions,
): { agent: Agent; commit: string | null } {
  const { agent, file, header, next } = checkChange(config, agentId, change, options);
  const differing = Object.fromEntries(
    Object.entries(header).filter(([field]) => {
      const key = field as keyof HeaderPatch;
      return !isDeepStrictEqual(file.header[key], next.header[key]);
    }),
  );
  if (Object.keys(differing).length === 0 && next.body === file.body) return { agent, commit: null };

  const { raw } = mustParseAgentMd(patchHeader(file.raw, differing, next.body));
  // Write inside a transaction: if another program has locked the database, this throws before the file is changed.
  config.engine.store.transaction(() => writeText(agentMd(config, agent), raw));
  if (next.header.name !== file.header.name) rename(config, agent, next.header.name);
  const fields = Object.entries(change).flatMap(([field, value]) => (value === undefined ? [] : [field]));
  const commit = commitChange(
    config,
    author,
    message ?? `${agent.name}: ${labels(fields)} geändert`,
    agent.id,
  );
  return { agent: mustAgent(config, agentId), commit };
}

/** Renames the agent's folder to fit a new name. */
export function rename(config: Configuration, agent: Agent, name: string): void {
  const { store } = config.engine;
  const wanted = slugify(name);
  const slug = freeSlug(store, join(config.root, AGENTS), name, agent.id);
  // The folder already has the wanted name with a number, and the plain name is still taken.
  const isNumbered = slug !== wanted && agent.slug.replace(/-\d+$/, '') === wanted;
  if (slug === agent.slug || wanted === agent.slug || isNumbered) return;
  guardFileWrite(() => renameSync(config.agentFolder(agent), config.agentFolder({ slug })));
  store.transaction(() => {
    noteFormerNames(store, agent);
    store.setSlug(agent.id, slug);
  });
}

export function mustAgent(config: Configuration, agentId: string): Agent {
  const { store } = config.engine;
  const agent = store.archived(agentId) === null ? store.agent(agentId) : null;
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  return agent;
}

/** Parses the agent's file. Throws if it is missing or broken, because a change could damage it further. */
export function mustAgentMd(
  config: Configuration,
  agent: Agent,
  reason = (error: string) => error,
): ParsedAgentMd & { ok: true } {
  const path = agentMd(config, agent);
  if (!existsSync(path)) throw new HttpError(409, `agents/${agent.slug}/AGENT.md fehlt`);
  assertUtf8(path);
  const file = parseAgentMd(readText(path));
  if (file.ok) return file;
  throw new HttpError(409, `AGENT.md ist fehlerhaft — erst reparieren (${reason(file.error)})`);
}

/** Parses a new text for an agent's file. Throws 400 if it is invalid. */
export function mustParseAgentMd(text: string): ParsedAgentMd & { ok: true } {
  const file = parseAgentMd(text);
  if (!file.ok) throw new HttpError(400, file.error);
  if (file.body.length > INSTRUCTIONS_MAX) {
    throw new HttpError(400, `Die Stellenbeschreibung ist zu lang (max. ${INSTRUCTIONS_MAX} Zeichen).`);
  }
  return file;
}

export function agentMd(config: Configuration, agent: Pick<Agent, 'slug'>): string {
  return join(config.agentFolder(agent), 'AGENT.md');
}
