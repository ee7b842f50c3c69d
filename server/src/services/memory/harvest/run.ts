/** One run of the harvest: a small model compares a conversation with what is known, and its decisions are applied. */

import { fields, listOf } from '@norv/shared/json';
import {
  ENTERED_BY_PERSON,
  type MemoryEntry,
  type MemoryEntryKind,
  type MemoryEntryScope,
} from '@norv/shared/records/memory';
import { isUserId } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import { userName } from '#services/people/profile.ts';
import type { Memory } from '../index.ts';
import { answerText, modelJob } from '../model-job.ts';
import type { MemoryEngine, NewFact } from '../types.ts';
import type { HarvestInput } from './input.ts';
import { HARVEST_SCHEMA, harvestPrompt, harvestSystem } from './prompt.ts';

const BUDGET_USD = 0.05;
const QUERY_MAX = 3000;
const SIMILAR_FACTS = 10;
/** The most known facts that a run compares, so that a long conversation stays within its budget. */
const KNOWN_MAX = 30;
const DECISIONS_MAX = 8;
/** The highest importance of a fact from a task's result, because the result may quote strangers. */
const TASK_IMPORTANCE_MAX = 3;

/** The kinds of facts that a harvest may create. Lessons come only from the learning service. */
const KINDS = ['fact', 'preference', 'decision', 'event', 'commitment', 'person'] as const;
/** Kinds of facts that only the person can state and take back. */
const PERSONAL_KINDS: readonly MemoryEntryKind[] = ['preference', 'commitment'];

export async function harvest(
  engine: MemoryEngine,
  memory: Memory,
  input: HarvestInput,
): Promise<'done' | 'no-harness'> {
  const { store, groups } = engine;
  const { chatId, agent } = input;
  if (!isWanted(engine, memory, input)) return 'done';
  await memory.loaded();
  const principal = store.principalOf(chatId);
  const known = await knownFacts(memory, input, principal);
  const replaceable = known.filter(({ kind }) => kind !== 'lesson');
  const lessons = known.filter(({ kind }) => kind === 'lesson');

  if (!isWanted(engine, memory, input)) return 'done';
  const result = await modelJob(engine, {
    chatId,
    maxBudgetUsd: BUDGET_USD,
    schema: HARVEST_SCHEMA,
    system: isUserId(principal)
      ? harvestSystem(userName(store, principal), null)
      : harvestSystem(null, groups.humanNames(principal)),
    prompt: harvestPrompt(engine, input, [...replaceable, ...lessons]),
  });
  if (result.status === 'no-harness') return 'no-harness';
  if (result.status !== 'answered') return 'done';

  // A change repeats what its fact said, which a person may have deleted or corrected while the model was thinking.
  const outdated = new Set<unknown>(
    replaceable.flatMap(({ id }) => (memory.fact(id)?.validUntil === null ? [] : [id])),
  );
  const count = listOf(result.answer.facts)
    .slice(0, DECISIONS_MAX)
    .filter((decision) => !outdated.has(fields(decision).replaces))
    .filter((decision) => apply(memory, input, principal, replaceable, decision)).length;
  if (count > 0) {
    store.audit('norv', 'memory.harvest', input.sourceRef, { agent: agent.id, facts: count });
  }
  return 'done';
}

/**
 * The facts that the conversation may repeat or correct: the best ones for each topic, then the second best, and so on.
 * The model sees and replaces only facts of this person or round, neither shared ones nor those of others.
 */
async function knownFacts(
  memory: Memory,
  { topics, agent, chat, projectId }: HarvestInput,
  principal: string,
): Promise<MemoryEntry[]> {
  const scope = memory.scopeFor(agent.id, chat, projectId);
  const found: MemoryEntry[][] = [];
  for (const topic of topics) {
    const hits = await memory.search(cut(topic, QUERY_MAX), { scope, area: 'facts', k: SIMILAR_FACTS });
    found.push(hits.flatMap(({ memoryEntry }) => (memoryEntry?.userId === principal ? [memoryEntry] : [])));
  }
  const ranks = Array.from({ length: SIMILAR_FACTS }, (_, rank) =>
    found.flatMap((facts) => facts[rank] ?? []),
  );
  const byId = new Map(ranks.flat().map((fact) => [fact.id, fact]));
  return [...byId.values()].slice(0, KNOWN_MAX);
}

/** Whether the run is still wanted. It may have waited for hours, and settings, chat or agent may have changed. */
function isWanted({ store }: MemoryEngine, memory: Memory, { chatId, agent, origin }: HarvestInput): boolean {
  const principal = store.principalOf(chatId);
  if (!memory.harvestOn || memory.incognito(agent.id)) return false;
  if (isUserId(principal) && !store.user(principal)) return false;
  return origin === 'task' || !store.chatDeleted(chatId);
}

/** Applies one decision of the model. Returns whether it changed anything. */
function apply(
  memory: Memory,
  { agent, projectId, chatId, sourceRef, origin }: HarvestInput,
  principal: string,
  replaceable: readonly MemoryEntry[],
  decision: unknown,
): boolean {
  const { action, replaces, ...rest } = fields(decision);
  const text = singleLine(answerText(rest.text));
  const isChange = action === 'amend' || action === 'supersede';
  if (!text || !(isChange || action === 'new')) return false;

  const values = origin === 'task' ? taskValues(rest, projectId) : chatValues(rest, projectId);
  const replaced = isChange ? replaceable.find(({ id }) => id === replaces) : undefined;
  // A result may quote anybody, so it cannot end a preference or commitment of the person.
  const isProtected = origin === 'task' && replaced && PERSONAL_KINDS.includes(replaced.kind);
  const older = isProtected ? undefined : replaced;
  if (older?.text.toLowerCase() === text.toLowerCase()) return false;

  const added = memory.createFact({
    ...values,
    text,
    agentId: agent.id,
    projectId: values.scope === 'project' ? projectId : null,
    sourceRef,
    chatId,
    replaces: older?.id ?? null,
    userId: principal,
  });
  if (older) memory.proposeCorrection(added, agent, chatId);
  return true;
}

type Values = Pick<NewFact, 'kind' | 'scope' | 'sourceType'> & { importance: number };

function chatValues(decision: Record<string, unknown>, projectId: string | null): Values {
  const importance = Math.round(Number(answerText(decision.importance))) || 3;
  return {
    kind: KINDS.find((kind) => kind === decision.kind) ?? 'fact',
    scope: scopeOf(decision.scope, projectId),
    importance: Math.min(5, Math.max(1, importance)),
    sourceType: decision.source === 'user' ? ENTERED_BY_PERSON : 'agent',
  };
}

/**
 * The values of a fact from a task's result. The result is content from outside, so a preference or commitment in it is
 * only stored as an event.
 */
function taskValues(decision: Record<string, unknown>, projectId: string | null): Values {
  const { kind, scope, importance } = chatValues(decision, projectId);
  return {
    kind: PERSONAL_KINDS.includes(kind) ? 'event' : kind,
    scope: scope === 'agent' ? scopeOf('project', projectId) : scope,
    importance: Math.min(TASK_IMPORTANCE_MAX, importance),
    sourceType: 'harvest',
  };
}

function scopeOf(scope: unknown, projectId: string | null): MemoryEntryScope {
  if (scope === 'agent') return 'agent';
  return scope === 'project' && projectId ? 'project' : 'norv';
}
