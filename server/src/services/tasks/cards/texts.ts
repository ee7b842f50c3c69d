/** The texts that an agent receives when its wait for a card ends. */

import { containsMask } from '@norv/shared/mask';
import type { InsteadCard } from '@norv/shared/messages/replaceable-cards';
import type { CardOf } from '@norv/shared/records/cards';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { berlinDay, shortTimeText } from '#base/time/berlin-time.ts';
import { hasRedactedSignature } from '#db/store/core.ts';
import { inertLine } from '#prompts/result-block.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import type { InsteadVerdict, Verdict } from '../types.ts';

/** The length to which a person's message is cut on the card that it replaced, and in a step. */
export const INSTEAD_MAX = 200;

export const PAUSE =
  'PAUSE: Der Nutzer hat noch nicht entschieden. Beende deinen Lauf jetzt mit einem kurzen Satz — du wirst automatisch fortgesetzt, sobald er entschieden hat.';
/** Follows `PAUSE` for further calls. No decision on the open card would make the agent repeat them. */
export const NO_CARD_YET =
  'Für diesen Aufruf sieht der Nutzer noch keine Karte. Ruf ihn nach der Entscheidung von selbst noch einmal auf, wenn er dann noch passt.';
export const STOPPED = 'Lauf wurde gestoppt.';
export const CANCELLED = 'Auftrag wurde abgebrochen. Beende den Lauf.';
export const GONE = 'Diesen Agenten gibt es nicht mehr.';

/** Ends the prompt of a run that continues a task after an app was granted. */
export const GO_ON = ' Mach mit dem Auftrag weiter.';

const PERSON_HAS = 'Der Nutzer hat';
const CEO_HAS = 'Der CEO hat im Namen des Nutzers';

/**
 * Ends the refusal of an approval whose card a message has closed. Often the message only orders something else as well,
 * and then nobody but the agent remembers the first order.
 */
const IF_STILL_WANTED =
  'Spricht die neue Nachricht nicht gegen sie, ruf sie danach noch einmal auf: Der Nutzer bekommt dann eine neue Karte.';

/** Tells an agent to ask for a takeover or an app again. Otherwise it would leave a half-finished order as it is. */
export const ASK_AGAIN =
  'Spricht die neue Nachricht nicht gegen das, wofür du sie brauchst, bitte danach noch einmal darum: Der Nutzer bekommt dann eine neue Karte.';

/** The result of a waiting call if the person wrote a message instead of deciding. */
export function insteadResult({ text, elsewhere }: InsteadVerdict): string {
  if (elsewhere === 'other') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben; die Anweisung steht im Ergebnis eines anderen Werkzeugaufrufs.';
  }
  if (elsewhere === 'next') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben, du bekommst es mit der Fortsetzung. Beende deinen Lauf jetzt mit einem kurzen Satz.';
  }
  return `Der Nutzer hat stattdessen geschrieben: „${text}“ — folge dieser Anweisung; die Bitte ist hinfällig.`;
}

/** Whether the person has decided against the call. The CEO's decision and new words of the person are no rejection. */
export function isRejectedByPerson(verdict: Verdict): boolean {
  return verdict.kind === 'answer' || (verdict.kind === 'rejected' && !verdict.byCeo);
}

/** The result of a call whose approval card was closed without an approval. */
export function notApprovedResult(verdict: Exclude<Verdict, { kind: 'approved' }>): string {
  switch (verdict.kind) {
    case 'instead':
      return `${insteadResult(verdict)} Die Aktion ist nicht freigegeben und lief nicht. ${IF_STILL_WANTED}`;
    case 'rejected': {
      const reason = verdict.rationale ? `: ${verdict.rationale}` : '.';
      return `${verdict.byCeo ? CEO_HAS : PERSON_HAS} abgelehnt${reason} Führe diese Aktion nicht aus.`;
    }
    case 'answer':
      return `${PERSON_HAS} abgelehnt. Führe diese Aktion nicht aus.`;
  }
}

/** Tells a working run that an app was granted. `text` names the app and its tools. */
export function appGranted(text: string, name: string): string {
  return `${text} Neue Werkzeuge bekommst du erst im nächsten Lauf: Beende diesen Lauf JETZT mit einem kurzen Satz (kein \`report_result\`) — Norvd setzt dich sofort mit ${name} fort.`;
}

/** Tells the agent that a person does not want it to have the app. */
export function appRejected({ service, hint }: Pick<CardOf<'app-request'>, 'service' | 'hint'>): string {
  return `Der Nutzer möchte ${service} nicht freischalten${hint ? `: ${hint}` : '.'} Mach ohne ${service} weiter oder schließ den Auftrag ehrlich ab.`;
}

