import { agentOwner } from '@norv/shared/agent-owner';
import { errorText } from '@norv/shared/errors';
import {
  addToSection,
  DEFAULT_MEMORY_SECTION,
  isMemorySection,
  MEMORY_FILE_MAX,
  MEMORY_SECTION_MAX,
  sectionUsed,
} from '@norv/shared/memory-sections';
import { isOwner, isUserId, type Principal } from '@norv/shared/people';
import type { Agent, SettingChange } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { settingOptions } from '@norv/shared/setting-options';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import {
  COMPUTER_USE_FIELDS,
  type ComputerUsePatch,
  checkComputerUse,
} from '#services/config/agent-schema.ts';
import type { AgentChange } from '#services/config/fields.ts';
import { assertMemoryFits, cleanFact } from '#services/config/memory-files.ts';
import { agentSetting, departmentRef, isOption } from './fields.ts';
import type { SettingCard } from './post.ts';
import { type MemoryScope, proposeToOwner } from './remember.ts';

/** What a person decides on a card, and how they edited it. */
export interface SettingDecision {
  decision: 'apply' | 'reject';
  /** The memory line. */
  fact?: string;
  /** New values, by field. */
  new?: Readonly<Record<string, unknown>>;
  /** For whom a fact is remembered, and in which section of the personal notes. */
  scope?: MemoryScope;
  section?: string;
}

/** An open card in the hands of the person who decides it. */
interface OpenCard {
  message: Message;
  card: SettingCard;
  /** Null on cards that concern none. */
  agent: Agent | null;
  person: string;
  /** Whose memory the scope `person` means: a person's, or a round's. */
  principal: Principal;
  /** Gives the card its final state. What is refused before leaves it open. */
  close(patch: Partial<SettingCard>): Message;
}

/**
 * Decides a card. Nothing here waits: between finding the card open and closing it no second click can come, nor
 * any other change of what it is about. Only cards about projects take longer, and no second click decides them.
 */
export function decide(
  engine: Engine,
  messageId: string,
  decision: SettingDecision,
  person: string,
): Message | Promise<Message> {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'setting') throw new HttpError(404, 'Kein Einstellungsvorschlag gefunden');
  if (card.status !== 'open' || engine.ceoProjects.isDeciding(messageId)) {
    throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  }

  const principal = store.principalOf(message.chatId);
  if (card.kind === 'rule' && principal !== person) {
    throw new HttpError(403, 'Regeln bestätigt nur der Mensch, dem sie gehören.');
  }
  const agent = card.agentId ? store.agent(card.agentId) : null;
  if (!agent && !worksWithoutAgent(card)) throw new HttpError(404, 'Agent nicht gefunden');

  const open: OpenCard = {
    message,
    card,
    agent,
    person,
    principal,
    close: (patch) => changeCard(engine, message.id, { ...card, ...patch }),
  };
  return decision.decision === 'reject' ? reject(engine, open) : apply(engine, open, decision);
}

function worksWithoutAgent({ kind, scope }: SettingCard): boolean {
  if (kind === 'rule' || scope === 'project') return true;
  return (kind === 'remember' || kind === 'forget') && scope !== 'agent';
}

function reject(engine: Engine, { message, card, agent, principal, close }: OpenCard): Message {
  engine.store.audit('human', 'setting.rejected', message.id, { title: card.title });
  // From now on the agent learns nothing on this topic for them, neither silently nor by asking.
  if (card.lesson && agent) engine.learning.setTopic(agent.id, principal, card.lesson.topic, 'rejected');
  return close({ status: 'rejected' });
}

function apply(engine: Engine, open: OpenCard, decision: SettingDecision): Message | Promise<Message> {
  const { message, card, person, close } = open;
  const edited = texts(decision.new);
  if (card.scope === 'project') return engine.ceoProjects.decide(message, card, edited, person, close);
  switch (card.kind) {
    case 'rule':
      return applyRule(engine, open);
    case 'remember':
      return card.lesson ? learn(engine, open, card.lesson, decision) : remember(engine, open, decision);
    case 'forget':
      return forget(engine, open);
    case 'change':
      return applyChange(engine, open, edited);
    case 'move':
    case 'merge':
      // Only projects are moved and merged.
      throw new HttpError(404, 'Kein Einstellungsvorschlag gefunden');
  }
}

