/** The tool `propose_plan` with which the CEO proposes a mission, and the check of steps that a model planned. */

import { type Fields, fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Mission } from '@norv/shared/records/mission';
import { OWNER_ID, type Principal } from '@norv/shared/team/people';
import { joinNames, singleLine, truncate } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { parseIsoTime, wholeDay } from '#base/time/iso-time.ts';
import type { Store } from '#db/store/index.ts';
import { DATES_FOR_DAYS } from '#prompts/blocks.ts';
import { sentences } from '#prompts/text.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText, normalizedName } from '#services/text.ts';
import { missionView, refreshMissionCard, supersede } from './cards.ts';
import {
  insertMission,
  insertSteps,
  proposedIn,
  readMission,
  runningIn,
  setMission,
  setStep,
} from './rows.ts';
import type { MissionsEngine } from './state.ts';

export interface PlannedStep {
  /** Other steps refer to this one by its key in `after`. */
  key: string;
  title: string;
  brief: string;
  /** Null while the agent is only a proposal. */
  agentId: string | null;
  agentName: string;
  /** Keys of the steps that must be done first. */
  after: string[];
  checkpoint: boolean;
}

/** The agents and steps that the steps of a plan may refer to. */
interface PlanContext {
  /** Only agents that this principal can see may be planned. */
  principal: Principal;
  /** Names of agents that are proposed but not created, in lower case. */
  proposed?: ReadonlySet<string>;
  /** Keys of earlier steps that are kept. */
  known?: ReadonlySet<string>;
}

export const MAX_STEPS = 12;
const GOAL_MAX = 300;
const QUOTED_GOAL_MAX = 120;
const ENTRIES_MAX = 8;
const ENTRY_MAX = 300;
const RATIONALE_MAX = 500;
const TITLE_MAX = 120;
const BRIEF_MAX = 15_000;
const KEY_MAX = 80;
/** How many of the chat's newest messages are searched for proposed agents. */
const PROPOSAL_MESSAGES = 100;

export const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description });

export const STEP_SCHEMA = schema(
  {
    key: text('Kurzer Schlüssel, z. B. ein Stichwort; after verweist darauf.'),
    title: text('Worum es geht, höchstens 80 Zeichen.'),
    brief: text(
      sentences(
        'Genau, was der Agent tun soll und wie das Ergebnis aussehen soll. Er sieht nur das und die Ergebnisse der Schritte in after und beginnt gleich nach ihnen: Auf einen Tag oder eine Uhrzeit kann ein Schritt nicht warten.',
        // A step may begin days after the plan, and its order then has the day of the beginning.
        DATES_FOR_DAYS,
      ),
    ),
    agent: text('Der Name des Agenten.'),
    after: texts(
      'Schlüssel aller Schritte, die vorher fertig sein müssen oder deren Ergebnis der Agent braucht.',
    ),
    checkpoint: {
      type: 'boolean',
      description: 'Danach fragt Norvd den Nutzer „Weiter so?“ — an Stellen, an denen er mitreden sollte.',
    },
  },
  ['key', 'title', 'brief', 'agent'],
);

const PROPOSE_PLAN_TOOL = {
  name: 'propose_plan',
  description:
    'Legt dem Nutzer einen Plan für ein größeres Vorhaben als Karte vor: Ziel, Kriterien für „fertig“, Annahmen, auf Wunsch eine Frist und die Schritte mit Agent, Reihenfolge (after) und den Stellen, an denen Norvd den Nutzer zwischendurch fragt (checkpoint). Nach „Übernehmen“ führt Norvd den Plan selbst aus, du delegierst danach nichts. Was erst zu einer bestimmten Zeit geschehen soll („schick es am Montag um 9“), wird kein Schritt und kein Kriterium: Gib die Bitte darum jetzt mit hand_off dem Kollegen, der es in seinem Chat für dann zusagt. Ein neuer Plan im selben Gespräch ersetzt den noch nicht übernommenen (nicht in einem Weckruf).',
  inputSchema: schema(
    {
      goal: text('Das Ziel in einem Satz.'),
      criteria: texts('Woran man erkennt, dass das Vorhaben fertig ist: prüfbar, 2 bis 5.'),
      assumptions: texts('Was der Nutzer nicht gesagt hat und du annimmst.'),
      deadline: text('Auf Wunsch eine Frist als ISO-Datum, z. B. 2026-12-01.'),
      rationale: text('Ein bis zwei Sätze für den Nutzer, warum der Plan so geschnitten ist.'),
      steps: { type: 'array', items: STEP_SCHEMA, minItems: 1, maxItems: MAX_STEPS },
    },
    ['goal', 'criteria', 'steps'],
  ),
};

