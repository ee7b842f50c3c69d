/** What has to be known before an agent runs: for whom, on what, and whether it can. */

import { HARNESSES } from '@norv/shared/harness';
import { OWNER_ID, type Principal } from '@norv/shared/people';
import type { Agent, Harness } from '@norv/shared/records/agent';
import { HttpError } from '#base/http-error.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import { computerKeyFor } from './ownership.ts';

type WithStore = Pick<Engine, 'store'>;

/** The computer key of a run, which names its work folder as well. */
export function workKey(
  engine: WithStore,
  agentId: string,
  chatId: string | null,
  taskId: string | null = null,
): string {
  return computerKeyFor(engine, agentId, chatId, workUser(engine, chatId, taskId));
}

/** Whose data a run may see: the round's where others take part, else the person's. */
export function workPrincipal(
  engine: WithStore,
  chatId: string | null,
  taskId: string | null = null,
): Principal {
  return chatId !== null && engine.store.sharedRound(chatId) ? chatId : workUser(engine, chatId, taskId);
}

/**
 * The person of a run. A task runs for whoever gave it, but in a round always for the round's owner: a member
 * who gave one may have left since.
 */
function workUser({ store }: WithStore, chatId: string | null, taskId: string | null): string {
  if (taskId !== null && !store.isRound(chatId)) return store.taskOwner(taskId);
  return store.chatOwner(chatId) ?? OWNER_ID;
}

export function chatAppsPrincipal({ store }: WithStore, chatId: string): Principal {
  return store.appsPrincipal(chatId, store.chatOwner(chatId) ?? OWNER_ID);
}

/** Null when it can run, be it on another harness than the one it prefers. */
export function runObstacle(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes' | 'computer' | 'harness' | 'harnessOrder'>,
  agent: Agent,
  forOwner: boolean,
): string | null {
  if (agent.configError) return `Die Konfiguration von ${agent.name} ist fehlerhaft: ${agent.configError}`;
  const { harnessOrder } = engine;
  if (harnessOrder.resolve(agent, forOwner).harness !== null) return null;

  const settings = harnessOrder.settings();
  const { name } = HARNESSES[agent.harness];
  if (!forOwner) {
    const reason = harnessOrder.reason('claude', settings, false)?.replace(/^Claude(-| ist )/, '');
    const sentence = `Claude ist gerade nicht verfügbar${reason ? ` (${reason})` : ''}.`;
    if (agent.harness === 'claude') return sentence;
    return `${name} arbeitet bisher nur für den Besitzer, für alle anderen arbeitet ${agent.name} mit Claude — ${sentence}`;
  }

  const own =
    harnessObstacle(engine, agent) ??
    `${harnessOrder.reason(agent.harness, settings) ?? `${name} ist nicht verfügbar`}.`;
  const others = settings.order
    .filter((harness) => harness !== agent.harness)
    .map((harness) => harnessOrder.reason(harness, settings))
    .filter((reason) => reason !== null);
  return others.length ? `${own} Ausweichen geht gerade auch nicht: ${others.join('; ')}.` : own;
}

/** What Codex or Grok lack, with what to do about it. */
function harnessObstacle(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes' | 'computer' | 'harness'>,
  agent: Agent,
): string | null {
  if (onMainRuntime(engine, agent.harness)) return null;
  const { name, provider } = HARNESSES[agent.harness];
  if (!engine.moreRuntimes[agent.harness]) return `${name} ist in diesem norvd nicht eingebaut.`;
  if (!engine.computer?.available) {
    const hint = engine.computer?.status().hint;
    return `${agent.name} arbeitet mit ${name} — das läuft nur im eigenen Computer (${DOCKER_NAME}), und der ist gerade nicht verfügbar${hint ? ` (${hint})` : ''}.`;
  }
  const known = engine.harness.known(agent.harness);
  if (known && !known.installed) {
    return `${name}-CLI fehlt im Computer-Image — norvd neu starten, dann wird das Image neu gebaut.`;
  }
  if (known && !known.login) {
    return `${name} ist noch nicht angemeldet. Im Profil von ${agent.name} unter „Harness“ anmelden (${provider}-Konto oder API-Key).`;
  }
  return null;
}

export function runtimeFor(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes'>,
  { harness }: Pick<Agent, 'harness'>,
): RuntimeAdapter {
  const runtime = onMainRuntime(engine, harness) ? engine.runtime : engine.moreRuntimes[harness];
  if (!runtime) throw new HttpError(409, `Harness ${harness} ist nicht eingebaut`);
  return runtime;
}

/** Only the main runtime asks before each action; Codex and Grok are held by their container alone. */
export function checksApprovals(
  engine: Pick<Engine, 'runtime' | 'moreRuntimes'>,
  agent: Pick<Agent, 'harness'>,
): boolean {
  return runtimeFor(engine, agent) === engine.runtime;
}

/** The mock runtime plays every harness. */
export function onMainRuntime({ runtime }: Pick<Engine, 'runtime'>, harness: Harness): boolean {
  return harness === 'claude' || runtime.name === 'mock';
}
