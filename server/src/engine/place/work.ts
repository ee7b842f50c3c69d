/** Determines for whom an agent runs, on which runtime, and whether it can run at all. */

import { HARNESSES } from '@norv/shared/harness';
import type { Agent, Harness } from '@norv/shared/records/agent';
import { OWNER_ID, type Principal } from '@norv/shared/team/people';
import { ofAgent, theAgent } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { ownSession } from '#runtime/session-ref.ts';
import type { Engine } from '../index.ts';
import { computerKeyFor } from './ownership.ts';

type WithStore = Pick<Engine, 'store'>;

export function workKey(
  engine: WithStore,
  agentId: string,
  chatId: string | null,
  taskId: string | null = null,
): string {
  return computerKeyFor(engine, agentId, chatId, workUser(engine, chatId, taskId));
}

export function workPrincipal(
  engine: WithStore,
  chatId: string | null,
  taskId: string | null = null,
): Principal {
  return chatId !== null && engine.store.sharedRound(chatId) ? chatId : workUser(engine, chatId, taskId);
}

/**
 * The person a run works for. A task works for the person who requested it, but in a round always for the round's
 * owner, because the member who requested it may have left.
 */
function workUser({ store }: WithStore, chatId: string | null, taskId: string | null): string {
  if (taskId !== null && !store.isRound(chatId)) return store.taskOwner(taskId);
  return store.chatOwner(chatId) ?? OWNER_ID;
}

export function chatAppsPrincipal({ store }: WithStore, chatId: string): Principal {
  return store.appsPrincipal(chatId, store.chatOwner(chatId) ?? OWNER_ID);
}

/**
 * Whether the chat's project lies outside the daemon's projects folder. Such a folder is not synced with nodes, so an
 * agent there would find it empty.
 */
export function hasFolderOutside({ store }: WithStore, chatId: string): boolean {
  const projectId = store.chatProject(chatId);
  if (!projectId || store.projectArchived(projectId)) return false;
  return store.projectPlaces('external').some(({ id }) => id === projectId);
}

/** The agent of a chat as its runs use it. */
export interface ChatAgent {
  /** The agent with its preferred harness. */
  storedAgent: Agent;
  /** The agent with the harness and the models that are available now. */
  agent: Agent;
  /** Whether the chat belongs to the owner alone, which decides whose logins a run may use. */
  forOwner: boolean;
}

export function chatAgent(
  engine: Pick<Engine, 'store' | 'harnessOrder' | 'forOwner'>,
  found: Agent,
  chatId: string,
): ChatAgent {
  const storedAgent: Agent = hasFolderOutside(engine, chatId) ? { ...found, location: 'server' } : found;
  const forOwner = engine.forOwner(chatId);
  return { storedAgent, agent: engine.harnessOrder.effective(storedAgent, forOwner), forOwner };
}

export function chatObstacle(
  engine: Pick<Engine, 'chatAgent' | 'projectFolderMissing' | 'runObstacle' | 'store'>,
  agent: Agent,
  chatId: string,
): string | null {
  const { storedAgent, forOwner } = engine.chatAgent(agent, chatId);
  return (
    engine.runObstacle(storedAgent, forOwner) ?? engine.projectFolderMissing(engine.store.chatProject(chatId))
  );
}

export function runObstacle(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes' | 'computer' | 'harness' | 'harnessOrder'>,
  agent: Agent,
  forOwner: boolean,
): string | null {
  if (agent.configError)
    return `Die Konfiguration ${ofAgent(agent.name)} ist fehlerhaft: ${agent.configError}`;
  const { harnessOrder } = engine;
  if (harnessOrder.resolve(agent, forOwner).harness !== null) return null;

  const settings = harnessOrder.settings();
  const { name } = HARNESSES[agent.harness];
  if (!forOwner) {
    const reason = harnessOrder.reason('claude', settings, false)?.replace(/^Claude(-| ist )/, '');
    const sentence = `Claude ist gerade nicht verfügbar${reason ? ` (${reason})` : ''}.`;
    if (agent.harness === 'claude') return sentence;
    return `${name} arbeitet bisher nur für den Besitzer, für alle anderen arbeitet ${theAgent(agent.name)} mit Claude — ${sentence}`;
  }

  const own =
    harnessObstacle(engine, agent) ??
    `${harnessOrder.agentReason(agent, agent.harness, settings) ?? `${name} ist nicht verfügbar`}.`;
  const others = settings.order
    .filter((harness) => harness !== agent.harness)
    .map((harness) => harnessOrder.agentReason(agent, harness, settings))
    .filter((reason) => reason !== null);
  return others.length ? `${own} Ausweichen geht gerade auch nicht: ${others.join('; ')}.` : own;
}

/** Why the agent's own harness can't run, and what the person can do about it. Covers Codex and Grok only. */
function harnessObstacle(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes' | 'computer' | 'harness'>,
  agent: Agent,
): string | null {
  if (usesMainRuntime(engine, agent.harness)) return null;
  const { name, provider } = HARNESSES[agent.harness];
  if (!engine.moreRuntimes[agent.harness]) return `${name} ist in diesem norvd nicht eingebaut.`;
  if (!engine.computer?.available) {
    const hint = engine.computer?.status().hint;
    return `${theAgent(agent.name, 'start')} arbeitet mit ${name} — das läuft nur im eigenen Computer (${DOCKER_NAME}), und der ist gerade nicht verfügbar${hint ? ` (${hint})` : ''}.`;
  }
  const known = engine.harness.known(agent.harness);
  if (known && !known.installed) {
    return `${name}-CLI fehlt im Computer-Image — norvd neu starten, dann wird das Image neu gebaut.`;
  }
  if (known && !known.login) {
    return `${name} ist noch nicht angemeldet. Im Profil ${ofAgent(agent.name)} unter „KI-Programm“ anmelden (${provider}-Konto oder API-Key).`;
  }
  return null;
}

export function runtimeFor(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes'>,
  { harness }: Pick<Agent, 'harness'>,
): RuntimeAdapter {
  const runtime = usesMainRuntime(engine, harness) ? engine.runtime : engine.moreRuntimes[harness];
  if (!runtime) throw new HttpError(409, `Harness ${harness} ist nicht eingebaut`);
  return runtime;
}

/** Only the main runtime asks the daemon; Codex and Grok are restricted by their container alone. */
export function checksApprovals(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes'>,
  agent: Pick<Agent, 'harness'>,
): boolean {
  return runtimeFor(engine, agent) === engine.runtime;
}

/** Whether agents with this harness run on the main runtime. The mock runtime simulates every harness. */
export function usesMainRuntime({ runtime }: Pick<Engine, 'runtime'>, harness: Harness): boolean {
  return harness === 'claude' || runtime.name === 'mock';
}

/** Whether a chat's turn on this harness resumes the stored session, rather than beginning a new one. */
export function resumesSession(
  engine: Pick<Engine, 'runtime'>,
  harness: Harness,
  sessionRef: string | null,
): boolean {
  return ownSession(sessionRef, usesMainRuntime(engine, harness) ? 'claude' : harness) !== null;
}
