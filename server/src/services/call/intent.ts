/**
 * Decides what a person's words mean for the agent's current work: they call it off, are mere politeness, or ask for
 * something new. Words that fit no list or pattern count as a request, which costs an extra answer at most.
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
    'tschüss,tschüs,tschüssi,tschüssle,tschö,tschau,ciao,ciao ciao,bye,bye bye,servus,ade,adieu,auf wiederhören,' +
    'auf wiedersehen,wiederhören,wiedersehen,bis dann,bis denn,bis bald,bis gleich,bis später,bis nachher,bis morgen,' +
    'bis übermorgen,bis heute abend,bis nächste woche,bis montag,bis dienstag,bis mittwoch,bis donnerstag,bis freitag,' +
    'bis samstag,bis sonntag,bis dahin,bis demnächst,bis die tage,bis zum nächsten mal,mach s gut,machs gut,hau rein,' +
    'wir hören uns,wir sprechen uns,schönen tag,schönen tag noch,schönen tag dir,einen schönen tag,' +
    'einen schönen tag noch,schönen abend,schönen abend noch,einen schönen abend,einen schönen abend noch,' +
    'schönen feierabend,schönes wochenende,ein schönes wochenende,gute nacht,dir auch,ich muss los,ich muss jetzt los,' +
    'ich muss dann los,muss los,ich muss weg,ich muss weiter,ich muss jetzt weiter,ich muss auflegen,' +
    'ich muss jetzt auflegen,ich leg auf,ich lege auf,ich leg jetzt auf,ich muss schluss machen',
  thanks:
    'danke,danke dir,danke ihnen,danke euch,danke schön,dankeschön,danke sehr,danke vielmals,vielen dank,' +
    'vielen lieben dank,lieben dank,herzlichen dank,besten dank,tausend dank,ich danke dir,ich danke ihnen,' +
    'danke für deine hilfe,danke für die hilfe,thanks,merci',
  enough:
    'das war s,das wars,das war alles,das war s schon,das wars schon,das war s für heute,das wars für heute,das ist alles,' +
    'sonst nichts,nichts weiter,mehr nicht,alles gut,schon gut,passt schon,passt so,passt,kein problem,mach weiter,' +
    'mach nur weiter,mach ruhig weiter,weiter so,mehr brauche ich nicht,mehr brauch ich nicht,sonst brauche ich nichts,' +
    'das reicht,keine eile,kein stress,keine sorge,kein thema,kein ding,nicht schlimm,nicht so schlimm,nicht so wild,' +
    'warte nicht,nichts,nichts mehr,nix,vergiss es nicht,vergiss das nicht,vergiss es bitte nicht,' +
    'vergiss das bitte nicht,super,cool,krass,perfekt,prima,toll,klasse,wunderbar,spitze,grossartig,hervorragend,' +
    'bestens,top,schön,nicht aufhören,nicht stoppen,nicht abbrechen,hör nicht auf,' +
    'lass das so,lass es so,' +
    'sehr gut,sehr schön,gut gemacht,lieb von dir,nett von dir,das ist lieb,das ist nett,das ist super,das ist gut,' +
    'das ist perfekt,das ist toll',
  polite: 'bitte,also,also dann,na dann,dann,dann halt,na,so,ach,aber,äh,ähm,du,mal,jetzt,sofort',
  wait:
    'warte,warte mal,warte kurz,warte mal kurz,wart,wart mal,moment,moment mal,einen moment,sekunde,oh gott,' +
    'um gottes willen,um himmels willen,ups,scheisse,mist,oh mist,oje,hey,sorry,entschuldigung,entschuldige,' +
    'verzeihung,quatsch',
  yes: 'ja,ja ja,jaja,jap,jo,okay,ok,o k,klar,alles klar,genau,gut,gern,gerne,ja gern,ja gerne,ja bitte,einverstanden',
  no: 'nein,nee,ne,nö',
  leave:
    'lass,lass das,lass es,lass mal,lass lieber,lass das lieber,lass es lieber,lass sein,lass das sein,lass es sein,' +
    'lass gut sein,lass es gut sein,lass das bleiben,lass es bleiben,nicht,doch nicht,lieber nicht,lieber doch nicht,' +
    'auf keinen fall,bloss nicht,mach das nicht,mach es nicht,mach s nicht,mach das doch nicht,mach das lieber nicht,' +
    'tu das nicht,nicht nötig,nicht mehr nötig,das ist nicht mehr nötig,das brauche ich nicht mehr,' +
    'das brauch ich nicht mehr,brauche ich nicht mehr,brauch ich nicht mehr,lass stecken,lass mal stecken,' +
    'brauchst du nicht mehr,brauchst du nicht mehr machen,das brauchst du nicht mehr,musst du nicht mehr,' +
    'musst du nicht mehr machen,das musst du nicht mehr',
  stop:
    'halt,stopp,stop,halt an,anhalten,abbruch,abbrechen,brich ab,brich das ab,brich es ab,aufhören,hör auf,hör auf damit,' +
    'hör damit auf,vergiss es,vergiss das,hat sich erledigt,das hat sich erledigt,stoppen,alles stopp,alles stoppen,' +
    'kommando zurück,zurück,halt mal kurz,stoppt das,stornieren,storniere das,storniere es,blas das ab,blas es ab',
};

const KINDS = new Map<string, Kind>([
  ...[...BACKCHANNELS].map((phrase) => [phrase, 'polite'] as const),
  ...Object.entries(PHRASES).flatMap(([kind, phrases]) =>
    phrases.split(',').map((phrase) => [phrase, kind as Kind] as const),
  ),
]);
/** A sentence with more phrases than this tells something, and calls nothing off. */
const STOP_PHRASES_MAX = 30;
const PHRASE_WORDS_MAX = Math.max(...Array.from(KINDS.keys(), (phrase) => phrase.split(' ').length));