export function proposeTool(
  engine: MissionsEngine,
  ceo: Agent,
  chat: Chat,
  { wake }: { wake: () => boolean },
): McpToolDef {
  return {
    ...PROPOSE_PLAN_TOOL,
    handler: async (args) => {
      const isUnasked = wake();
      if (isUnasked && proposedIn(engine.store, chat.id).length > 0) {
        return 'Es liegt schon ein Plan offen — erwähn ihn im Text, statt einen neuen vorzulegen.';
      }
      return propose(engine, ceo, chat, args);
    },
  };
}

function propose(engine: MissionsEngine, ceo: Agent, chat: Chat, args: Fields): string {
  const { store } = engine;
  const aim = readAim(args);
  if (!aim.goal) return 'goal fehlt — was soll am Ende erreicht sein?';
  if (aim.criteria.length === 0) {
    return 'Nenn mindestens ein Fertig-Kriterium. Was der Nutzer nicht gesagt hat, setzt du als Annahme (assumptions).';
  }
  const deadline = readDeadline(asText(args.deadline), engine.now());
  if ('refusal' in deadline) return deadline.refusal;
  const steps = readSteps(store, args.steps, {
    principal: store.principalOf(chat.id),
    proposed: pendingNames(store, chat.id),
  });
  if (typeof steps === 'string') return steps;

  const replaced = proposedIn(store, chat.id);
  store.transaction(() => {
    for (const earlier of replaced) supersede(engine, earlier);
    const missionId = insertMission(store, {
      workspaceId: ceo.workspaceId,
      chatId: chat.id,
      requestedBy: store.chatOwner(chat.id) ?? OWNER_ID,
      ...aim,
      rationale: truncate(asText(args.rationale).trim(), RATIONALE_MAX) || null,
      deadline: deadline.at,
    });
    insertSteps(store, missionId, steps);
    postPlan(engine, ceo, missionId);
    store.audit(ceo.id, 'mission.proposed', missionId, { steps: steps.length });
  });

  const missing = [...new Set(steps.flatMap((step) => (step.agentId ? [] : step.agentName)))];
  return sentences(
    'Der Plan liegt dem Nutzer als Karte vor — er startet erst mit seinem „Übernehmen“.',
    replacedNote(store, replaced),
    runningNote(store, chat.id),
    missing.length > 0 &&
      `${missing.join(', ')} ${missing.length === 1 ? 'muss' : 'müssen'} er vorher anlegen (Karte im Gespräch).`,
    'Sag in einem Satz, was du vorschlägst — keine Aufzählung, die Karte zeigt die Schritte.',
  );
}

/** Tells the CEO which open plan the new one has replaced, because that one may have been for something else. */
function replacedNote(store: Store, missionIds: readonly string[]): string {
  const goals = missionIds.map((id) => `„${truncate(readMission(store, id)?.goal ?? '', QUOTED_GOAL_MAX)}“`);
  return goals.length > 0
    ? `Er ersetzt den noch offenen Plan ${joinNames(goals)}. War der für etwas anderes, leg beides zusammen als einen Plan neu vor.`
    : '';
}

/** Tells the CEO which missions of the chat go on beside the new plan. Empty if there are none. */
function runningNote(store: Store, chatId: string): string {
  const goals = runningIn(store, chatId).map(({ goal }) => `„${truncate(goal, QUOTED_GOAL_MAX)}“`);
  if (goals.length === 0) return '';
  return goals.length === 1
    ? `${goals[0]} läuft weiter, der neue Plan ersetzt es nicht. Sag dem Nutzer, dass er es auf dessen Karte mit „Beenden“ stoppt, wenn er es nicht mehr will.`
    : `${joinNames(goals)} laufen weiter, der neue Plan ersetzt sie nicht. Sag dem Nutzer, dass er sie auf ihren Karten mit „Beenden“ stoppt, wenn er sie nicht mehr will.`;
}

