/*
 * Provides the SQL condition for messages that count as conversation, and turns a stored card into
 * a short line of text for lists. `cardLabel` parses the raw JSON, picks the function for the
 * card's type from a table and calls it. Whatever fails on the way gives an empty text, so one bad
 * row can't break a list.
 */
import type { Card, CardOf, CardType } from '@norv/shared/records/cards';
import { cardField } from './card-sql.ts';

/**
 * The messages that can be a chat's last one. Only conversation, results and notices move a chat up in the lists; cards
 * that need a decision are shown elsewhere.
 */
export const CONVERSATION = `(notice > 0
  OR (author <> 'system' AND (card IS NULL OR ${cardField('type')} IN ('artifact', 'result'))))`;

/**
 * For card types without a label. The type of `LABELS` demands an entry for each card type, so a
 * new type has to choose between a text and this function.
 */
const unnamed = (): string => '';

/** The short names of cards in lists, by card type. */
const LABELS: { [Type in CardType]: (card: CardOf<Type>) => string } = {
  task: () => 'Auftrag gestartet',
  approval: (card) => `${card.status === 'open' ? 'Freigabe nötig' : 'Freigabe'}: ${card.title}`,
  question: (card) => `Rückfrage: ${card.question}`,
  result: (card) => `Ergebnis: ${card.title}`,
  setting: (card) => (card.status === 'open' ? `Vorschlag: ${card.title}` : card.title),
  artifact: (card) =>
    `${card.kind === 'html' ? 'Seite' : 'Dokument'}: ${card.title}${card.version > 1 ? ` (v${card.version})` : ''}`,
  commitment: (card) => (card.status === 'open' ? `Zusage: ${card.text}` : card.text),
  routine: (card) => `${card.status === 'open' ? 'Routine vorgeschlagen' : 'Routine'}: ${card.title}`,
  takeover: (card) =>
    card.status === 'open' ? `Braucht dich am Bildschirm: ${card.reason}` : 'Bildschirm zurückgegeben',
  'agent-proposal': (card) => `Vorschlag: ${card.proposal.name}`,
  'team-proposal': (card) => {
    // Without proposals the joined names are an empty text, which is falsy, so the label counts
    // the departments: two of them give "Vorschlag: 2 Abteilungen".
    const names = card.proposals.map((proposal) => proposal.name).join(', ');
    return `Vorschlag: ${names || `${card.departments.length} Abteilungen`}`;
  },
  'app-request': (card) =>
    card.status === 'open' ? `Möchte ${card.service} benutzen` : card.hint || `App-Anfrage: ${card.service}`,
  'sign-in': (card) => `${card.name}: ${card.status === 'open' ? 'bitte neu anmelden' : 'Anmeldung'}`,
  'skill-proposal': skillLabel,
  'project-proposal': (card) => `Projekt${DECIDED[card.status] ?? ''}: ${card.name}`,
  'round-proposal': (card) => `Runde${DECIDED[card.status] ?? ''}: ${card.title}`,
  lesson: (card) => (card.status === 'active' ? `Gelernt: ${card.text}` : ''),
  'trust-suggestion': (card) => {
    if (card.status === 'open') return `Vorschlag: ${card.text}`;
    return card.status === 'accepted' ? 'Der CEO entscheidet das jetzt für dich' : 'Vorschlag abgelehnt';
  },
  'task-news': (card) =>
    card.event === 'question' ? 'Rückfrage in einem Auftrag' : 'Freigabe wartet in einem Auftrag',
  mission: (card) => `${card.status === 'open' ? 'Plan' : 'Vorhaben'}: ${card.mission.goal}`,
  'mission-check': (card) =>
    card.status === 'open' ? `${card.title} — ${card.goal}` : `Vorhaben: ${card.goal}`,
  'agent-created': unnamed,
  handoff: unnamed,
  'voices-proposal': unnamed,
  call: unnamed,
  'group-paused': unnamed,
  'group-note': unnamed,
  'group-summary': unnamed,
  'round-result': unnamed,
};

/**
 * The words start with a space because they directly follow "Projekt" or "Runde". Another status,
 * such as `rejected`, adds nothing: "Runde: Umzug". The labels read this constant only when
 * called, so it may stand below them.
 */
const DECIDED: Partial<Record<string, string>> = { open: ' vorgeschlagen', created: ' angelegt' };

function skillLabel(card: CardOf<'skill-proposal'>): string {
  const names = (items: typeof card.items): string => items.map((item) => item.name).join(', ');
  switch (card.status) {
    case 'open':
      return `${card.change ? 'Skills ändern' : 'Skills vorgeschlagen'}: ${names(card.items)}`;
    case 'applied': {
      // Items can be decided one by one, so a partly accepted proposal names only those that were
      // applied.
      const applied = card.items.filter((item) => item.status === 'applied');
      return `${card.change ? 'Skills geändert' : 'Skills eingerichtet'}: ${names(applied)}`;
    }
    case 'outdated':
      return 'Skills: veraltet';
    default:
      return 'Skills: abgelehnt';
  }
}

/** Returns a short German line for a stored card. Empty for an unreadable card, which old releases may have stored. */
export function cardLabel(raw: string | null): string {
  if (!raw) return '';
  try {
    const card = JSON.parse(raw) as Card;
    // A plain lookup would also find inherited names: the type "constructor" would return a
    // function of `Object.prototype`.
    if (!Object.hasOwn(LABELS, card.type)) return '';
    // The cast is needed because TypeScript can't connect the type of the card with the entry it
    // selects. The fields are unchecked, so a mission without its `mission` object throws here and
    // ends in the `catch`.
    return (LABELS[card.type] as (card: Card) => string)(card);
  } catch {
    return '';
  }
}