function applyRule(engine: Engine, { card, agent, person, close }: OpenCard): Message {
  const { approvalRules } = engine;
  const { rule, replaces = [] } = card;
  if (!rule) throw new HttpError(400, 'Regel fehlt');
  const ids = replaces.map(({ id }) => id);
  // The card doesn't say that it would undo this one.
  const newer = orRefuse(() => approvalRules.clashes(person, approvalRules.check(person, rule))).find(
    (clashing) => clashing.action !== rule.action && !ids.includes(clashing.id),
  );
  if (newer) {
    const hint = `Inzwischen sagt eine neuere Regel etwas anderes: ${newer.sentence} Lass ${agent?.name ?? 'Norvd'} neu vorschlagen.`;
    return close({ status: 'outdated', hint });
  }
  const { id, action, target, effect } = orRefuse(() => approvalRules.create(person, rule, ids));
  engine.store.audit('human', 'rule.created', id, { action, target, effect });
  return close({ status: 'applied' });
}

const LESSON_MAX = 240;

/** The agent learns it from now on for this principal; no memory file changes. */
function learn(
  { memory, learning }: Engine,
  { message, card, agent, principal, close }: OpenCard,
  lesson: NonNullable<SettingCard['lesson']>,
  { fact = card.fact ?? '' }: SettingDecision,
): Message {
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  const text = cut(singleLine(fact), LESSON_MAX);
  if (!text) throw new HttpError(400, 'Leerer Eintrag');

  const older = lesson.replaces ? memory.fact(lesson.replaces) : null;
  const isReplaced =
    older?.kind === 'lesson' &&
    older.validUntil === null &&
    older.userId === principal &&
    older.agentId === agent.id;
  const task = { id: lesson.taskId, chatId: message.chatId };
  const entry = learning.saveLesson(agent, principal, task, text, isReplaced ? older.id : null);
  learning.setTopic(agent.id, principal, lesson.topic, 'accepted');
  return close({
    status: 'applied',
    fact: text,
    ...(text !== card.fact && { changed: true }),
    lesson: { ...lesson, entryId: entry.id },
  });
}

/** How much of a fact a commit message quotes. */
const COMMITTED_FACT_MAX = 300;

function remember(engine: Engine, open: OpenCard, decision: SettingDecision): Message {
  const { config, memory } = engine;
  const { message, card, agent, person, close } = open;
  // As it will stand in the file, or it could not be found there again.
  const fact = cleanFact(decision.fact ?? card.fact ?? '');
  if (!fact) throw new HttpError(400, 'Leerer Eintrag');
  const changed = fact !== card.fact && { changed: true };

  const scope = decision.scope ?? defaultScope(open);
  if (scope === 'person' || (scope === 'agent' && !agent) || !mayWrite(scope, agent, person)) {
    const section = rememberForPrincipal(engine, open, fact, decision.section);
    const proposed = scope === 'norv' && proposeToOwner(engine, agent, fact, person);
    const who = section ? 'Für dich' : 'Für die Runde';
    return close({
      status: 'applied',
      scope: 'person',
      fact,
      ...changed,
      ...(section && { section }),
      ...(proposed && { hint: `${who} gemerkt — für alle als Vorschlag beim Besitzer.` }),
    });
  }

  // The folder of an archived agent is gone, and a new one would belong to nobody.
  if (scope === 'agent' && agent && engine.store.archived(agent.id)) {
    throw new HttpError(404, 'Agent nicht gefunden');
  }
  const who = scope === 'agent' ? agent?.name : 'Gemeinsames Gedächtnis';
  const text = `${who} merkt sich: ${truncate(fact, COMMITTED_FACT_MAX)} (Karte ${message.id})`;
  const { written, commit } = orRefuse(() => config.remember(scope, agent, fact, 'human', text));
  memory.fromRemember(scope, agent, fact, message.id, factOwner(scope, open));
  return close({
    status: 'applied',
    scope,
    fact,
    ...changed,
    ...(commit && { commit }),
    ...(!written && { hint: 'Stand schon im Gedächtnis.' }),
  });
}