/**
 * Posts the card with the plan. The card is stored a second time, because the mission's view contains the id of its
 * message.
 */
function postPlan(engine: MissionsEngine, ceo: Agent, missionId: string): void {
  const { store } = engine;
  const planned = readMission(store, missionId);
  if (!planned) throw new Error('The new mission is missing');
  const running = runningIn(store, planned.chatId);
  const card: CardOf<'mission'> = {
    type: 'mission',
    missionId,
    agentId: ceo.id,
    mission: missionView(planned),
    status: 'open',
    ...(running.length > 0 && { running }),
  };
  const { id: messageId } = store.addMessage({
    chatId: planned.chatId,
    author: 'agent',
    agentId: ceo.id,
    card,
  });
  setMission(store, missionId, { message_id: messageId });
  const mission = missionView(readMission(store, missionId) ?? planned);
  const message = store.updateMessage(messageId, { card: { ...card, mission } });
  store.afterCommit(() => {
    if (message) engine.emitMessage(message, true);
    engine.emit({ type: 'mission.updated', mission });
  });
}

/** A date without a time of day means the end of that day. */
function readDeadline(value: string, now: Date): { at: string | null } | { refusal: string } {
  const written = value.trim();
  if (!written) return { at: null };
  const time = parseIsoTime(written) ?? wholeDay(written)?.last;
  if (!time) {
    return { refusal: `„${truncate(value, 80)}“ ist kein gültiges Datum — ISO, z. B. 2026-12-01.` };
  }
  return time < now
    ? { refusal: `Die Frist ${value} liegt in der Vergangenheit.` }
    : { at: time.toISOString() };
}

/** The names of the agents that open cards of the chat propose, in lower case. */
function pendingNames(store: Store, chatId: string): Set<string> {
  const names = store.messages(chatId, PROPOSAL_MESSAGES, true).flatMap(({ card }) => {
    if (card?.type === 'agent-proposal' && card.status === 'open') return [card.proposal.name];
    if (card?.type === 'team-proposal' && card.status === 'open')
      return card.proposals.map(({ name }) => name);
    return [];
  });
  return new Set(names.map(normalizedName));
}

/**
 * Assigns the steps of the chat's open plans to agents that are about to be created, so that people can rename them
 * before and after. `agents` has them by the names that the plans use, in lower case.
 */
export function assignProposedAgents(
  engine: MissionsEngine,
  chatId: string,
  agents: ReadonlyMap<string, { id: string; name: string }>,
): void {
  const { store } = engine;
  for (const missionId of proposedIn(store, chatId)) {
    for (const { id, agentId, agentName } of readMission(store, missionId)?.steps ?? []) {
      const agent = agents.get(normalizedName(agentName));
      if (agent && (agentId === null || agentId === agent.id)) {
        setStep(store, id, { agent_id: agent.id, agent_name: agent.name });
      }
    }
    refreshMissionCard(engine, missionId);
  }
}

/** Reads what a mission is to reach, as a model has written it. What is missing becomes empty. */
export function readAim(values: Fields): Pick<Mission, 'goal' | 'criteria' | 'assumptions'> {
  return {
    goal: truncate(singleLine(asText(values.goal)), GOAL_MAX),
    criteria: shortTexts(values.criteria, ENTRIES_MAX, ENTRY_MAX),
    assumptions: shortTexts(values.assumptions, ENTRIES_MAX, ENTRY_MAX),
  };
}

