/**
 * Decides what a person's words mean for the agent's current work: they call it off, are mere politeness, or ask for
 * something new.
 *
 * The lists need to know only the plain cases. All other words count as a request, even if they call something off: the
 * agent reads them before it gives work to anybody (`new-words.ts`), so they cost it a tool call or an answer, and no
 * money. A wrong "stop" would lose an order, so in doubt nothing is one.
 */

import { BACKCHANNELS, LEAVES_OPEN } from './rules.ts';

export type Intent =
  /** "Stopp, tschüss!" or "Halt, nicht an Müller": the agent drops what it was doing. */
  | 'stop'
  /** Only thanks and goodbyes, as in "Perfekt, danke, tschüss!". */
  | 'farewell'
  /** Only acknowledgements, as in "Super, passt so." */
  | 'polite'
  | 'other';

type Kind =
  | 'bye'
  | 'thanks'
  /** "That was all", "go on" or praise. After a "nein", it shows that nothing is called off. */
  | 'enough'
  /** A yes may accept an offer. */
  | 'yes'
  | 'polite'
  /** "Warte" and "Moment" say nothing yet: the next words do. */
  | 'wait'
  | 'no'
  /** "Lass das" may also be the reply to a question. */
  | 'leave'
  | 'stop'
  | 'unknown';

interface Phrase {
  kind: Kind;
  text: string;
}

const PHRASES: Record<Exclude<Kind, 'unknown'>, string> = {
  bye:
    'tschüss,tschüs,tschüssi,tschüssle,tschö,tschau,ciao,bye,servus,ade,adieu,auf wiederhören,auf wiedersehen,' +
    'wiederhören,wiedersehen,bis dann,bis denn,bis bald,bis gleich,bis später,bis nachher,bis morgen,bis übermorgen,' +
    'bis heute abend,bis nächste woche,bis montag,bis dienstag,bis mittwoch,bis donnerstag,bis freitag,bis samstag,' +
    'bis sonntag,bis dahin,bis demnächst,bis die tage,bis zum nächsten mal,mach s gut,machs gut,hau rein,wir hören uns,' +
    'wir sprechen uns,schönen tag,einen schönen tag,schönen abend,einen schönen abend,schönen feierabend,' +
    'schönes wochenende,ein schönes wochenende,gute nacht,dir auch,ich muss los,ich muss jetzt los,ich muss dann los,' +
    'muss los,ich muss weg,ich muss weiter,ich muss jetzt weiter,ich muss auflegen,ich muss jetzt auflegen,ich leg auf,' +
    'ich lege auf,ich leg jetzt auf,ich muss schluss machen',
  thanks:
    'danke,danke dir,danke ihnen,danke euch,danke schön,dankeschön,danke sehr,danke vielmals,vielen dank,' +
    'vielen lieben dank,lieben dank,herzlichen dank,besten dank,tausend dank,ich danke dir,ich danke ihnen,' +
    'danke für deine hilfe,danke für die hilfe,thanks,merci',
  enough:
    'das war s,das wars,das war alles,das war s schon,das wars schon,das war s für heute,das wars für heute,das ist alles,' +
    'sonst nichts,nichts weiter,mehr nicht,passt so,passt,kein problem,mach weiter,mach nur weiter,mach ruhig weiter,' +
    'weiter so,mehr brauche ich nicht,mehr brauch ich nicht,sonst brauche ich nichts,keine eile,kein stress,keine sorge,' +
    'super,cool,krass,perfekt,prima,toll,klasse,wunderbar,spitze,grossartig,hervorragend,bestens,top,schön,lass das so,' +
    'lass es so,sehr gut,sehr schön,gut gemacht,lieb von dir,nett von dir,das ist lieb,das ist nett,das ist super,' +
    'das ist gut,das ist perfekt,das ist toll',
  polite: 'bitte,also,dann,dann halt,na,so,ach,aber,äh,ähm,du,mal,jetzt,sofort,noch',
  wait:
    'warte,wart,kurz,moment,einen moment,sekunde,oh gott,um gottes willen,um himmels willen,ups,scheisse,mist,oje,hey,' +
    'sorry,entschuldigung,entschuldige,verzeihung,quatsch',
  yes: 'ja,jaja,jap,jo,okay,ok,o k,klar,alles klar,alles gut,genau,gut,gern,gerne,einverstanden',
  no: 'nein,nee,ne,nö',
  leave:
    'lass,lass das,lass es,lass lieber,lass das lieber,lass es lieber,lass sein,lass das sein,lass es sein,lass gut sein,' +
    'doch nicht,lieber nicht,lieber doch nicht,auf keinen fall,bloss nicht,mach das nicht,mach es nicht',
  stop:
    'halt,stopp,stop,halt an,anhalten,abbruch,abbrechen,brich ab,brich das ab,aufhören,hör auf,hör auf damit,' +
    'hör damit auf,vergiss es,vergiss das,hat sich erledigt,das hat sich erledigt,kommando zurück',
};