/** What phones and older clients mean, which don't ask for whom a fact is remembered. */
function defaultScope({ message, card }: OpenCard): MemoryScope {
  if (card.scope === 'agent') return 'agent';
  return card.scope === 'norv' && message.author === 'system' ? 'norv' : 'person';
}

/** Who writes a memory that others read, too. */
function mayWrite(scope: SettingCard['scope'], agent: Agent | null, person: string): boolean {
  if (scope === 'agent' && agent) return agentOwner(agent) === person;
  return scope === 'person' || isOwner(person);
}

/** To whom a fact of such a memory belongs in the long-term memory; null is everybody. */
function factOwner(scope: SettingCard['scope'], { agent, principal }: OpenCard): string | null {
  if (scope === 'person') return principal;
  return scope === 'agent' && agent?.visibility === 'private' ? agentOwner(agent) : null;
}

/** Writes into the memory of the card's person or round; returns the section, which only a person's has. */
function rememberForPrincipal(
  { config, memory }: Engine,
  open: OpenCard,
  fact: string,
  chosen: string | undefined,
): string | null {
  const { message, card, principal } = open;
  const section = isUserId(principal)
    ? ([chosen, card.section].find(isMemorySection) ?? DEFAULT_MEMORY_SECTION)
    : null;
  if (section) {
    // It may have filled up since the proposal.
    const text = config.memory('person', null, principal);
    const isFull =
      sectionUsed(text, section) + fact.length > MEMORY_SECTION_MAX ||
      addToSection(text, fact, section).length > MEMORY_FILE_MAX;
    if (isFull) {
      throw new HttpError(
        409,
        `Der Abschnitt „${section}“ ist inzwischen voll. Räum unter Einstellungen › Über dich auf oder lehne den Vorschlag ab.`,
      );
    }
  }
  orRefuse(() => config.remember('person', null, fact, 'human', card.title, principal, section));
  memory.fromRemember('norv', null, fact, message.id, principal);
  return section;
}

function forget(engine: Engine, open: OpenCard): Message {
  const { message, card, agent, person, principal, close } = open;
  const { scope, fact = '' } = card;
  if (scope === 'project' || !mayWrite(scope, agent, person)) {
    throw new HttpError(403, 'Gemeinsames Wissen und das Gedächtnis der Agenten ändert nur der Besitzer.');
  }
  const who = { norv: 'Gemeinsames Gedächtnis', person: 'Gedächtnis', agent: agent?.name }[scope];
  const text = `${who} vergisst: ${fact} (Karte ${message.id})`;
  const { ok, commit } = orRefuse(() => engine.config.forget(scope, agent, fact, 'human', text, principal));
  if (!ok) {
    return close({ status: 'outdated', hint: 'Der Eintrag ist nicht mehr (eindeutig) im Gedächtnis.' });
  }
  engine.memory.fromForget(fact, factOwner(scope, open));
  return close({ status: 'applied', ...(commit && { commit }) });
}