/** Reads the steps that a model planned. Returns a German sentence for the model if they cannot be used. */
export function readSteps(
  store: Store,
  raw: unknown,
  { principal, proposed = new Set(), known = new Set() }: PlanContext,
): PlannedStep[] | string {
  const items: unknown[] = Array.isArray(raw) ? raw : [];
  if (items.length === 0) return 'Keine Schritte angegeben.';
  if (items.length > MAX_STEPS) {
    return `Ein Plan hat höchstens ${MAX_STEPS} Schritte, dieser hat ${items.length}. Fass welche zusammen, oder plan zuerst einen Teil des Vorhabens.`;
  }
  const agents = store.agentsFor(principal);
  const steps: PlannedStep[] = [];
  const keys = new Set<string>();
  const missing = new Set<string>();
  for (const [index, item] of items.entries()) {
    const values = fields(item);
    const key = asText(values.key).trim() || `s${index + 1}`;
    if (keys.has(key) || known.has(key)) return `Schlüssel „${key}“ kommt doppelt vor.`;
    keys.add(key);
    const title = truncate(singleLine(asText(values.title)), TITLE_MAX);
    const brief = asText(values.brief).trim();
    if (!title || !brief) {
      return `Schritt „${key}“: title und brief fehlen — der Agent sieht nur, was dort steht.`;
    }
    if (brief.length > BRIEF_MAX) {
      return `Schritt „${key}“: brief ist zu lang (max. ${BRIEF_MAX} Zeichen) — fass ihn kürzer, oder teil den Schritt auf.`;
    }
    const wanted = asText(values.agent).trim();
    const agent = namedAgent(agents, wanted);
    const sameName = sameNameRefusal(agents, wanted);
    if (sameName) return sameName;
    if (agent?.incognito) return incognitoRefusal(agent);
    if (!agent && !proposed.has(normalizedName(wanted)))
      missing.add(wanted || `(Schritt „${key}“ ohne Agent)`);
    steps.push({
      key,
      title,
      brief,
      agentId: agent?.id ?? null,
      agentName: agent?.name ?? wanted,
      after: shortTexts(values.after, MAX_STEPS, KEY_MAX),
      checkpoint: values.checkpoint === true,
    });
  }
  if (missing.size > 0) {
    const names = agents.map(({ name }) => name).join(', ') || 'keine';
    return `Unbekannte Agenten: ${[...missing].join(', ')}. Agenten: ${names}. Fehlt einer, schlag ihn zuerst mit propose_agents vor und plane ihn dann mit genau diesem Namen ein.`;
  }
  return orderProblem(steps, keys, known) ?? steps;
}

/**
 * Incognito agents have no part in missions: the results of a step are copied into the tasks of other agents, and into
 * the CEO's conversation.
 */
export function incognitoRefusal({ name }: Pick<Agent, 'name'>): string {
  return `${name} ist inkognito und arbeitet an keinem Vorhaben mit.`;
}

function orderProblem(
  steps: readonly PlannedStep[],
  keys: ReadonlySet<string>,
  known: ReadonlySet<string>,
): string | null {
  for (const { key, after } of steps) {
    const unknown = after.filter((entry) => !keys.has(entry) && !known.has(entry));
    if (unknown.length > 0) {
      return `Schritt „${key}“: after verweist auf Unbekanntes (${unknown.join(', ')}).`;
    }
    if (after.includes(key)) return `Schritt „${key}“ kann nicht nach sich selbst kommen.`;
  }
  // Repeatedly remove the steps without an unfinished predecessor. Steps that remain belong to a cycle or depend on
  // one.
  let blocked = steps;
  for (;;) {
    const open = new Set(blocked.map(({ key }) => key));
    const still = blocked.filter(({ after }) => after.some((entry) => open.has(entry)));
    if (still.length === 0) return null;
    if (still.length === blocked.length) return 'Die Reihenfolge (after) enthält einen Kreis.';
    blocked = still;
  }
}

/** The entries of a list as short lines; a single text counts as a list of one. */
export function shortTexts(value: unknown, max: number, maxLength: number): string[] {
  const list = Array.isArray(value) ? value : typeof value === 'string' ? [value] : [];
  const entries: string[] = [];
  for (const entry of list) {
    if (entries.length === max) break;
    const line = truncate(singleLine(asText(entry)), maxLength);
    if (line) entries.push(line);
  }
  return entries;
}
