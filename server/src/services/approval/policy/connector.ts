import type { Fields } from '@norv/shared/json';
import type { Effect, MailPreview } from '@norv/shared/records/approval';
import type { Classification } from './record.ts';
import { baseName, fieldsOf, fieldsPreview, firstText, list, textOf } from './text.ts';

/** The tool name prefixes of account connectors, by the names under which an agent has them. */
export function connectorPrefixes(connectors: readonly string[]): string[] {
  return connectors.flatMap((connector) => {
    const name = connector.trim().replace(/\s+/g, '_');
    return name === '' ? [] : [`mcp__claude_ai_${name}__`, `mcp__${name}__`];
  });
}

/** Judges the tool of an app by its name, and by its input where that shows a mail. */
export function classifyConnector(server: string, name: string, input: unknown): Classification {
  const fields = fieldsOf(input);
  const call: Call = {
    name: name.toLowerCase(),
    app: server.replaceAll('_', ' '),
    mail: isMailServer(server, fields),
    input: fields,
  };
  const mail = MAIL_RULES.find((rule) => rule.holds(call));
  if (mail) return { effect: mail.effect, title: mail.title(call), preview: mail.preview(call) };
  const rule = NAME_RULES.find((entry) => entry.holds(call.name)) ?? ANY_CHANGE;
  return {
    effect: rule.effect,
    title: `${call.app}: ${name}`,
    preview: fieldsPreview(input),
    ...(rule.sure && !rule.sure(call.name) ? { uncertain: true } : {}),
  };
}

/** The effect that follows from a tool's name alone. */
export function connectorEffect(server: string, name: string): Effect {
  return classifyConnector(server, name, {}).effect;
}

/** Whether the stored effect of an app's tool can't be relied on. */
export function connectorUncertain(server: string, name: string, stored: Effect): boolean {
  const k = classifyConnector(server, name, {});
  return Boolean(k.uncertain) || k.effect !== stored;
}

/** The judgement of a call that sends a mail, with its whole wording; null for every other one. */
export function mailPreview(server: string, name: string, input: unknown): Classification | null {
  const k = classifyConnector(server, name, input);
  return k.effect === 'communicate' && k.preview.kind === 'mail' ? k : null;
}

interface Call {
  /** In lower case. */
  name: string;
  /** The server as people read it. */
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
  holds: (name: string) => boolean;
  effect: Effect;
  /** Whether such a name shows the effect surely; missing is "always". */
  sure?: (name: string) => boolean;
}

// The order of both lists counts: the first rule that holds decides.

const MAIL_RULES: readonly MailRule[] = [
  {
    holds: ({ mail, name }) => mail && /send|reply|forward/.test(name) && !name.includes('draft'),
    effect: 'communicate',
    title: sendTitle,
    preview: sentMail,
  },
  {
    holds: ({ mail, name }) => mail && name.includes('draft') && name.includes('send'),
    effect: 'communicate',
    title: () => 'Entwurf senden',
    preview: ({ app, input }) => ({
      kind: 'mail',
      account: app,
      to: list(input.to),
      ...copies(input),
      subject: textOf(input.subject),
      text: firstText(input, 'body', 'text', 'draft_id', 'draftId'),
    }),
  },
  {
    holds: ({ name }) => name.includes('draft') && !/delete|send/.test(name),
    effect: 'internal',
    title: ({ app }) => `Entwurf in ${app} anlegen`,
    preview: ({ app, input }) => ({
      kind: 'mail',
      account: app,
      to: list(input.to),
      ...copies(input),
      subject: textOf(input.subject),
      text: firstText(input, 'body', 'text', 'content'),
    }),
  },
];

const REMOVE_BACKGROUND = /remove_?(?:bg|background)/;
const SURELY_PUBLISHES = /^(?:publish|post|tweet|create_post)(?:_|$)/;

/** Generators and converters of pictures, sound, film and text: they may cost money but change nothing outside. */
const GENERATIVE =
  /generat|imagine|txt2img|img2img|image_edit|image_upscale|image_variation|upscale|remove_?bg|remove_?background|text_?to_?(?:speech|image|video)|tts|speech|asr|transcri|voice|music|video_(?:generate|status|quote|complete)|embedding|completion|responses|translat|summari|render|caption|ocr|parser|styles/;
