import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import { mailRole } from '@norv/shared/approvals/mail-arguments';
import { type Fields, isRecord } from '@norv/shared/json';
import type { Effect, MailPreview } from '@norv/shared/records/approval';
import { amountUnit } from '#services/apps/gateway/schema.ts';
import { callTitle } from './call-title.ts';
import { effectOfInput } from './input-effect.ts';
import { readMail } from './mail-fields.ts';
import { inputRecipients, writesToPeople } from './mail-recipients.ts';
import type { Classification } from './record.ts';
import { fieldsOf, fieldsPreview, firstText, previewField, recordsIn } from './text.ts';

/** The prefixes that the tools of these account connectors have. */
export function connectorPrefixes(connectors: readonly string[]): string[] {
  return connectors.flatMap((connector) => {
    const name = connector.trim().replace(/\s+/g, '_');
    return name === '' ? [] : [`mcp__claude_ai_${name}__`, `mcp__${name}__`];
  });
}

/** Classifies a call of an account connector's tool by its name, and by its input if that looks like a mail. */
export function classifyConnector(server: string, name: string, input: unknown): Classification {
  const fields = fieldsOf(input);
  const words = wordsOf(name);
  const call: Call = {
    name: name.toLowerCase(),
    words,
    app: server.replaceAll('_', ' '),
    mail: isMailServer(server) || (isMail(name, fields) && !weightyEffect(name, words)),
    input: fields,
  };
  const mail = MAIL_RULES.find((rule) => rule.holds(call));
  if (mail) return { effect: mail.effect, title: mail.title(call), preview: mail.preview(call) };
  const named = nameEffect(name);
  const records = HARD_EFFECTS.includes(named) ? [] : recordsIn(input);
  const effect = effectOfInput(records, named === 'read') ?? named;
  const reachesPeople = effect === 'modify-external' && writesToPeople(name, records);
  // Account connectors give no schema, so only the argument's name can say that an amount is in cents.
  const unitOf = (argument: string) => amountUnit({}, argument);
  return {
    ...(reachesPeople ? { effect: 'communicate', isAlsoChange: true } : { effect }),
    title: callTitle(fields, `${call.app}: ${name}`, { unitOf }),
    preview: fieldsPreview(input, unitOf),
    ...(effect === named && doubtOfName(name, effect, true)),
  };
}

/** The classification of a call that sends a mail, with the whole text. Null for all other calls. */
export function mailPreview(server: string, name: string, input: unknown): Classification | null {
  const classification = classifyConnector(server, name, input);
  return classification.effect === 'communicate' && classification.preview.kind === 'mail'
    ? classification
    : null;
}

/** The effect of a tool, judging by its name alone. A name with a reading verb reads, whatever its other words say. */
export function nameEffect(name: string): Effect {
  const words = wordsOf(name);
  if (reads(words)) return 'read';
  const weighty = weightyEffect(name, words);
  if (weighty) return weighty;
  return /send|message|notify|comment|respond|invitation|envelope/i.test(name)
    ? 'communicate'
    : 'modify-external';
}

type Doubt = Pick<Classification, 'uncertain' | 'unknownTool'>;

/**
 * The doubt about a tool's effect if only its name suggests it. Only reading is certain, and the weighty effects ask in
 * any case. Apps of the catalogue and account connectors have ordinary names, so a known verb says enough there.
 */
export function doubtOfName(name: string, effect: Effect, isWellKnownApp = false): Doubt {
  const isChange = effect === 'modify-external';
  const isSure = isWellKnownApp && isOrdinaryChange(name);
  const isUnknown = isWellKnownApp
    ? isChange && !hasKnownVerb(name)
    : effect !== 'read' && !HARD_EFFECTS.includes(effect);
  return {
    ...(((isChange && !isSure) || effect !== nameEffect(name)) && { uncertain: true }),
    ...(isUnknown && { unknownTool: true }),
  };
}

/**
 * Whether a verb in a tool's name says that it changes something. "order_history" and "bestellhistorie" only sound like
 * money, and "generate_image" changes nothing that exists.
 */
export function namesChange(name: string): boolean {
  const words = wordsOf(name);
  const others = words.join('_').replace(READS_NOUN, '').split('_');
  return changesInGerman(words) || others.some((word) => word !== 'generate' && isChangingVerb(word));
}

/** The end of a name in which "label", "run" or "tag" is no verb, as in "crm_tag_list" and "find_label". */
const READS_NOUN =
  /(?:^|_)(?:(?:get|list|search|read|find|show|view)_(?:label|run|tag)|(?:label|run|tag)_(?:get|list|search|read|find|info))$/;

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

