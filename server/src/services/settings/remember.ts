import type { Agent } from '@norv/shared/records/agent';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { agentOwner } from '@norv/shared/team/agent-owner';
import {
  DEFAULT_MEMORY_SECTION,
  isMemorySection,
  MEMORY_MAX,
  MEMORY_SECTION_MAX,
  sectionUsed,
} from '@norv/shared/team/memory-sections';
import { isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { cut, singleLine, theAgent, trimTrailing } from '@norv/shared/text';
import { mayWriteMemory, peopleOf } from '#db/store/deciders.ts';
import type { ToolAnswer } from '#engine/types.ts';
import { changeCard } from '#services/announce.ts';
import { cleanFact, findFact, isSameFact, type MemoryPlace } from '#services/config/memory-files.ts';
import { seesSharedMemory } from '#services/config/prompt-context.ts';
import { withoutComments } from '#services/config/templates.ts';
import { userName } from '#services/people/profile.ts';
import { asText } from '#services/text.ts';
import type { SettingCardsEngine } from './index.ts';
import { addCard, openProposals, type SettingCard, type SettingLocation } from './post.ts';
import { sanitize } from './sanitize.ts';

/**
 * Whose memory gets a fact: `agent` is the agent's, `norv` the shared one, and `person` that of the person or round of
 * the chat.
 */
export type MemoryScope = 'agent' | 'norv' | 'person';

const FACT_MAX = 300;

interface Fact {
  text: string;
  rationale: string;
  /** The section of a person's memory. Any unknown value selects the default section. */
  section?: unknown;
  /** The earlier fact whose line the new one replaces. Its memory may be full. */
  replaces?: Pick<MemoryEntry, 'id' | 'text'>;
}

type Outcome = 'posted' | 'empty' | 'long' | 'known' | 'open' | { full: number };

/**
 * Posts a card that proposes a fact, unless the fact is known, already proposed or too long for the memory. Without an
 * agent the reception proposes it. Synchronous, so that the same fact never gets two cards.
 */
function rememberCard(
  engine: SettingCardsEngine,
  agent: Agent | null,
  scope: MemoryScope,
  { text, rationale, section, replaces }: Fact,
  location: SettingLocation,
  noted?: Record<string, unknown>,
): Outcome {
  const { store } = engine;
  const fact = cleanFact(sanitize(text) ?? '');
  const plain = trimTrailing(fact, '.!').toLowerCase();
  if (!plain) return 'empty';
  if (fact.length > FACT_MAX) return 'long';

  const principal = store.principalOf(location.chatId);
  const memory = readableMemory(engine, scope, agent, principal);
  const facts = withoutComments(memory);
  if (!replaces && facts.toLowerCase().includes(plain)) return 'known';

  if (replaces) withdrawCorrections(engine, replaces.id, fact);
  const isSameMemory = (chatId: string, card: SettingCard): boolean => {
    if (scope === 'agent') return card.agentId === agent?.id;
    return card.scope === scope && (scope === 'norv' || store.principalOf(chatId) === principal);
  };
  const isOpen = openProposals(engine, 'remember').some(
    ({ chatId, card }) => isSameFact(card.fact ?? '', fact) && isSameMemory(chatId, card),
  );
  if (isOpen) return 'open';

  const isSectioned = scope === 'person' && isUserId(principal);
  const chosen = isSectioned ? (isMemorySection(section) ? section : DEFAULT_MEMORY_SECTION) : null;
  const used = chosen ? sectionUsed(memory, chosen) : facts.length;
  if (!replaces && used + fact.length > (chosen ? MEMORY_SECTION_MAX : MEMORY_MAX)) return { full: used };

  const who = {
    // An agent only suggests this memory. On the card the person chooses one, and starts with their own.
    norv: agent ? 'Merken' : 'Für alle merken',
    person: chosen ? `Für dich merken (${chosen})` : 'Für die Runde merken',
    agent: `${theAgent(agent?.name ?? '', 'start')} möchte sich merken`,
  }[scope];
  addCard(
    engine,
    agent ? { author: 'agent', agentId: agent.id } : { author: 'system', agentId: '' },
    location,
    {
      kind: 'remember',
      scope,
      title: `${who}: ${fact}`,
      fact,
      rationale: sanitize(rationale) ?? '',
      ...(chosen && { section: chosen }),
      ...(replaces && { replaces: [{ id: replaces.id, sentence: replaces.text }] }),
    },
    noted,
  );
  return 'posted';
}

/** Closes the open proposals to put another sentence in place of the line. Accepted later, they would undo this one. */
function withdrawCorrections(engine: SettingCardsEngine, replacedId: string, fact: string): void {
  for (const { id, card } of openProposals(engine, 'remember')) {
    const isOfLine = card.replaces?.some((replaced) => replaced.id === replacedId);
    if (isOfLine && !isSameFact(card.fact ?? '', fact)) closeOutdated(engine, id, card);
  }
}

/** What an agent promises in a round to keep to from now on, it doesn't know in its private chats. */
const PROPOSED_IN_ROUND =
  'Vorschlag liegt dem Nutzer als Karte vor. Er gilt nur in dieser Runde, in Einzelchats fehlt er dir. Sag in einem kurzen Satz, dass du es dir für die Runde merken möchtest. Betrifft es auch, was du dort tust, sag dazu, dass er es dir dort noch einmal schreiben muss.';

/** The tool `remember`. */
export function rememberTool(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  { scope: wanted, fact, rationale, section }: Record<string, unknown>,
): string {
  const scope = scopeOf(wanted);
  const text = asText(fact);
  const outcome = rememberCard(
    engine,
    agent,
    scope,
    { text, rationale: asText(rationale), section },
    location,
  );
  switch (outcome) {
    case 'posted':
      if (scope === 'person' && !isUserId(engine.store.principalOf(location.chatId)))
        return PROPOSED_IN_ROUND;
      // The card starts with the person's own memory, which people overlook who have just asked for everybody's.
      return scope === 'norv'
        ? 'Vorschlag liegt dem Nutzer als Karte vor. Sag in einem kurzen Satz, dass du es dir merken möchtest, und dass er auf der Karte noch „Für alle“ wählen muss, damit es alle wissen.'
        : 'Vorschlag liegt dem Nutzer als Karte vor. Sag in einem kurzen Satz, dass du es dir merken möchtest.';
    case 'empty':
      return 'Leerer Fakt — nichts vorgeschlagen.';
    case 'long':
      return `Zu lang — ein Fakt ist ein kurzer Satz (max. ${FACT_MAX} Zeichen).`;
    case 'known':
      // A longer line counts, too, and may say something else, such as "Frau Klein arbeitet montags und mittwochs".
      return 'Steht schon im Gedächtnis, vielleicht als Teil einer längeren Notiz. Stimmt die nicht mehr, schlag mit forget vor, sie zu entfernen, und den neuen Fakt noch einmal in Worten, die den Unterschied nennen (z. B. „nur noch …“).';
    case 'open':
      return 'Liegt dem Nutzer schon als Vorschlag vor.';
    default:
      return scope === 'person'
        ? `Dieser Abschnitt im Gedächtnis des Nutzers ist voll (${outcome.full} von ${MEMORY_SECTION_MAX} Zeichen) — nimm einen anderen Abschnitt oder räum auf. Sag ihm, er kann es unter Einstellungen › Über dich aufräumen — schlag es nicht ins Gedächtnis eines Agenten.`
        : `Das Gedächtnis ist voll (${outcome.full} von ${MEMORY_MAX} Zeichen). Schlag mit propose_setting (Feld memory) eine verdichtete Fassung vor, die den neuen Fakt enthält.`;
  }
}

const SCOPES: readonly MemoryScope[] = ['person', 'agent', 'norv'];

/** The tool `forget`. Searches the given memory first, and in each the lines before the facts without a line. */
export function forgetTool(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  { scope: wanted, fact, rationale }: Record<string, unknown>,
): string {
  const { store } = engine;
  const principal = store.principalOf(location.chatId);
  const first = scopeOf(wanted);
  const scopes = [first, ...SCOPES.filter((scope) => scope !== first)];
  let refusal: string | null = null;
  for (const search of [linesWith, factsWith]) {
    for (const scope of scopes) {
      const hits = search(engine, scope, agent, principal, asText(fact));
      const [hit, ...others] = hits;
      if (hit === undefined) continue;
      if (!mayForget(engine, scope, agent, location.chatId)) {
        refusal ??= notYours(engine, scope, agent);
        continue;
      }
      if (others.length > 0)
        return `Mehrdeutig — genauer bitte. Treffer:\n${hits.map((one) => `- ${one}`).join('\n')}`;
      return proposeForget(engine, agent, location, scope, hit, asText(rationale));
    }
  }
  return refusal ?? 'Nicht im Gedächtnis gefunden.';
}

function proposeForget(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  scope: MemoryScope,
  fact: string,
  rationale: string,
): string {
  const principal = engine.store.principalOf(location.chatId);
  const isOpen = openProposals(engine, 'forget').some(
    ({ chatId, card }) =>
      chatId === location.chatId && card.scope === scope && isSameFact(card.fact ?? '', fact),
  );
  if (isOpen) return 'Liegt dem Nutzer schon als Vorschlag vor.';
  const who = {
    norv: 'Für alle vergessen',
    person: isUserId(principal) ? 'Für dich vergessen' : 'Für die Runde vergessen',
    agent: `${theAgent(agent.name, 'start')} möchte vergessen`,
  }[scope];
  addCard(engine, { author: 'agent', agentId: agent.id }, location, {
    kind: 'forget',
    scope,
    title: `${who}: ${fact}`,
    fact,
    rationale,
  });
  return 'Vorschlag liegt dem Nutzer als Karte vor.';
}

type Search = (
  engine: SettingCardsEngine,
  scope: MemoryScope,
  agent: Agent,
  principal: Principal,
  fact: string,
) => string[];

/** The matching lines of a memory file, without list marks. */
const linesWith: Search = (engine, scope, agent, principal, fact) => {
  const memory = readableMemory(engine, scope, agent, principal);
  const lines = memory.split('\n');
  return findFact(memory, fact).map((number) => (lines[number] ?? '').replace(/^\s*[-*]\s+/, '').trim());
};

/**
 * The matching facts of the long-term memory. Leaves out what the agent has heard from its person in other chats,
 * because the answer and the card would quote it to everybody in this one.
 */
const factsWith: Search = (engine, scope, agent, principal, fact) => {
  if (scope === 'norv' && !seesSharedMemory(engine.config, principal)) return [];
  const texts = engine.memory
    .factsAt({ scope, agent, userId: principal })
    .flatMap(({ text, userId = null }) => (userId === null || userId === principal ? [text] : []));
  return findFact(texts.map((text) => `- ${text}`).join('\n'), fact).map((number) => texts[number] ?? '');
};

/** Whether somebody in the chat may accept the card. */
function mayForget({ store }: SettingCardsEngine, scope: MemoryScope, agent: Agent, chatId: string): boolean {
  return peopleOf(store, chatId).some((person) => mayWriteMemory(scope, agent, person));
}

function notYours({ store }: SettingCardsEngine, scope: MemoryScope, agent: Agent): string {
  const where = scope === 'agent' ? 'in deinem Gedächtnis' : 'im gemeinsamen Wissen';
  const owner = scope === 'agent' ? agentOwner(agent) : OWNER_ID;
  return `Das steht ${where}, und das ändert nur ${userName(store, owner) ?? 'der Besitzer'}.`;
}

export function proposeCorrection(
  engine: SettingCardsEngine,
  agent: Agent,
  chatId: string,
  text: string,
  replaces: MemoryEntry,
  scope: MemoryScope,
): void {
  const fact = { text: cut(singleLine(text), FACT_MAX), rationale: 'berichtigt im Gespräch', replaces };
  rememberCard(engine, agent, scope, fact, { chatId, taskId: null });
}

export function withdrawFact(
  engine: SettingCardsEngine,
  { text, userId: owner = null, agentId, scope }: MemoryEntry,
): void {
  const place = scope === 'agent' && owner === null ? 'agent' : 'norv';
  withdraw(engine, [text], (chatId, card) =>
    owner === null ? isSharedIn(card, place, agentId) : isOfPrincipal(engine, owner, chatId, card),
  );
}

export function withdrawLines(
  engine: SettingCardsEngine,
  { scope, agent, userId }: MemoryPlace,
  lines: readonly string[],
): void {
  withdraw(engine, lines, (chatId, card) =>
    scope === 'norv' || scope === 'agent'
      ? isSharedIn(card, scope, agent?.id ?? null)
      : isOfPrincipal(engine, userId ?? '', chatId, card),
  );
}

function isSharedIn(card: SettingCard, scope: 'norv' | 'agent', agentId: string | null): boolean {
  return card.scope === scope && (scope === 'norv' || card.agentId === agentId);
}

function isOfPrincipal(
  { store }: SettingCardsEngine,
  principal: string,
  chatId: string,
  card: SettingCard,
): boolean {
  return card.proposedBy ? card.proposedBy === principal : store.principalOf(chatId) === principal;
}

function withdraw(
  engine: SettingCardsEngine,
  facts: readonly string[],
  isMeant: (chatId: string, card: SettingCard) => boolean,
): void {
  for (const { id, chatId, card } of openProposals(engine, 'remember')) {
    const isGone = facts.some((fact) => isSameFact(card.fact ?? '', fact));
    if (!isGone || card.lesson || !isMeant(chatId, card)) continue;
    closeOutdated(engine, id, card);
  }
}

function closeOutdated(engine: SettingCardsEngine, id: string, card: SettingCard): void {
  // When a member takes back what they have proposed for everybody, the owner must no longer find it on the card.
  const words = card.proposedBy && { title: card.rationale ?? '', fact: '…' };
  changeCard(engine, id, { ...card, ...words, status: 'outdated', hint: 'Gilt nicht mehr.' });
}

export function proposeRemember(
  engine: SettingCardsEngine,
  agent: Agent,
  chatId: string,
  fact: string,
  scope: MemoryScope,
  rationale: string,
): boolean {
  const text = cut(singleLine(fact), FACT_MAX);
  const location = { chatId, taskId: null };
  return rememberCard(engine, agent, scope, { text, rationale }, location, { promoted: true }) === 'posted';
}

export function proposeNorvRemember(
  engine: SettingCardsEngine,
  chatId: string,
  text: string,
  rationale: string,
): ToolAnswer {
  const outcome = rememberCard(engine, null, 'person', { text, rationale }, { chatId, taskId: null });
  if (outcome === 'posted') return { ok: true, message: 'Vorschlag liegt als Karte vor.' };
  return { ok: false, message: RECEPTION_REFUSAL[typeof outcome === 'object' ? 'full' : outcome] };
}

const RECEPTION_REFUSAL = {
  empty: 'leer',
  long: `zu lang (max. ${FACT_MAX} Zeichen)`,
  known: 'steht schon im Gedächtnis',
  open: 'liegt schon als Vorschlag vor',
  full: 'das Gedächtnis ist voll — auf der Gedächtnis-Seite aufräumen',
};

export function proposeLesson(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  text: string,
  rationale: string,
  lesson: NonNullable<SettingCard['lesson']>,
): Message {
  const title = `${theAgent(agent.name, 'start')} möchte sich merken: ${text}`;
  return addCard(
    engine,
    { author: 'agent', agentId: agent.id },
    location,
    { kind: 'remember', scope: 'agent', title, fact: text, rationale, lesson },
    { lesson: true },
  );
}

/**
 * Proposes a member's fact for the shared memory, which the owner decides. Returns false if the owner has no chat for
 * the card.
 */
export function proposeToOwner(
  engine: SettingCardsEngine,
  agent: Agent | null,
  fact: string,
  personId: string,
): boolean {
  const { store } = engine;
  // The owner must not learn of a member's private agent, and does not open the chats of archived agents. Such a card
  // names no agent and goes to the main chat.
  const known = agent && store.agentsFor(OWNER_ID).some(({ id }) => id === agent.id) ? agent.id : '';
  const chat = (known && store.chatForAgent(known, OWNER_ID)) || store.norvChat(null, OWNER_ID);
  if (!chat) return false;
  const name = userName(store, personId) ?? 'Ein Mensch im Team';
  addCard(
    engine,
    { author: 'system', agentId: known },
    { chatId: chat.id, taskId: null },
    {
      kind: 'remember',
      scope: 'norv',
      title: `${name} schlägt fürs gemeinsame Wissen vor: ${fact}`,
      fact,
      rationale: `Vorschlag von ${name}`,
      proposedBy: personId,
    },
    { from: personId },
  );
  return true;
}

function scopeOf(wanted: unknown): MemoryScope {
  return wanted === 'norv' || wanted === 'agent' ? wanted : 'person';
}

/**
 * Returns the memory, or an empty text if the principal may not read it. Otherwise the answer "already known" would
 * reveal its content.
 */
function readableMemory(
  { config }: SettingCardsEngine,
  scope: MemoryScope,
  agent: Agent | null,
  principal: Principal,
): string {
  if (scope === 'norv' && !seesSharedMemory(config, principal)) return '';
  return config.memory(scope, agent, principal);
}