const CHAT = /(?:^|_)chat(?:_|$)/;
const TO_PEOPLE = /message|reply|comment|notify|respond/;
const NOT_GENERATIVE =
  /upload|save|store|share|post|send|invoice|order|pay|booking|contract|create_(?:issue|page|task|file|repo|user|event)/;

const READS = /^(?:get|list|search|read|fetch|find|query|lookup|describe|download|show|view)/;
const READS_INSIDE = /_(?:get|list|search|read|scrape|balance)|_(?:info|transactions)$/;

/** Verbs whose object a reading word behind them names: "create_list" makes one. */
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
const MODIFY_KNOWN = new RegExp(`^(?:${[...WRITING_VERBS, 'label', 'tag', 'mark'].join('|')})(?:_|$)`);
/** Behind these words may stand deleting, money or rights. */
const MODIFY_RISKY =
  /void|cancel|close|disable|revoke|reset|wipe|clear|overwrite|replace|bulk|batch|(?:^|_)all(?:_|$)|status|owner|price|amount|balance|account|user|member|key|secret|token|webhook|setting|config/;

const NAME_RULES: readonly NameRule[] = [
  {
    holds: (name) =>
      /delete|trash|purge|archive/.test(name) || (name.includes('remove') && !REMOVE_BACKGROUND.test(name)),
    effect: 'delete',
  },
  { holds: (name) => /pay|charge|invoice_send|purchase|order|refund|transfer/.test(name), effect: 'money' },
  { holds: (name) => /share|permission|invite|grant|role|access/.test(name), effect: 'permissions' },
  { holds: (name) => /deploy|merge|release|push/.test(name), effect: 'production' },
  // A database's "execute" or the status of a post carry these words without publishing anything.
  {
    holds: (name) => /publish|post|tweet/.test(name),
    effect: 'publish',
    sure: (name) => SURELY_PUBLISHES.test(name),
  },
  { holds: (name) => generates(name) && !NOT_GENERATIVE.test(name), effect: 'internal' },
  { holds: (name) => /send|message|notify|comment|respond/.test(name), effect: 'communicate' },
  { holds: reads, effect: 'read' },
];

const ANY_CHANGE: NameRule = {
  holds: () => true,
  effect: 'modify-external',
  sure: (name) => MODIFY_KNOWN.test(name) && !MODIFY_RISKY.test(name),
};

function generates(name: string): boolean {
  // A chat may be one with a model or one with people.
  return GENERATIVE.test(name) || (CHAT.test(name) && !TO_PEOPLE.test(name));
}

function reads(name: string): boolean {
  if (READS.test(name)) return true;
  const inside = READS_INSIDE.exec(name);
  if (!inside) return false;
  const before = name.slice(0, inside.index).split('_');
  return !WRITING_VERBS.some((verb) => before.includes(verb));
}

function isMailServer(server: string, input: Fields): boolean {
  return (
    /mail|outlook/i.test(server) ||
    (input.to !== undefined && (input.subject !== undefined || input.body !== undefined))
  );
}

function recipientsOf(input: Fields): string[] {
  const to = list(input.to);
  return to.length > 0 ? to : list(input.recipients);
}

function sendTitle({ name, input }: Call): string {
  const recipients = recipientsOf(input).join(', ');
  if (name.includes('reply')) return recipients === '' ? 'Antwort senden' : `Antwort senden an ${recipients}`;
  return `${name.includes('forward') ? 'Mail weiterleiten' : 'Mail senden'} an ${recipients || '…'}`;
}

function sentMail({ app, input }: Call): MailPreview {
  const inReplyTo = firstText(input, 'thread_id', 'threadId', 'message_id', 'messageId');
  const attachments = list(input.attachments).map(baseName);
  return {
    kind: 'mail',
    account: app,
    to: recipientsOf(input),
    ...copies(input),
    subject: textOf(input.subject),
    text: firstText(input, 'body', 'text', 'message', 'content', 'htmlBody'),
    ...(inReplyTo === '' ? {} : { inReplyTo }),
    ...(attachments.length === 0 ? {} : { attachments }),
  };
}

/** Nobody receives a copy that the card doesn't show. */
function copies(input: Fields): Pick<MailPreview, 'cc' | 'bcc'> {
  const bcc = list(input.bcc);
  return { cc: list(input.cc), ...(bcc.length === 0 ? {} : { bcc }) };
}
