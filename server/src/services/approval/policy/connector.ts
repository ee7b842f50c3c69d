import type { Fields } from '@norv/shared/json';
import type { Effect, MailPreview } from '@norv/shared/records/approval';
import { callTitle } from './call-title.ts';
import { readMail } from './mail-fields.ts';
import { inputRecipients } from './mail-recipients.ts';
import type { Classification } from './record.ts';
import { fieldsOf, fieldsPreview, firstText } from './text.ts';

/** The prefixes that the tools of these account connectors have. */
export function connectorPrefixes(connectors: readonly string[]): string[] {
  return connectors.flatMap((connector) => {
    const name = connector.trim().replace(/\s+/g, '_');
    return name === '' ? [] : [`mcp__claude_ai_${name}__`, `mcp__${name}__`];
  });
}

/** Classifies a call of an app's tool by its name, and by its input if that looks like a mail. */
export function classifyConnector(server: string, name: string, input: unknown): Classification {
  const fields = fieldsOf(input);
  const call: Call = {
    name: name.toLowerCase(),
    words: wordsOf(name),
    app: server.replaceAll('_', ' '),
    mail: isMailServer(server, fields),
    input: fields,
  };
  const mail = MAIL_RULES.find((rule) => rule.holds(call));
  if (mail) return { effect: mail.effect, title: mail.title(call), preview: mail.preview(call) };
  const rule = NAME_RULES.find((entry) => entry.holds(call.name, call.words)) ?? ANY_CHANGE;
  return {
    effect: rule.effect,
    title: callTitle(fields, `${call.app}: ${name}`),
    preview: fieldsPreview(input),
    ...(rule.sure && !rule.sure(call.name) ? { uncertain: true } : {}),
    ...(rule === ANY_CHANGE && !hasKnownVerb(call.words) ? { unknownTool: true } : {}),
  };
}

/** The effect of a tool, judging by its name alone. */
export function connectorEffect(server: string, name: string): Effect {
  return classifyConnector(server, name, {}).effect;
}

/**
 * Whether a verb in a tool's name says that it changes something. "order_history" and "bestellhistorie" only sound like
 * money.
 */
export function namesChange(name: string): boolean {
  const words = wordsOf(name);
  const verbs = [...READING_VERBS, ...WRITING_VERBS, ...WEIGHTY_VERBS];
  const first = words.find((word) => verbs.includes(word));
  return changesInGerman(words) || (first !== undefined && !READING_VERBS.includes(first));
}

/** Whether the effect that is stored for an app's tool is unreliable, and whether no rule knows its name. */
export function connectorDoubt(
  server: string,
  name: string,
  stored: Effect,
): Pick<Classification, 'uncertain' | 'unknownTool'> {
  const { effect, uncertain, unknownTool } = classifyConnector(server, name, {});
  return {
    ...((uncertain || effect !== stored) && { uncertain: true }),
    ...(unknownTool && stored === 'modify-external' && { unknownTool }),
  };
}

/** The classification of a call that sends a mail, with the whole text. Null for all other calls. */
export function mailPreview(server: string, name: string, input: unknown): Classification | null {
  const classification = classifyConnector(server, name, input);
  return classification.effect === 'communicate' && classification.preview.kind === 'mail'
    ? classification
    : null;
}

interface Call {
  /** The tool's name in lower case. */
  name: string;
  /** The words of the name, in lower case. */
  words: string[];
  /** The server's name in a readable form. */
  app: string;
  mail: boolean;
  input: Fields;
}

interface MailRule {
  holds: (call: Call) => boolean;
  effect: Effect;
  title: (call: Call) => string;
  preview: (call: Call) => MailPreview;
}

interface NameRule {
  holds: (name: string, words: readonly string[]) => boolean;
  effect: Effect;
  /** Whether such a name leaves no doubt about the effect. Always true if missing. */
  sure?: (name: string) => boolean;
}

// The first matching rule applies, so the order of both lists matters.

const MAIL_RULES: readonly MailRule[] = [
  {
    holds: ({ mail, name }) => mail && /send|reply|forward/.test(name) && !name.includes('draft'),
    effect: 'communicate',
    title: sendTitle,
    preview: wholeMail,
  },
  {
    holds: ({ mail, name }) => mail && name.includes('draft') && name.includes('send'),
    effect: 'communicate',
    title: ({ input }) => mailTitle('Entwurf senden', input),
    preview: (call) => {
      const mail = wholeMail(call);
      return { ...mail, text: mail.text || firstText(call.input, 'draft_id', 'draftId') };
    },
  },
  {
    holds: ({ name, words }) =>
      name.includes('draft') &&
      !name.includes('send') &&
      !WEIGHTY_RULES.some((rule) => rule.holds(name, words)),
    effect: 'internal',
    title: ({ app }) => `Entwurf in ${app} anlegen`,
    preview: wholeMail,
  },
];

