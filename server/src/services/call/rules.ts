/** How a listener would take a short German utterance: as an acknowledgement, a hesitation, a decision or half a sentence. */

import type { Effect } from '@norv/shared/records/approval';

/** Acknowledgements, which do not interrupt the agent. */
export const BACKCHANNELS: ReadonlySet<string> = new Set(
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

/** Beginnings of words with which the agent leaves something to the person: "Sag Ja, dann schicke ich sie ab." */
export const LEAVES_OPEN = new RegExp(
  String.raw`\b(?:wenn|falls|sobald|sonst|dann|gleich|werd|würd|soll|kann|könn|möcht|magst|willst|sag|gib|bescheid|` +
    'schlag|vorschlag|brauch|wart|okay|einverstanden)',
  'i',
);

/** The end of an answer that reports finished work. */
const IS_DONE = new RegExp(
  '\\b(?:erledigt|angelegt|eingetragen|notiert|gemerkt|gespeichert|geändert|gelöscht|verschoben|abgesagt|gebucht|' +
    'bestellt|bezahlt|verschickt|abgeschickt|geschickt|gesendet)[.!]*$',
  'i',
);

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

/**
 * Whether "Okay" may be the reply to this answer. False only if the answer reports finished work, and asks and offers
 * nothing: "Dienstag um zehn wäre frei." may wait for an "Okay", too.
 */
export function leavesOpen(answer: string): boolean {
  return answer.includes('?') || LEAVES_OPEN.test(answer) || !IS_DONE.test(answer.trimEnd());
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