/** Sentences that take back an order by its name: "Bestell die Stühle doch nicht." */
const TAKES_BACK = new RegExp(
  `^(?:${[
    '(?:stopp?|abbrechen) (?!.*\\b(?:auch|danach|dann)\\b).*',
    'brich .* ab',
    'hör .* auf',
    'vergiss (?!.*\\bnicht\\b).*',
    'lass .* (?:sein|bleiben)',
    'lass (?:mal |lieber )?(?:das|den|die) \\S+',
    '(?!.*\\b(?:dich|gibt|kann|weiss|glaube?)\\b).* (?:doch|lieber) nicht(?: mehr)?',
    '(?!.*\\b(?:mehr brauche?|heute) )(?:.* )?(?:brauche? ich|ich brauche?) .*nicht(?: mehr)?',
    '(?:.* )?hat sich (?:schon |inzwischen )?erledigt',
    '(?:ach )?ich mache? (?:das|es|s) (?:.* )?selb(?:st|er)',
    '(?:.* )?(?:ich|wir) hab(?:en?|s)? .*anders überlegt',
    '(?:kannst|könntest) du (?:(?:das|es|bitte|mal) )*(?:abbrechen|anhalten|aufhören|stoppen)',
  ].join('|')})$`,
);
/** The reason that people give before a stop: "Das ist der falsche Müller, stopp!" An order begins with its verb. */
const GIVES_REASON = /^(?:(?:ach|aber|du|oh|moment|warte) )*(?:das|der|die|er|es|ich|sie|wir)\b/;
/** Verbs for what can't be undone: "Schick sie noch nicht ab!" or "Nicht abschicken!" */
const DOING =
  '(?:ab|an|aus|be|ein|los|raus|ver|über|weg)?(?:schick|send|leg|stell|buch|weis|zahl|kauf|lösch|mach|schreib|trag|druck)';