const REMOVE_BACKGROUND = /remove_?(?:bg|background)/;
const SURELY_PUBLISHES = /^(?:publish|post|tweet|create_post)(?:_|$)/;

/** Tools that generate or convert images, sound, video or text. They may cost money but change nothing outside. */
const GENERATIVE =
  /generat|imagine|txt2img|img2img|image_edit|image_upscale|image_variation|upscale|remove_?bg|remove_?background|text_?to_?(?:speech|image|video)|speech|transcri|voice|music|video_(?:generate|status|quote|complete)|embedding|completion|responses|translat|summari|render|caption|parser|styles/;
/**
 * Abbreviations for generative tools. They count only as whole words, because "schnittstelle" and "gasrechnung" contain
 * them by chance.
 */
const GENERATIVE_WORDS = ['tts', 'asr', 'ocr'];
const CHAT = /(?:^|_)chat(?:_|$)/;
const TO_PEOPLE = /message|reply|comment|notify|respond/;
const NOT_GENERATIVE =
  /upload|save|store|share|post|send|invoice|order|pay|booking|contract|create_(?:issue|page|task|file|repo|user|event)/;

const READING_VERBS = [
  'get',
  'list',
  'search',
  'read',
  'fetch',
  'find',
  'query',
  'lookup',
  'describe',
  'download',
  'show',
  'view',
];
/** German reading verbs, with which a name begins or ends, as in "zeige_kunden" and "kunden_anzeigen". */
const GERMAN_READING_VERBS =
  /^(?:(?:zeig|such|find|hol|pruef|zaehl|list)en?|lies|lesen|ansehen|anschauen|(?:abfrag|abruf|anzeig|auflist|durchsuch|nachschlag|herunterlad)en)$/;
/**
 * German verbs that change something, in the forms with which a name begins or ends. Beside them "liste", "suche" and
 * "anzeigen" are nouns, as in "loesche_liste" and "anzeigen_buchen". "Zahlen" alone are numbers.
 */
const GERMAN_CHANGING_VERBS = new RegExp(
  `^(?:${[
    'loesch|leer|entfern|verwerf|kuendig|stornier|veroeffentlich|schalt|aufgeb|(?:ver)?(?:send|schick)',
    '(?:be|aus|ein|zurueck)zahl|ueberweis|begleich|erstatt|(?:ab|nach)?bestell|(?:ab|um|ver)?buch|(?:ein|ver)?kauf',
    'erstell|anleg|aender|aktualisier|bearbeit|eintrag|hinzufueg|speicher|schreib|setz|verschieb|umbenenn|markier|zuweis',
  ].join('|')})(?:e|e?n)$`,
);
/** Matches a name without separators that begins with a reading verb, such as "getweather". */
const READS = new RegExp(`^(?:${READING_VERBS.join('|')})`);
/** Words that also mean reading if they come after other words, as in "crm_search". */
const READS_INSIDE = /^(?:get|lists?|search|read|scrape|balances?)$/;
/** Words that mean reading only at the end of a name, as in "contact_info". */
const READS_AT_END = ['info', 'transactions'];

/** Words that imply a change, unless a reading verb comes first, as in "get_reset_date". */
const CHANGING_WORDS = [
  'approve',
  'settle',
  'submit',
  'topup',
  'void',
  'cancel',
  'close',
  'disable',
  'revoke',
  'reset',
  'wipe',
  'clear',
  'empty',
  'overwrite',
  'replace',
  'upload',
  'save',
];

/** Verbs after which a reading word is only the object, as in "create_list". */
const WRITING_VERBS = [
  'create',
  'update',
  'add',
  'set',
  'edit',
  'move',
  'assign',
  'transition',
  'upsert',
  'patch',
  'rename',
  'append',
  'insert',
];
/** Verbs for actions that always need a person's approval. */
const WEIGHTY_VERBS = [
  'pay',
  'charge',
  'refund',
  'transfer',
  'buy',
  'delete',
  'remove',
  'share',
  'invite',
  'deploy',
];
const MODIFY_KNOWN = new RegExp(`^(?:${[...WRITING_VERBS, 'label', 'tag', 'mark'].join('|')})(?:_|$)`);
/** A tool with one of these words in its name might also delete something, move money or change permissions. */
const MODIFY_RISKY =
  /void|cancel|close|disable|revoke|reset|wipe|clear|overwrite|replace|bulk|batch|(?:^|_)all(?:_|$)|status|owner|price|amount|balance|account|user|member|key|secret|token|webhook|setting|config/;