function applyChange(engine: Engine, open: OpenCard, edited: Record<string, string>): Message {
  const { store } = engine;
  const { message, card, agent, person, close } = open;
  const proposed = card.changes ?? [];
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  // What an agent may do on a person's computer is for that person to say; the rest is the same for all who see it.
  const onlyComputerUse = proposed.length > 0 && proposed.every(({ field }) => isComputerUse(field));
  if (agentOwner(agent) !== person && !onlyComputerUse) {
    throw new HttpError(403, 'Einstellungen der Agenten ändert der Besitzer.');
  }

  const changes = proposed
    .filter(({ field }) => field !== 'monthlyBudgetEur')
    .map((change) => ({ ...change, new: (edited[change.field] ?? change.new).trim() }));
  if (proposed.length > 0 && changes.length === 0) {
    return close({
      status: 'outdated',
      hint: 'Budgets pro Agent gibt es nicht mehr — die Kostengrenze stellst du unter Einstellungen › Kosten ein.',
    });
  }
  for (const { field, label, new: value } of changes) {
    if (!isOption(field, value)) {
      const possible = settingOptions(field)?.map((option) => option.label);
      throw new HttpError(400, `${label}: ${possible?.join(', ')}`);
    }
  }
  const department = changes.find(({ field }) => field === 'department');
  if (department && departmentRef(department.new, engine.departments.all()) === undefined) {
    throw new HttpError(400, `Abteilung „${department.new}“ gibt es nicht`);
  }

  // Nothing is written over what is newer than the proposal.
  const seen = store.agentFor(agent, person);
  const stale = changes.filter(
    ({ field, old }) => agentSetting(field)?.current(seen, engine).trim() !== old.trim(),
  );
  if (stale.length > 0) {
    const hint = `Inzwischen geändert: ${labels(stale)}. Lass ${agent.name} neu vorschlagen.`;
    return close({ status: 'outdated', hint });
  }

  // Edited values pass the same check as proposed ones. An empty value clears the setting, if its file allows that.
  for (const { field, new: value } of changes) {
    const refusal = value && agentSetting(field)?.refusal?.(value, agent);
    if (refusal) throw new HttpError(400, refusal);
  }

  const text = `${agent.name}: ${labels(changes)} geändert (Vorschlag, Karte ${message.id})`;
  const commit = orRefuse(() => write(engine, agent, changes, person, text));
  const isEdited = changes.some(({ field, new: value }) => {
    return value !== proposed.find((change) => change.field === field)?.new;
  });
  return close({
    status: 'applied',
    changes,
    ...(commit && { commit }),
    ...(isEdited && { changed: true }),
  });
}

/** Writes all of it or nothing: what can be refused is asked before the first file changes. */
function write(
  engine: Engine,
  agent: Agent,
  changes: readonly SettingChange[],
  person: string,
  message: string,
): string | null {
  const { config } = engine;
  const inFile: AgentChange = {};
  // The agent's file holds the owner's values alone.
  const own: ComputerUsePatch = {};
  for (const { field, new: value } of changes) {
    const target = isComputerUse(field) && !isOwner(person) ? own : inFile;
    Object.assign(target, agentSetting(field)?.change?.(value, engine));
  }
  const memory = changes.find(({ field }) => field === 'memory')?.new;
  if (memory !== undefined) {
    assertMemoryFits(memory);
    config.assertMemoryEditable(agent);
  }
  checkComputerUse(own);

  let commit: string | null = null;
  if (Object.keys(inFile).length > 0) {
    const byMember = !isOwner(person);
    ({ commit } = config.change(agent.id, inFile, 'human', message, { byMember }));
  }
  if (Object.keys(own).length > 0) engine.setComputerUse(agent.id, person, own, message);
  if (memory === undefined) return commit;
  return config.writeFile(agent.id, 'MEMORY.md', memory, 'human').commit ?? commit;
}

function isComputerUse(field: string): boolean {
  return COMPUTER_USE_FIELDS.some((known) => known === field);
}

function labels(changes: readonly SettingChange[]): string {
  return changes.map(({ label }) => label).join(', ');
}

/** The texts among the values that a client sent. */
function texts(values: Readonly<Record<string, unknown>> = {}): Record<string, string> {
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])),
  );
}

/** What a service could not do is told on the card, which stays open. */
function orRefuse<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (error instanceof HttpError) throw error;
    console.error('[norvd] Einstellungsvorschlag', error);
    throw new HttpError(400, errorText(error));
  }
}
