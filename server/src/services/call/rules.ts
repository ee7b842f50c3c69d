/**
 * How a listener would take a short German utterance: as an acknowledgement, a hesitation, a decision or half a
 * sentence.
 */

import type { Effect } from '@norv/shared/records/approval';

/** Acknowledgements, which do not interrupt the agent. */
const BACKCHANNELS: ReadonlySet<string> = new Set(
  (
    'mhm,mhmm,hm,hmm,mm,aha,ah,ach so,achso,ja,jaja,ja ja,jap,jo,okay,ok,o k,genau,stimmt,richtig,klar,alles klar,' +
    'gut,super,verstehe,ich verstehe,cool,krass,echt,oh'
  ).split(','),
);

const THINKING_SOUNDS = new Set(['hm', 'hmm', 'mm', 'äh', 'ähm']);

/** Words that cannot end a sentence, so more will follow. */
const UNFINISHED_ENDINGS = new Set(
  (
    'und oder aber weil dass also dann wenn sondern denn bzw ähm äh ehm hm mit für von zu zum zur der die das den dem ' +
    'ein eine einen mein meine wie ob noch sowie beziehungsweise'
  ).split(' '),
);

const LEAVE_IT = ['lass', 'lass das', 'lass es', 'lass lieber', 'lass das lieber', 'lass es lieber'];
const YES = withPlease(
  (
    'ja,jap,jo,okay,ok,klar,mach,mach das,mach ruhig,mach das ruhig,passt,einverstanden,freigeben,ja mach,ja mach das,' +
    'ja bitte,go,los'
  ).split(','),
);
const NO = withPlease([
  ...['nein', 'nee', 'ne', 'nö'].flatMap((no) => [
    no,
    ...['danke', 'lieber nicht', 'stopp', ...LEAVE_IT].map((more) => `${no} ${more}`),
  ]),
  ...LEAVE_IT,
  ...['stopp', 'stop', 'nicht', 'ablehnen', 'auf keinen fall'],
]);

const THANKS =
  'danke(?:schön| dir| ihnen| euch| schön| sehr| vielmals)?|(?:vielen|besten|herzlichen)(?: lieben)? dank';
/** Phrases that end a conversation, also after an order. */
const GOODBYES =
  'tschü(?:ss?|ß)i?|tschau|ciao|bye|servus|ade|(?:auf )?wieder(?:hören|sehen)|mach ?s gut|gute nacht|ich muss los';
/** Phrases that may also be the end of an order, such as "Leg sie an bis später". */
const WISHES =
  'bis (?:dann|bald|gleich|später)|(?:einen )?schönen (?:tag|abend|feierabend)(?: noch)?|(?:ein )?schönes wochenende';
/**
 * Bare thanks and goodbyes. The agent reads all other words, so a missing phrase costs an answer, and no order. Leave
 * out what may be the reply to a question, such as "Super" and "Bis Freitag".
 */
const FAREWELL = new RegExp(`(?<!\\S)(?:${THANKS}|${GOODBYES}|${WISHES})(?!\\S)`, 'g');
const ENDS_IN_GOODBYE = new RegExp(`(?<!\\S)(?:${GOODBYES})(?: (?:${THANKS}|${WISHES}))*$`);
const WISH = new RegExp(`(?<!\\S)(?:${WISHES})(?!\\S)`);
/** Replies to the agent's own goodbye. */
const SAME_TO_YOU = /(?<!\S)(?:(?:dir|ihnen|euch) auch|gleichfalls|ebenso)(?!\S)/;

/** The words of a plain "Halt!" or "Nein, stopp!". At least one of `STOPS` is needed. */
const STOPS = ['halt', 'stopp', 'stop'];
const STOP_WORDS = new Set([...STOPS, 'nein', 'nee', 'ne', 'nö', 'bitte']);

const INTERJECTIONS = [
  'Ich schau kurz nach.',
  'Moment, ich prüf das.',
  'Einen Augenblick.',
  'Ich seh mal nach.',
] as const;

/** Whether the person only shows that they are listening. True for an empty text. */
export function isBackchannel(text: string): boolean {
  const said = normalForm(text);
  if (said === '' || BACKCHANNELS.has(said)) return true;
  const words = said.split(' ');
  return words.length <= 3 && words.every((word) => BACKCHANNELS.has(word));
}

/** Whether the person is still thinking. False for an empty text. */
export function isThinkingSound(text: string): boolean {
  const words = normalForm(text).split(' ');
  return words.length <= 3 && words.every((word) => THINKING_SOUNDS.has(word));
}

/** Whether the person will probably go on after a pause. */
export function soundsUnfinished(text: string): boolean {
  // The last word and the mark behind it are enough.
  const end = text.trim().slice(-40);
  if (/[.!?…]$/.test(end)) return false;
  if (/[,;:–-]$/.test(end)) return true;
  const lastWord = /[\p{L}\p{N}_]{1,40}$/u.exec(end)?.[0];
  return lastWord !== undefined && UNFINISHED_ENDINGS.has(lastWord.toLowerCase());
}

/** True for a plain yes, false for a plain no, null for all other words. */
export function yesNo(text: string): boolean | null {
  const said = normalForm(text);
  if (YES.has(said)) return true;
  return NO.has(said) ? false : null;
}

/** The text without thanks, goodbyes and the agent's name, in its normal form. */
export function withoutFarewell(text: string, agentName: string): string {
  return normalForm(withoutName(text, agentName).replace(FAREWELL, ''));
}

/** Whether the person only thanks the agent or says goodbye. */
export function isFarewell(text: string, agentName: string): boolean {
  return withoutName(text, agentName) !== '' && withoutFarewell(text, agentName) === '';
}

/**
 * Whether the conversation is over after these words, as after "Schick sie raus, danke, tschüss!". With `wasOver`, a
 * mere "Danke, dir auch" changes nothing.
 */
export function endsConversation(text: string, agentName: string, wasOver: boolean): boolean {
  const words = withoutName(text, agentName);
  if (ENDS_IN_GOODBYE.test(words)) return true;
  const rest = withoutFarewell(words.replace(SAME_TO_YOU, ''), agentName);
  return (wasOver || WISH.test(words)) && isBackchannel(rest);
}

/**
 * Whether the agent has to drop its work at once, as after "Halt!" and "Stopp, tschüss!". Longer words may call it off
 * as well: the agent reads them before it gives work to anybody (`approval/unread-words.ts`).
 */
export function isStop(text: string, agentName: string): boolean {
  const words = withoutFarewell(text, agentName).split(' ');
  return words.some((word) => STOPS.includes(word)) && words.every((word) => STOP_WORDS.has(word));
}

/**
 * Whether a spoken yes may approve this effect. Speech recognition makes mistakes, so all other effects need a click.
 */
export function approvalByVoice(effect: Effect): boolean {
  return effect === 'read' || effect === 'internal';
}

/** A sentence that fills the silence while a slow tool runs. It differs from turn to turn. */
export function interjection(turn: number): string {
  return INTERJECTIONS[turn % INTERJECTIONS.length] ?? INTERJECTIONS[0];
}

function withoutName(text: string, agentName: string): string {
  return ` ${normalForm(text)} `.replaceAll(` ${normalForm(agentName)} `, ' ').trim();
}

function normalForm(text: string): string {
  return text
    .toLowerCase()
    .replace(/[.,!?…„“"'’]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

function withPlease(phrases: readonly string[]): ReadonlySet<string> {
  return new Set(phrases.flatMap((phrase) => [phrase, `${phrase} bitte`]));
}