/** How calls that write or send a mail are classified. The first matching rule applies. */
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
    // "submit_draft" does more than write a draft.
    holds: ({ name, words }) =>
      name.includes('draft') &&
      !name.includes('send') &&
      (words[0] === 'draft' || words.some((word) => WRITING_VERBS.includes(word))) &&
      !weightyEffect(name, words),
    effect: 'internal',
    title: ({ app }) => `Entwurf in ${app} anlegen`,
    preview: wholeMail,
  },
];

// Weighty effects

/**
 * Words that mean deleting or money, in German and in English. They are compared with the start of a word, because
 * "anzahl", "entfernung" (distance) and "buchstaben" mean something else. German verbs can have a prefix, as in
 * "bezahlen", and German nouns anything before them, as in "hotelbuchung".
 */
const DELETING_WORD =
  /^(?:(?:ge)?loesch|papierkorb|entfern(?!ung)|kuendig|stornier|storno|(?:erase|destroy|wipe|truncate)s?$)|(?:loesch|kuendig)ung(?:en)?$/;
const MONEY_WORD = new RegExp(
  [
    '^(?:be|aus|ein|rueck|zurueck|voraus)?zahl|anzahlung|^auskehr|ueberweis|^dauerauftrag|lastschrift|^sepa(?!r)|^begleich',
    '^(?:nach|vor|ab)?bestell|^(?:ab|um)?buch(?:en?$|t$|ung)|^(?:ein|ver)?kauf|^(?:rueck)?erstatt|^geld|^gutschrift|^spende',
    '^(?:reimburse|disburse)',
    '^(?:buy|sell|checkout|money|donat|withdraw|deposit|funds|booking)|^(?:debit|wire)s?$|(?:zahl|bestell|buch)ung(?:en)?$',
  ].join('|'),
);

/**
 * The words of names that delete, pay, change rights, reach a live system, sign or publish. Some German words contain
 * an English one by chance, such as "Forderungen", "Chargen" and "Eigentümergemeinschaft".
 */
const WEIGHTY_RULES: readonly [Effect, (name: string, words: readonly string[]) => boolean][] = [
  [
    'delete',
    (name, words) =>
      /delete|trash|purge|archive|remove(?!_?(?:bg|background))/.test(name) ||
      words.some((word) => DELETING_WORD.test(word)),
  ],
  [
    'money',
    (name, words) =>
      /pay|charge(?!n)|invoice_send|purchase|(?<![fv])order|refund|transfer/.test(name) ||
      words.some((word) => MONEY_WORD.test(word)) ||
      books(words),
  ],
  ['permissions', (name) => /share|permission|invite|grant|role|access/.test(name)],
  ['production', (name) => /deploy|(?<!m|ue|ü)merge|release|push/.test(name)],
  [
    'legal',
    (name, words) =>
      /envelope|(?:for|request)_?signature|signature_?request|unterschreib|unterzeichn/.test(name) ||
      words.some((word, at) => word === 'sign' && !/^(?:in|up|out|off|url)$/.test(words[at + 1] ?? '')),
  ],
  // "Postfach" and "postgres" publish nothing.
  [
    'publish',
    (name, words) => /publish|tweet/.test(name) || words.some((word) => /post(?:s|e|en|ings?)?$/.test(word)),
  ],
];

/** The effect that a name certainly has if its verb does not only read; undefined for most names. */
function weightyEffect(name: string, words: readonly string[]): Effect | undefined {
  return WEIGHTY_RULES.find(([, holds]) => holds(name.toLowerCase(), words))?.[0];
}

/** Whether "book" in a name means a booking. After a writing verb it is a book to read, as in "add_book". */
function books(words: readonly string[]): boolean {
  const at = words.indexOf('book');
  return at >= 0 && !words.slice(0, at).some((word) => WRITING_VERBS.includes(word));
}

// Verbs

const READING_VERBS = wordList(
  'get list search read fetch find query lookup describe download show view retrieve scrape count',
);
/** The reading verbs that are never nouns. */
const ONLY_VERBS = wordList('get fetch retrieve describe lookup');
/** The reading verbs that are nouns after another word, as in "write_query" and "refresh_view". */
const VERBS_IN_FRONT = wordList('query view show download count');
/** Verbs that change a list at the end of a name, as in "task_list_archive". Elsewhere, some of them can be nouns. */
const CHANGES_LIST = wordList('archive unarchive merge resend');
/** German imperatives, with which a name begins, and infinitives, with which it ends. */
const READS_FIRST = /^(?:(?:zeig|hol|pruef|zaehl)e?|finde|such|lies)$/;
const READS_LAST =
  /^(?:(?:zeig|such|find|hol|pruef|zaehl|(?:ab|aus)?les|anseh|einseh|anschau|abfrag|abruf|anzeig|auflist|durchsuch|nachschlag|herunterlad)en)$/;

