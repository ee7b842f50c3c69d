import type { SettingDecision } from '@norv/shared/api/cards';
import { errorText } from '@norv/shared/errors';
import type { Agent, SettingChange, SettingField } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { settingOptions } from '@norv/shared/setting-options';
import { proposalLock } from '@norv/shared/team/agent-rights';
import {
  addToSection,
  DEFAULT_MEMORY_SECTION,
  isMemorySection,
  MEMORY_FILE_MAX,
  MEMORY_SECTION_MAX,
  sectionUsed,
} from '@norv/shared/team/memory-sections';
import { isOwner, isUserId, type Principal } from '@norv/shared/team/people';
import { cut, singleLine, theAgent, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { isComputerUse, mayAcceptSetting, mayWriteMemory } from '#db/store/deciders.ts';
import { changeCard } from '#services/announce.ts';
import { type ComputerUsePatch, checkComputerUse } from '#services/config/agent-schema.ts';
import type { AgentChange } from '#services/config/fields.ts';
import { assertMemoryFits, cleanFact, longerLine, type MemoryPlace } from '#services/config/memory-files.ts';
import { seesSharedMemory } from '#services/config/prompt-context.ts';
import { agentSetting, departmentRef, isOption } from './fields.ts';
import type { SettingCardsEngine } from './index.ts';
import { assertKeepsSecrets, isUnchanged } from './masked-rows.ts';
import type { SettingCard } from './post.ts';
import { type MemoryScope, proposeToOwner } from './remember.ts';

/** An open card and the person who decides it. */
interface OpenCard {
  message: Message;
  card: SettingCard;
  /** The agent that the card is about, if there is one. */
  agent: Agent | null;
  person: string;
  /** The person or round whose memory the scope `person` refers to. */
  principal: Principal;
  /** Stores the final state of the card. If the decision is refused before this call, the card stays open. */
  close(patch: Partial<SettingCard>): Message;
}

/**
 * Decides a card and returns its message. The work is synchronous, so no second decision and no other change can happen
 * between the check that the card is open and its closing. Only decisions about projects are asynchronous: `isDeciding`
 * refuses a second one.
 */
export function decideSettingCard(
  engine: SettingCardsEngine,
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

function reject(engine: SettingCardsEngine, { message, card, agent, principal, close }: OpenCard): Message {
  engine.store.audit('human', 'setting.rejected', message.id, { title: card.title });
  // The agent neither learns nor proposes further lessons on this topic for this person or round.
  if (card.lesson && agent) engine.learning.setTopic(agent.id, principal, card.lesson.topic, 'rejected');
  return close({ status: 'rejected' });
}

function apply(
  engine: SettingCardsEngine,
  open: OpenCard,
  decision: SettingDecision,
): Message | Promise<Message> {
  const { message, card, person, close } = open;
  const { new: edited = {} } = decision;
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
      // Cards of these kinds always have the scope `project`, which is handled above.
      throw new HttpError(404, 'Kein Einstellungsvorschlag gefunden');
  }
}

function applyRule(engine: SettingCardsEngine, { card, agent, person, close }: OpenCard): Message {
  const { approvalRules } = engine;
  const { rule, replaces = [] } = card;
  if (!rule) throw new HttpError(400, 'Regel fehlt');
  const ids = replaces.map(({ id }) => id);
  // A contradicting rule was created after the proposal. The card does not list it as replaced, so accepting must not
  // undo it.
  const newer = withHttpErrors(() => approvalRules.clashes(person, approvalRules.check(person, rule))).find(
    (clashing) => clashing.action !== rule.action && !ids.includes(clashing.id),
  );
  if (newer) {
    const hint = `Inzwischen sagt eine neuere Regel etwas anderes: ${newer.sentence} Bitte ${agent?.name ?? 'Norvd'} um einen neuen Vorschlag.`;
    return close({ status: 'outdated', hint });
  }
  const { id, action, target, effect } = withHttpErrors(() => approvalRules.create(person, rule, ids));
  engine.store.audit('human', 'rule.created', id, { action, target, effect });
  return close({ status: 'applied' });
}

const LESSON_MAX = 240;

/** Saves a lesson of the agent for this person or round. Does not change any memory file. */
function learn(
  { memory, learning }: SettingCardsEngine,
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

/** The most characters of a fact that a commit message quotes. */
const COMMITTED_FACT_MAX = 300;

function remember(engine: SettingCardsEngine, open: OpenCard, decision: SettingDecision): Message {
  const { config, memory } = engine;
  const { message, card, agent, person, close } = open;
  // Clean the fact like the memory file does, so that it can be found there later.
  const fact = cleanFact(decision.fact ?? card.fact ?? '');
  if (!fact) throw new HttpError(400, 'Leerer Eintrag');
  const changed = fact !== card.fact && { changed: true };
  const corrected = card.replaces?.filter(({ id }) =>
    withHttpErrors(() => memory.acceptCorrection(id, fact)),
  );
  if (corrected?.length) return close({ status: 'applied', fact, ...changed });

  const scope = decision.scope ?? defaultScope(open);
  if (scope === 'person' || (scope === 'agent' && !agent) || !mayWriteMemory(scope, agent, person)) {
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

  // An archived agent has no folder any more, and writing its memory would create a folder without an agent.
  if (scope === 'agent' && agent && engine.store.archived(agent.id)) {
    throw new HttpError(404, 'Agent nicht gefunden');
  }
  const who = scope === 'agent' ? agent?.name : 'Gemeinsames Gedächtnis';
  const text = `${who} merkt sich: ${truncate(fact, COMMITTED_FACT_MAX)} (Karte ${message.id})`;
  const { written, commit } = withHttpErrors(() => config.remember(scope, agent, fact, 'human', text));
  memory.fromRemember(scope, agent, fact, message.id, null);
  const decided = close({
    status: 'applied',
    scope,
    fact,
    ...changed,
    ...(commit && { commit }),
    ...(!written && { hint: 'Stand schon im Gedächtnis.' }),
  });
  if (scope === 'norv') endProposersCopy(engine, card);
  return decided;
}

/**
 * Ends the copy of a sentence in the memory of the member who proposed it for everybody. Once the sentence is shared,
 * the copy would contradict each later correction. It stays while members don't see the shared memory.
 */
function endProposersCopy({ config }: SettingCardsEngine, { proposedBy, fact, title }: SettingCard): void {
  if (!proposedBy || !fact || !seesSharedMemory(config, proposedBy)) return;
  attempt('Gemeinsames Wissen', () => config.forget('person', null, fact, 'norv', title, proposedBy));
}

/** The scope for phones and older clients, which do not ask whose memory gets the fact. */
function defaultScope({ message, card }: OpenCard): MemoryScope {
  if (card.scope === 'agent') return 'agent';
  return card.scope === 'norv' && message.author === 'system' ? 'norv' : 'person';
}

/**
 * Writes the fact into the memory of the card's person or round. Returns the section, or null for a round, whose memory
 * has none.
 */
function rememberForPrincipal(
  { config, memory }: SettingCardsEngine,
  open: OpenCard,
  fact: string,
  chosen: string | undefined,
): string | null {
  const { message, card, principal } = open;
  const section = isUserId(principal)
    ? ([chosen, card.section].find(isMemorySection) ?? DEFAULT_MEMORY_SECTION)
    : null;
  if (section) {
    // The section may have filled up since the proposal.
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
  withHttpErrors(() => config.remember('person', null, fact, 'human', card.title, principal, section));
  memory.fromRemember('norv', null, fact, message.id, principal);
  return section;
}

function forget(engine: SettingCardsEngine, open: OpenCard): Message {
  const { message, card, agent, person, principal, close } = open;
  const { scope, fact = '' } = card;
  if (scope === 'project' || !mayWriteMemory(scope, agent, person)) {
    throw new HttpError(403, 'Gemeinsames Wissen und das Gedächtnis der Agenten ändert nur der Besitzer.');
  }
  const who = { norv: 'Gemeinsames Gedächtnis', person: 'Gedächtnis', agent: agent?.name }[scope];
  const text = `${who} vergisst: ${fact} (Karte ${message.id})`;
  const place: MemoryPlace = { scope, agent, userId: principal };
  // Removing the line also ends the fact. A fact without a line is ended here.
  const { ok, commit } = withHttpErrors(() =>
    engine.config.forget(scope, agent, fact, 'human', text, principal),
  );
  if (!ok && !engine.memory.factsRemoved(place, [fact])) {
    return close({ status: 'outdated', hint: 'Der Eintrag ist nicht mehr im Gedächtnis.' });
  }
  // The card beside this one may just have put the same sentence into another memory.
  engine.memory.forgetElsewhere(place, fact, message.created);
  const longer = longerLine(engine.config.memory(scope, agent, principal), fact);
  return close({
    status: 'applied',
    ...(commit && { commit }),
    ...(longer && { hint: `Vergessen. Eine längere Notiz enthält es noch: „${longer}“` }),
  });
}

function applyChange(engine: SettingCardsEngine, open: OpenCard, edited: Record<string, string>): Message {
  const { store } = engine;
  const { message, card, agent, person, close } = open;
  const proposed = card.changes ?? [];
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  if (!mayAcceptSetting(card, agent, person)) {
    throw new HttpError(403, proposalLock(agent, proposed, person) ?? 'Das ändert nur der Besitzer.');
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

  // Do not overwrite values that were changed after the proposal.
  const seen = store.agentFor(agent, person);
  const current = (field: SettingField) => agentSetting(field)?.current(seen, engine) ?? '';
  const stale = changes.filter(
    ({ field, old }) => !agentSetting(field) || !isUnchanged(store, message, old, current(field)),
  );
  if (stale.length > 0) {
    const hint = `Inzwischen geändert: ${labels(stale)}. Bitte ${theAgent(agent.name, 'accusative')} um einen neuen Vorschlag.`;
    return close({ status: 'outdated', hint });
  }

  // Edited values pass the same check as proposed ones. An empty value clears the setting, if its file allows that.
  for (const change of changes) {
    const { field, new: value } = change;
    assertKeepsSecrets(store, message, change, current(field));
    const refusal = value && agentSetting(field)?.refusal?.(value, agent);
    if (refusal) throw new HttpError(400, refusal);
  }

  const text = `${agent.name}: ${labels(changes)} geändert (Vorschlag, Karte ${message.id})`;
  const commit = withHttpErrors(() => write(engine, agent, changes, person, text));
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

/** Writes all changes or none: everything that can be refused is checked before the first file changes. */
function write(
  engine: SettingCardsEngine,
  agent: Agent,
  changes: readonly SettingChange[],
  person: string,
  message: string,
): string | null {
  const { config } = engine;
  const inFile: AgentChange = {};
  // A member's computer access is stored separately. The agent's file holds only the owner's.
  const own: ComputerUsePatch = {};
  for (const { field, new: value } of changes) {
    const target = isComputerUse(field) && !isOwner(person) ? own : inFile;
    Object.assign(target, agentSetting(field)?.change?.(value, engine));
  }
  const memory = changes.find(({ field }) => field === 'memory')?.new;
  if (memory !== undefined) {
    assertMemoryFits(memory);
    config.assertMemoryEditable({ scope: 'agent', agent });
  }
  checkComputerUse(own);

  let commit: string | null = null;
  if (Object.keys(inFile).length > 0) {
    ({ commit } = config.change(agent.id, inFile, 'human', message, { person }));
  }
  if (Object.keys(own).length > 0) engine.setComputerUse(agent.id, person, own, message);
  if (memory === undefined) return commit;
  return config.writeFile(agent.id, 'MEMORY.md', memory, 'human').commit ?? commit;
}

function labels(changes: readonly SettingChange[]): string {
  return changes.map(({ label }) => label).join(', ');
}

/** Runs `work`, and turns its failure into an `HttpError` that the person sees on the card. The card stays open. */
function withHttpErrors<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (error instanceof HttpError) throw error;
    console.error('[norvd] Einstellungsvorschlag', error);
    throw new HttpError(400, errorText(error));
  }
}
