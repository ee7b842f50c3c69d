import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import {
  DEFAULT_MEMORY_SECTION,
  isMemorySection,
  MEMORY_MAX,
  MEMORY_SECTION_MAX,
  sectionUsed,
} from '@norv/shared/team/memory-sections';
import { isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { cut, singleLine, trimTrailing } from '@norv/shared/text';
import type { ToolAnswer } from '#engine/types.ts';
import { cleanFact, findFact, isSameFact } from '#services/config/memory-files.ts';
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
  { text, rationale, section }: Fact,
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
  if (facts.toLowerCase().includes(plain)) return 'known';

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
  if (used + fact.length > (chosen ? MEMORY_SECTION_MAX : MEMORY_MAX)) return { full: used };

  const who = {
    norv: 'Merkt sich für alle',
    person: chosen ? `Merkt sich für dich (${chosen})` : 'Merkt sich für die Runde',
    agent: `${agent?.name} merkt sich`,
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
    },
    noted,
  );
  return 'posted';
}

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
      return 'Vorschlag liegt dem Nutzer als Karte vor. Sag in einem kurzen Satz, dass du es dir merken möchtest.';
    case 'empty':
      return 'Leerer Fakt — nichts vorgeschlagen.';
    case 'long':
      return `Zu lang — ein Fakt ist ein kurzer Satz (max. ${FACT_MAX} Zeichen).`;
    case 'known':
      return 'Steht schon im Gedächtnis.';
    case 'open':
      return 'Liegt dem Nutzer schon als Vorschlag vor.';
    default:
      return scope === 'person'
        ? `Dieser Abschnitt im Gedächtnis des Nutzers ist voll (${outcome.full} von ${MEMORY_SECTION_MAX} Zeichen) — nimm einen anderen Abschnitt oder räum auf. Sag ihm, er kann es unter Einstellungen › Über dich aufräumen — schlag es nicht ins Gedächtnis eines Agenten.`
        : `Das Gedächtnis ist voll (${outcome.full} von ${MEMORY_MAX} Zeichen). Schlag mit propose_setting (Feld memory) eine verdichtete Fassung vor, die den neuen Fakt enthält.`;
  }
}

/** The tool `forget`. */
export function forgetTool(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  { scope: wanted, fact, rationale }: Record<string, unknown>,
): string {
  const scope = scopeOf(wanted);
  const principal = engine.store.principalOf(location.chatId);
  const memory = readableMemory(engine, scope, agent, principal);
  const lines = memory.split('\n');
  const hits = findFact(memory, asText(fact)).map((number) => (lines[number] ?? '').trim());
  const [hit, ...others] = hits;
  if (hit === undefined) return 'Nicht im Gedächtnis gefunden.';
  if (others.length > 0) return `Mehrdeutig — genauer bitte. Treffer:\n${hits.join('\n')}`;

  const line = hit.replace(/^[-*]\s+/, '');
  const who = {
    norv: 'Vergisst für alle',
    person: isUserId(principal) ? 'Vergisst für dich' : 'Vergisst für die Runde',
    agent: `${agent.name} vergisst`,
  }[scope];
  addCard(engine, { author: 'agent', agentId: agent.id }, location, {
    kind: 'forget',
    scope,
    title: `${who}: ${line}`,
    fact: line,
    rationale: asText(rationale),
  });
  return 'Vorschlag liegt dem Nutzer als Karte vor.';
}

/** Proposes an often used fact of the long-term memory for a memory file. Returns whether a card was posted. */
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

/** Proposes a fact that the reception learned about the person. */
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

/** Asks the person whether the agent may learn a lesson. Needed for the first lesson on a topic. */
export function proposeLesson(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  text: string,
  rationale: string,
  lesson: NonNullable<SettingCard['lesson']>,
): Message {
  const title = `${agent.name} merkt sich: ${text}`;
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