/** Nouns that look like infinitives. With any other infinitive, "liste" and "suche" are nouns, as in "liste_teilen". */
const PLURAL_NOUN =
  /(?:ung|ion|schaft|kund|dat|datei|adress|person|firm|aufgab|notiz|nachricht|lieferant|kategori|seit|post|kont|anfrag)en$/;

/** Verbs for ordinary changes, such as creating or renaming something. */
const WRITING_VERBS = wordList(
  'create update add set edit move assign transition upsert patch rename append insert label tag mark upload save generate',
);
/** Verbs for changes that can be more serious, such as deleting, paying or starting something. */
const OTHER_VERBS = wordList(
  `approve settle submit topup void cancel close disable revoke reset wipe clear empty overwrite replace pay charge refund
   transfer buy delete remove trash purge drop truncate share invite deploy send publish start stop run execute flush sync import
   write modify increase decrease reduce adjust copy notify subscribe unsubscribe`,
);
/**
 * German verbs that change something, in the forms with which a name begins or ends. Beside them a reading verb is a
 * noun, as in "anzeigen_buchen" and "download_loeschen". "Zahlen" alone are numbers.
 */
const GERMAN_CHANGING_VERBS = new RegExp(
  `^(?:${[
    'loesch|leer|entfern|verwerf|kuendig|stornier|veroeffentlich|(?:ver)?(?:send|schick)',
    '(?:ab|ein|frei)?schalt|(?:auf|frei)geb|start|ausfuehr|reservier|liefer',
    '(?:be|aus|ein|zurueck)zahl|ueberweis|begleich|erstatt|(?:ab|nach)?bestell|(?:ab|um|ver)?buch|(?:ein|ver)?kauf',
    'erstell|anleg|aender|aktualisier|bearbeit|eintrag|hinzufueg|speicher|schreib|setz|verschieb|umbenenn|markier|zuweis',
  ].join('|')})(?:e|e?n)$`,
);

function isChangingVerb(word: string): boolean {
  return WRITING_VERBS.includes(word) || OTHER_VERBS.includes(word);
}

function changesInGerman(words: readonly string[]): boolean {
  return [words[0], words.at(-1)].some((word) => word !== undefined && GERMAN_CHANGING_VERBS.test(word));
}

function readsInGerman(words: readonly string[]): boolean {
  const [first = '', last = ''] = [words[0], words.at(-1)];
  if (READS_FIRST.test(first) || READS_LAST.test(last)) return true;
  if (/^(?:liste|suche)$/.test(last) && areObjects(words.slice(0, -1))) return true;
  return /^(?:liste|suche)$/.test(first) && (!/(?:en|ern|eln)$/.test(last) || PLURAL_NOUN.test(last));
}

/** Whether no word before "liste" or "suche" can be a verb, as in "kunden_liste". "teile" and "loesch" can be one. */
function areObjects(words: readonly string[]): boolean {
  const others = words.filter((word) => !/ung(?:en)?$/.test(word));
  return (
    !others.some((word) => word.endsWith('e') || isChangingVerb(word)) &&
    !weightyEffect(others.join('_'), others)
  );
}

/**
 * Whether the verb of a name certainly reads. Compares whole words, because "getraenke_liefern" and "end_listing"
 * contain a reading verb by chance.
 */
function reads(words: readonly string[]): boolean {
  // "find_and_replace" and "get_or_create_contact" only begin with reading.
  if (words.some((word) => ['and', 'or', 'then', 'und', 'oder', 'dann'].includes(word))) return false;
  if (changesInGerman(words)) return false;
  if (readsInGerman(words)) return true;
  // Many names begin with the app, as in "crm_search".
  const at = words.findIndex((word, index) => {
    if (word === 'info') return index === words.length - 1;
    return READING_VERBS.includes(word) && (index === 0 || !VERBS_IN_FRONT.includes(word));
  });
  const before = words.slice(0, Math.max(at, 0));
  if (at < 0 || before.some(isChangingVerb)) return false;
  if (words[at] === 'list' && CHANGES_LIST.includes(words.at(-1) ?? '')) return false;
  // Verbs such as "list" can be nouns, as in "archive_list" and "list_delete", but not after a plural: "orders_list".
  // "envelope_list" and "zoho_sign_list" sign nothing.
  const singulars = before.filter((word) => !word.endsWith('s') && !/^(?:envelope|sign)$/.test(word));
  return (
    ONLY_VERBS.includes(words[at] ?? '') ||
    (!words.slice(at).some(isChangingVerb) && !weightyEffect(singulars.join('_'), singulars))
  );
}