const FORBIDS = new RegExp(
  '^(?!.*\\b(?:ich|wir|dass|geht)\\b)(?:(?:und|aber|bitte|noch|doch|lieber) )*' +
    `(?:${DOING}e? (?:.* )?nichts?(?: (?:ab|an|aus|ein|los|raus|weg|mehr))?|` +
    `nichts? (?:.* )?${DOING}en|nicht an .*)$`,
);
/** An offer to which "Nein" may be the reply. */
const OFFERS =
  /\b(?:(?:wenn|falls) du|soll ich|kann ich|könnte ich|möchtest|magst|willst|sag (?:ja|einfach|bescheid))\b/i;
/** Words that only get the agent's attention for more: "Halt, noch was: mit Skonto." */
const ADDS = /^\W*(?:halt|stopp?)\W+(?:noch (?:et)?was|noch eins|eins noch|eine sache noch)\b/i;
/** The words after a "nein" that objects to the work: "Nein, nicht an Müller." */
const OBJECTS =
  /^(?:nicht\b|keine?[nmrs]?|doch|lieber|sondern|falsch|anders|(?:et)?was anderes|das (?:ist falsch|stimmt nicht)|ich mein)/;

/**
 * Returns what the words mean for the work that the agent is doing. `answer` is what the agent has said so far: after a
 * question, "Nein" and "Perfekt, danke" are replies.
 */
export function intentOf(text: string, agentName: string, answer: string): Intent {
  if (ADDS.test(text)) return 'other';
  const isReply = answer.trimEnd().endsWith('?');
  const mayDecline = isReply || OFFERS.test(answer);
  const clauses = text.split(/[.,!?…;:–—]+/).map((clause) => phrasesOf(clause, agentName));
  const kinds = new Set(clauses.flat().map(({ kind }) => kind));
  const has = (...some: Kind[]) => some.some((kind) => kinds.has(kind));

  // The first words that are more than politeness decide: "Bestell zehn, nein, stopp, zwölf" is an order.
  const decisive = clauses.filter((clause) =>
    clause.some(({ kind }) => kind === 'unknown' || kind === 'leave' || kind === 'stop'),
  );
  const [first] = decisive;
  if (first?.some(({ kind }) => kind === 'unknown')) {
    if (first.length > STOP_PHRASES_MAX) return 'other';
    const said = first.map((phrase) => phrase.text).join(' ');
    // "Das schaffst du heute, nicht?" only asks.
    const isReason = GIVES_REASON.test(said) && !text.trimEnd().endsWith('?');
    if (isReason && callsOff(decisive.at(-1), mayDecline)) return 'stop';
    const objection = said.replace(/^(?:(?:nein|nee|ne|nö|ach|oh) )+/, '');
    const isNo = clauses.slice(0, clauses.indexOf(first) + 1).some(([start]) => start?.kind === 'no');
    return TAKES_BACK.test(said) ||
      FORBIDS.test(objection) ||
      (isNo && !mayDecline && OBJECTS.test(objection))
      ? 'stop'
      : 'other';
  }
  if (first) return callsOff(first, mayDecline) ? 'stop' : 'other';
  if (has('no')) {
    if (mayDecline) return 'other';
    // "Nein danke, tschüss!" and "Nein, alles klar, tschüss!" decline further help.
    const isPolite = (has('bye') && has('thanks')) || (has('yes') && has('bye', 'thanks'));
    return isPolite || has('enough') ? 'farewell' : 'stop';
  }
  const isOffer = LEAVES_OPEN.test(answer);
  if (has('bye', 'thanks') && !has('wait')) {
    const accepts = (isReply && has('yes', 'polite', 'enough')) || (isOffer && has('yes'));
    return accepts ? 'other' : 'farewell';
  }
  return kinds.size === 0 || has('wait') || isReply || isOffer ? 'other' : 'polite';
}

/** Whether a part of a sentence is a plain "Stopp", or a "Lass mal" that can't be the reply to an offer. */
function callsOff(clause: readonly Phrase[] = [], mayDecline: boolean): boolean {
  const has = (wanted: Kind) => clause.some(({ kind }) => kind === wanted);
  return !has('unknown') && (has('stop') || (has('leave') && !mayDecline));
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