/**
 * Words that mean deleting or money, in German and in English. They are compared with the start of a word, because
 * "anzahl", "entfernung" (distance) and "buchstaben" mean something else. German verbs can have a prefix, as in
 * "bezahlen", and German nouns anything before them, as in "hotelbuchung".
 */
const DELETING_WORD =
  /^(?:(?:ge)?loesch|papierkorb|entfern(?!ung)|kuendig|stornier|storno|(?:erase|destroy|wipe|truncate)s?$)|(?:loesch|kuendig)ung(?:en)?$/;
const MONEY_WORD = new RegExp(
  [
    '^(?:be|aus|ein|rueck|zurueck|voraus)?zahl|anzahlung|ueberweis|^dauerauftrag|lastschrift|^sepa(?!r)|^begleich',
    '^(?:nach|vor|ab)?bestell|^(?:ab|um)?buch(?:en?$|t$|ung)|^(?:ein|ver)?kauf|^(?:rueck)?erstatt|^geld|^gutschrift|^spende',
    '^(?:buy|sell|checkout|money|donat|withdraw|deposit|funds|booking)|^(?:debit|wire)s?$|(?:zahl|bestell|buch)ung(?:en)?$',
  ].join('|'),
);

/**
 * Effects that also apply to drafts, as in "publish_draft". Some German words contain an English one by chance, such as
 * "Forderungen", "Chargen" and "Eigentümergemeinschaft".
 */
const WEIGHTY_RULES: readonly NameRule[] = [
  {
    holds: (name, words) =>
      /delete|trash|purge|archive/.test(name) ||
      (name.includes('remove') && !REMOVE_BACKGROUND.test(name)) ||
      acts(words, (word) => DELETING_WORD.test(word)),
    effect: 'delete',
  },
  {
    holds: (name, words) =>
      /pay|charge(?!n)|invoice_send|purchase|(?<![fv])order|refund|transfer/.test(name) ||
      acts(words, (word) => MONEY_WORD.test(word)) ||
      books(words),
    effect: 'money',
  },
  { holds: (name) => /share|permission|invite|grant|role|access/.test(name), effect: 'permissions' },
  { holds: (name) => /deploy|(?<!m|ue|ü)merge|release|push/.test(name), effect: 'production' },
  // Names such as "post_status" also match, although such tools may publish nothing. "Postfach" and "postgres" don't,
  // and neither does "zeige_offene_posten", which reads unpaid items.
  {
    holds: (name, words) =>
      /publish|tweet/.test(name) ||
      words.some((word) => word !== 'posten' && /post(?:s|e|en|ings?)?$/.test(word)) ||
      acts(words, (word) => word === 'posten'),
    effect: 'publish',
    sure: (name) => SURELY_PUBLISHES.test(name),
  },
];

const NAME_RULES: readonly NameRule[] = [
  ...WEIGHTY_RULES,
  { holds: (name, words) => isGenerator(name, words) && !NOT_GENERATIVE.test(name), effect: 'internal' },
  { holds: (name) => /send|message|notify|comment|respond/.test(name), effect: 'communicate' },
  { holds: (_, words) => reads(words), effect: 'read' },
];

const HARMLESS_VERBS = [...READING_VERBS, ...WRITING_VERBS, 'label', 'tag', 'mark', 'upload', 'save'];
const GERMAN_WRITING_VERB =
  /^(?:erstell|anleg|leg|aender|aktualisier|bearbeit|eintrag|hinzufueg|speicher|schreib|setz|verschieb|umbenenn|markier|zuweis)/;

/** Whether a name such as "gcal_create_event" says what its tool does, and not with a verb like "cancel" or "reset". */
function hasKnownVerb(words: readonly string[]): boolean {
  const isHarmless = (word: string) => HARMLESS_VERBS.includes(word) || GERMAN_WRITING_VERB.test(word);
  const first = words.find((word) => isHarmless(word) || CHANGING_WORDS.includes(word));
  return first !== undefined && isHarmless(first);
}

const ANY_CHANGE = {
  holds: () => true,
  effect: 'modify-external',
  sure: (name) => MODIFY_KNOWN.test(name) && !MODIFY_RISKY.test(name),
} satisfies NameRule;

function isGenerator(name: string, words: readonly string[]): boolean {
  if (GENERATIVE.test(name) || words.some((word) => GENERATIVE_WORDS.includes(word))) return true;
  // A chat tool may talk to a model or to people.
  return CHAT.test(name) && !TO_PEOPLE.test(name);
}