const SPECIAL_CHANGE =
  /void|cancel|close|disable|revoke|reset|wipe|clear|overwrite|replace|bulk|batch|(?:^|_)all(?:_|$)|status|owner|price|amount|balance|account|user|member|key|secret|token|webhook|setting|config/i;

/** Whether a name of a well-known app's tool begins with a writing verb and has no word that might mean more. */
function isOrdinaryChange(name: string): boolean {
  return WRITING_VERBS.includes(name.toLowerCase().split('_')[0] ?? '') && !SPECIAL_CHANGE.test(name);
}

/** Whether the first verb of a name is known and harmless, as in "gcal_create_event". */
function hasKnownVerb(name: string): boolean {
  const first = wordsOf(name).find((word) => READING_VERBS.includes(word) || isChangingVerb(word));
  return first !== undefined && !OTHER_VERBS.includes(first);
}

function wordList(text: string): string[] {
  return text.split(/\s+/);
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

// Mails

function isMailServer(server: string): boolean {
  return /mail|outlook/i.test(server);
}

/** Whether a call is about a mail. People also connect mail servers under names such as "Microsoft 365" or "IONOS". */
function isMail(name: string, input: Fields): boolean {
  if (input.to !== undefined && (input.subject !== undefined || input.body !== undefined)) return true;
  if (!/mail/i.test(name)) return false;
  const { to, subject } = readMail(unwrapped(input).message);
  return subject !== '' && to.some((recipient) => recipient.includes('@'));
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
  // Some apps take the mail within other arguments, or several mails in a list.
  const mails = (hasRecipients(input) ? [input] : recordsIn(input).filter(hasRecipients)).map(readMail);
  const { subject, text } = mails[0] ?? readMail(input);
  const to = mails.flatMap((mail) => mail.to);
  const people = to.length > 2 ? `${to[0]} und ${to.length - 1} weitere` : to.join(', ');
  const mail = people ? `${what} an ${people}` : what;
  const about = subject || (people ? '' : greetingIn(text));
  if (!about) return mail;
  const isSubjectFirst = people.length > PEOPLE_FIRST_MAX && about.length < people.length;
  return isSubjectFirst ? `${about} · ${mail}` : `${mail}: ${about}`;
}

function hasRecipients(record: Fields): boolean {
  return !Array.isArray(record) && Object.keys(record).some((name) => mailRole(name) === 'to');
}

const GREETING = /^(?:sehr geehrte|liebe|hallo|hi|moin|guten (?:tag|morgen|abend)|dear|hello)\w* \S.{0,80}$/i;

/** The first line of a mail, if it greets somebody by name. An answer may have only the id of the earlier mail. */
function greetingIn(text: string): string {
  const [line = ''] = text.trimStart().split('\n', 1);
  return GREETING.test(line.trimEnd()) ? line.trimEnd().replace(/[,!]$/, '') : '';
}

/** The most objects around a mail's recipients, as in `{ body: { message: { toRecipients } } }`. */
const WRAPPERS_MAX = 4;

/**
 * The mail in a call with the arguments around it, because the wording of a reply can stand beside the object with its
 * recipients. `repeated` are those whose names the mail has already. Several mails, or one in a list, stay as they are.
 */
function unwrapped(input: Fields): { message: Fields; repeated: [string, unknown][] } {
  const whole = { message: input, repeated: [] };
  const [found, ...more] = recordsIn(input).filter(hasRecipients);
  if (!found || more.length > 0) return whole;
  const around: [string, unknown][] = [];
  let outer = input;
  for (let depth = 0; outer !== found; depth++) {
    const inner = Object.values(outer).find((value) => isRecord(value) && recordsIn(value).includes(found));
    if (!isRecord(inner) || depth === WRAPPERS_MAX) return whole;
    around.push(...Object.entries(outer).filter(([, value]) => value !== inner));
    outer = inner;
  }
  const message = new Map(Object.entries(found));
  const repeated: [string, unknown][] = [];
  for (const [name, value] of around) {
    if (message.has(name)) repeated.push([name, value]);
    else message.set(name, value);
  }
  return { message: Object.fromEntries(message), repeated };
}

function wholeMail({ app, input }: Call): MailPreview {
  const { message, repeated } = unwrapped(input);
  const { otherFields: own = [], ...mail } = readMail(message);
  const otherFields = [...own, ...repeated.map(([name, value]) => previewField(name, value, {}))];
  const others = [...own.map(({ name }): [string, unknown] => [name, message[name]]), ...repeated];
  const otherAddresses = new Set(others.flatMap(([name, value]) => inputRecipients({ [name]: value })));
  return {
    ...{ kind: 'mail', account: app, ...mail },
    ...(otherFields.length > 0 && { otherFields }),
    ...(otherAddresses.size > 0 && { otherAddresses: [...otherAddresses] }),
  };
}