const KINDS = new Map<string, Kind>([
  ...[...BACKCHANNELS].map((phrase) => [phrase, 'polite'] as const),
  ...Object.entries(PHRASES).flatMap(([kind, phrases]) =>
    phrases.split(',').map((phrase) => [phrase, kind as Kind] as const),
  ),
]);
const PHRASE_WORDS_MAX = Math.max(...Array.from(KINDS.keys(), (phrase) => phrase.split(' ').length));

/** An offer, to which "Nein" or "Super, danke" may be the reply: "Wenn es so passt, schicke ich es ab." */
const OFFERS = new RegExp(
  String.raw`\b(?:(?:wenn|falls|sobald)\b[^.!?]{0,80}\b(?:du|dir|dich|passt|stimmt|recht|okay|ordnung)|` +
    '(?:kann|könnte|würde) ich|ich (?:kann|könnte|würde|schlage)|wären?|möchtest|magst|willst|einverstanden|vorschlag|' +
    String.raw`dein (?:okay|ja|go)|gib|sag (?:ja|einfach|bescheid))\b`,
  'i',
);
/** Words that only get the agent's attention for more: "Halt, noch was: mit Skonto." */
const ADDS = /^\W*(?:halt|stopp?)\W+(?:noch (?:et)?was|noch eins|eins noch|eine sache noch)\b/i;

/**
 * Returns what the words mean for the work that the agent is doing. `answer` is what the agent has said so far: after a
 * question, "Nein" and "Perfekt, danke" are replies.
 */
export function intentOf(text: string, agentName: string, answer: string): Intent {
  const mayReply = answer.includes('?') || OFFERS.test(answer);
  const clauses = text
    .split(/[.,!?…;:–—]+/)
    .map((clause) => new Set(phrasesOf(clause, agentName).map(({ kind }) => kind)));

  // The first words that are more than politeness decide: "Bestell zehn, nein, stopp, zwölf" is an order.
  const first = clauses.find((kinds) => kinds.has('unknown') || kinds.has('leave') || kinds.has('stop'));
  if (first) {
    const callsOff = !first.has('unknown') && (first.has('stop') || !mayReply);
    return callsOff && !ADDS.test(text) ? 'stop' : 'other';
  }
  const kinds = new Set(clauses.flatMap((clause) => [...clause]));
  const has = (...some: Kind[]) => some.some((kind) => kinds.has(kind));
  if (has('no')) {
    // "Nein danke, tschüss!" and "Nein, alles klar, tschüss!" decline further help. "Nein danke" may mean the work.
    const signs = (['bye', 'thanks', 'yes'] as const).filter((kind) => has(kind)).length;
    if (mayReply) return 'other';
    if (has('enough') || signs > 1) return 'farewell';
    return signs > 0 ? 'other' : 'stop';
  }
  const isOffer = LEAVES_OPEN.test(answer);
  if (has('bye', 'thanks') && !has('wait')) {
    const accepts = (mayReply && has('yes', 'polite', 'enough')) || (isOffer && has('yes'));
    // "Bis Freitag, danke!" is the reply to "Bis wann brauchst du sie?".
    const namesDay = /\bwann\b/i.test(answer) && /\bbis\b/i.test(text);
    return accepts || namesDay ? 'other' : 'farewell';
  }
  return kinds.size === 0 || has('wait') || mayReply || isOffer ? 'other' : 'polite';
}

/** The text without thanks, goodbyes and the agent's name, in lower case and without punctuation. */
export function withoutFarewell(text: string, agentName: string): string {
  const kept = phrasesOf(text, agentName).filter(({ kind }) => kind !== 'bye' && kind !== 'thanks');
  return kept.map((phrase) => phrase.text).join(' ');
}

/** Divides a text into known phrases, the longest first, and single unknown words. Leaves out the agent's name. */
function phrasesOf(text: string, agentName: string): Phrase[] {
  const words = ` ${wordsOf(text)} `
    .replaceAll(` ${wordsOf(agentName)} `, ' ')
    .split(' ')
    .filter(Boolean);
  const phrases: Phrase[] = [];
  for (let at = 0; at < words.length; ) {
    let length = Math.min(PHRASE_WORDS_MAX, words.length - at);
    while (length > 1 && !KINDS.has(words.slice(at, at + length).join(' '))) length--;
    const phrase = words.slice(at, at + length).join(' ');
    phrases.push({ kind: KINDS.get(phrase) ?? 'unknown', text: phrase });
    at += length;
  }
  return phrases;
}

function wordsOf(text: string): string {
  return text
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}