/** Splits a name into its words, with umlauts as "ae", "oe" and "ue". */
function wordsOf(name: string): string[] {
  return name
    .normalize('NFC')
    .replace(/([\p{Ll}\d])(\p{Lu})/gu, '$1_$2')
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => UMLAUTS[letter] ?? letter)
    .split(/[^\p{L}]+/u)
    .filter((word) => word !== '');
}

const UMLAUTS: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };

/**
 * Whether a word of the name means an action, and is not just what a reading verb reads: "list_bestellungen" and
 * "bestellstatus_abfragen" change nothing, but "buche_show" and "suchen_und_loeschen" do.
 */
function acts(words: readonly string[], means: (word: string) => boolean): boolean {
  const at = words.findIndex(means);
  if (at < 0) return false;
  if (isJoined(words) || changesInGerman(words)) return true;
  return !words.slice(0, at).some((word) => READING_VERBS.includes(word)) && !readsInGerman(words);
}

/** Whether a name can have two verbs, as in "find_and_book_flight" and "get_or_create_contact". */
function isJoined(words: readonly string[]): boolean {
  return words.some((word) => ['and', 'or', 'then', 'und', 'oder', 'dann'].includes(word));
}

/** Whether "book" in a name means a booking. After another verb it is a book to read, as in "get_book". */
function books(words: readonly string[]): boolean {
  const at = words.indexOf('book');
  if (at < 0) return false;
  const before = words.slice(0, at);
  return isJoined(before) || !before.some((word) => [...WRITING_VERBS, ...READING_VERBS].includes(word));
}

function changesInGerman(words: readonly string[]): boolean {
  return [words[0], words.at(-1)].some((word) => word !== undefined && GERMAN_CHANGING_VERBS.test(word));
}

function readsInGerman(words: readonly string[]): boolean {
  return [words[0], words.at(-1)].some((word) => word !== undefined && GERMAN_READING_VERBS.test(word));
}

/**
 * Whether a name means that its tool only reads. Compares whole words, because "getraenke_liefern" and "end_listing"
 * contain a reading verb by chance.
 */
function reads(words: readonly string[]): boolean {
  if (changesInGerman(words)) return false;
  // "find_and_replace" only begins with reading.
  if (isJoined(words) && words.some((word) => [...CHANGING_WORDS, ...WRITING_VERBS].includes(word)))
    return false;
  const firstVerb = words.find((word) => READING_VERBS.includes(word) || CHANGING_WORDS.includes(word));
  if (firstVerb !== undefined && CHANGING_WORDS.includes(firstVerb)) return false;
  const [first = ''] = words;
  if (words.length === 1 ? READS.test(first) : READING_VERBS.includes(first)) return true;
  if (readsInGerman(words)) return true;
  const inside = words.findIndex(
    (word, at) =>
      at > 0 && (READS_INSIDE.test(word) || (at === words.length - 1 && READS_AT_END.includes(word))),
  );
  return inside > 0 && !words.slice(0, inside).some((word) => WRITING_VERBS.includes(word));
}

function isMailServer(server: string, input: Fields): boolean {
  return (
    /mail|outlook/i.test(server) ||
    (input.to !== undefined && (input.subject !== undefined || input.body !== undefined))
  );
}

function sendTitle({ name, input }: Call): string {
  const what = name.includes('reply') ? 'Antwort' : name.includes('forward') ? 'Weiterleitung' : 'Mail';
  return mailTitle(what, input);
}

/** The longest text of a mail's recipients behind which lists still show the subject. */
const PEOPLE_FIRST_MAX = 30;

/**
 * The title of a mail's card, such as "Mail an ada@example.com: Angebot". Lists cut the end of a title, and people must
 * see both recipient and subject. So of more than two recipients only the first is named, and a subject that is shorter
 * than a long text of recipients comes first. The card itself names all of them.
 */
function mailTitle(what: string, input: Fields): string {
  const { to, subject } = readMail(input);
  const people = to.length > 2 ? `${to[0]} und ${to.length - 1} weitere` : to.join(', ');
  const mail = people ? `${what} an ${people}` : what;
  if (!subject) return mail;
  const isSubjectFirst = people.length > PEOPLE_FIRST_MAX && subject.length < people.length;
  return isSubjectFirst ? `${subject} · ${mail}` : `${mail}: ${subject}`;
}

function wholeMail({ app, input }: Call): MailPreview {
  const mail = readMail(input);
  const others = (mail.otherFields ?? []).map(({ name }) => [name, input[name]]);
  const otherAddresses = inputRecipients(Object.fromEntries(others));
  return { kind: 'mail', account: app, ...mail, ...(otherAddresses.length > 0 && { otherAddresses }) };
}