/** The longest approved input that a prompt repeats. */
const APPROVED_INPUT_MAX = 8000;

/**
 * Repeats the approved input for an agent whose session may not know it any more. Empty if the input is long, or if the
 * store has removed a secret or a signature from it, because the agent would copy the rest.
 */
export function approvedInput(tool: string, stored: unknown): string {
  const json = JSON.stringify(stored) ?? '{}';
  if (json === '{}' || json.length > APPROVED_INPUT_MAX) return '';
  if (containsMask(json) || hasRedactedSignature(json)) return '';
  // Escaped, the input stays on one line and forms no tag, and is still the same JSON.
  const inert = json.replace(
    /[<>\u0085\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return `\n\nFreigegebene Eingabe für ${inertLine(tool)}: ${inert}`;
}

/**
 * Warns the agent if its card has waited overnight: "morgen um zehn" may be wrong by now, and a colleague may have sent
 * the recipient a corrected invoice from the same account.
 */
export function overnightNote(asked: Timestamp, now: Date): string {
  const day = new Date(asked);
  if (berlinDay(day) === berlinDay(now)) return '';
  return `\n\nGefragt hast du am ${shortTimeText(day)}. Stimmt ein „heute“ oder „morgen“ darin nicht mehr, frag nach, statt es auszuführen. Sieh erst in der App nach, wenn du kannst: Hat jemand anderes das inzwischen erledigt oder korrigiert, frag ebenso nach.`;
}

/** The prompt of the run that continues a task after its approval card was decided. */
export function decisionPrompt(card: CardOf<'approval'>): string {
  const who = card.decidedBy?.kind === 'ceo' ? CEO_HAS : PERSON_HAS;
  const title = inertLine(titleForAgent(card));
  if (card.status === 'approved') {
    const changes = card.changed ? ' (mit Änderungen)' : '';
    return `${who} freigegeben: ${title}${changes}. Führe die Aktion jetzt mit demselben Werkzeug (${inertLine(card.tool)}) aus — Norvd setzt dabei genau die freigegebene Fassung ein. Danach mach mit dem Auftrag weiter.`;
  }
  const reason = card.rationale ? ` Begründung: ${card.rationale}` : '';
  return `${who} abgelehnt: ${title}.${reason} Führe diese Aktion nicht aus; mach ohne sie weiter oder schließ den Auftrag ehrlich ab.`;
}

/** Tells whoever goes on with the work later of an approved action, so that nobody does it twice. */
export function approvedText(card: CardOf<'approval'>): string {
  const title = inertLine(titleForAgent(card));
  if (card.outcome === 'done') return `Freigegeben und ausgeführt: ${title}. Wiederhole es nicht.`;
  return `Freigegeben: ${title}. Sieh nach, ob das schon erledigt ist, bevor du es noch einmal tust.`;
}

/** Introduces a person's answer in a prompt. */
export function answerHeading({ question }: CardOf<'question'>): string {
  return `Antwort auf deine Rückfrage „${inertLine(question)}“:`;
}

/**
 * The prompt of the run that gets the person's message. `cards` are the cards that the message replaced, newest first.
 */
export function insteadPrompt(cards: readonly InsteadCard[], text: string): string {
  const [newest] = cards;
  if (cards.length === 1 && newest?.type === 'question') return `${answerHeading(newest)}\n\n${text}`;
  const lines = cards.map(replacedLine).reverse();
  const isAnswer = cards.every(({ type }) => type === 'question');
  const heading = isAnswer ? 'Der Nutzer antwortet' : 'Der Nutzer hat stattdessen geschrieben';
  return `${lines.join('\n')}\n\n${heading}:\n\n${text}`;
}

/** Returns what a card is about, in the words that the agent used. */
export function cardSubject(card: InsteadCard): string {
  switch (card.type) {
    case 'approval':
      return titleForAgent(card);
    case 'question':
      return card.question;
    case 'takeover':
      return card.reason;
    case 'app-request':
      return card.service;
  }
}

function replacedLine(card: InsteadCard): string {
  const subject = `„${inertLine(cardSubject(card))}“`;
  switch (card.type) {
    case 'approval':
      return `Deine Bitte um Freigabe (${subject}) ist hinfällig — sie ist nicht erteilt, und die Aktion lief nicht. ${IF_STILL_WANTED}`;
    case 'question':
      return `Deine Rückfrage ${subject} beantwortet der Nutzer mit dieser Nachricht.`;
    case 'takeover':
      return `Deine Bitte um Übernahme (${subject}) ist hinfällig. ${ASK_AGAIN}`;
    case 'app-request':
      return `Deine App-Anfrage (${subject}) ist hinfällig. ${ASK_AGAIN}`;
  }
}
