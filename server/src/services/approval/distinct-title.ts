import { type ArgumentLabel, argumentLabel, argumentWords, isRows } from '@norv/shared/approvals/arguments';
import { quotesOf } from '@norv/shared/approvals/quotes';
import type { Fields } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { berlinDay, dayTimeText } from '#base/time/berlin-time.ts';
import { withoutEqual } from '#base/without-equal.ts';
import type { ApprovedPayment } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { ANNOUNCE_TOOL } from '#services/tasks/browser-answers.ts';
import { differingArgument, hasSameArguments } from './policy/call-title.ts';
import { inputRecipients } from './policy/mail-recipients.ts';
import { fieldsOf } from './policy/text.ts';
import { type AskedCall, hasSameFiles } from './same-call.ts';

type ApprovalMessage = Message & { card: CardOf<'approval'> };

export type NewCard = Pick<CardOf<'approval'>, 'tool' | 'title' | 'preview'> & {
  /** The arguments as the store keeps them, without secrets. */
  stored: unknown;
  files?: AskedCall['files'];
  /** The message of the open card that the call takes over. */
  messageId: string | undefined;
};

/** A call of an app's tool, and when it was made. */
interface PaymentCall {
  tool: string;
  input: unknown;
  created: Timestamp | Date;
  /** The transfers of the call, once `transfersOf` has read them. */
  transfers?: Transfer[];
}

/** The parts of a payment or a refund that stay the same however its texts are worded. */
interface Transfer {
  /** Its accounts, or else its invoices or orders. */
  targets: string;
  /** Undefined if it has no targets. */
  sum: string | undefined;
  references: string[];
}

const AGAIN = 'noch einmal';
/** The mark of an answer to a mail that somebody else has answered meanwhile. */
const ANSWERED = 'schon beantwortet';
/** The mark of a call that differs only in what no title has room for: the text of a mail or an order, or a file. */
const OTHER_CONTENT = 'mit anderem Inhalt';
/** The mark of a call that sends a file of which there is a newer one. */
export const OLDER_FILE = 'mit älterer Datei';
/** How far back an equal payment is named. Rents and salaries are paid again after a month, which is no mistake. */
const PAYMENT_DAYS = 25;
const IBAN = /^[A-Z]{2}\d{2}[A-Z\d]{11,30}$/;
/**
 * Names of the invoice that is paid, and of the order, receipt or payment that a refund belongs to, but not of the card
 * or the person that pays.
 */
const PAID =
  /^(?:invoice|order|receipt|charge|payment(?!_?method)|transaction|rechnung|bestell|beleg|auftrag(?!geber))/;
/** Names of tools that collect money. What they collect may be paid back to the same account. */
const COLLECTS = /debit|lastschrift|einzieh|einzug|collect/i;
/** The arguments that say what a transfer is for. */
const PURPOSES: readonly string[] = ['Verwendungszweck', 'Rechnung'] satisfies ArgumentLabel[];
/**
 * The parts of a purpose that tell two payments apart: numbers, such as that of an invoice, and the names of
 * instalments, because both halves of a price are the same sum. Years don't count, because many purposes have the same
 * one, nor does a discount ("2 % Skonto"), which not everybody names.
 */
const REFERENCES = /(?<!\d)(?!20\d\d(?!\d)|\d+(?:,\d+)?\s*%)\d+|anzahlung|abschlag|rest|schluss/g;

/**
 * Returns the title for the card of a call. If a person has more open cards with the same title, each title begins with
 * an argument in which its call differs from the others, also those of the open cards. If a later call is the same, its
 * title says that the action would happen once more: a routine may ask again each morning for the payment that still
 * waits, and people would take the second card for the first. So does the title of a payment if the same one waits in a
 * round or was approved a short time ago. A title also says if there is a newer version of a file that goes out. Call in
 * the transaction that stores the card.
 *
 * `about` has the names behind the ids in the call, if they are known.
 */
export function distinctTitle(
  engine: Pick<Engine, 'store' | 'apps' | 'emit' | 'now' | 'tasks'>,
  chatId: string,
  call: NewCard,
  about = '',
): string {
  const { title, stored, messageId } = call;
  // A card that the call takes over may be older than the others.
  const asked = messageId === undefined ? undefined : engine.store.message(messageId)?.created;
  const own = new Set<string>();
  let repetition = '';
  const asks = { tool: call.tool, input: stored, created: engine.now() };
  for (const message of cardsOfApp(engine, call)) {
    const { id, chatId: place, card, created } = message;
    if (!canMentionCall(engine, call.tool, chatId, place)) continue;
    const isLater = asked !== undefined && created > asked;
    if (!isLater && asksForPayment(message, asks)) repetition = againOf(stored, card.input);
    if (card.tool !== call.tool || !canMention(engine, chatId, place)) continue;
    // Only cards with equal titles have to be told apart. Those in a round keep their titles, because others read them.
    const isElsewhere = place !== chatId && engine.store.sharedRound(place);
    if (isElsewhere || !isTitled(card.title, title)) continue;
    const difference = differingArgument(stored, card.input);
    if (difference) own.add(difference);
    const others = differingArgument(card.input, stored);
    if (others && card.title === title) changeCard(engine, id, { ...card, title: `${others} · ${title}` });
    if (difference || others || isLater) continue;
    // A corrected file often has the name of the one before it.
    const isSame =
      hasSameArguments(stored, card.input) && hasSameFiles(engine, { id: card.approvalId }, call);
    repetition = isSame ? AGAIN : repetition || OTHER_CONTENT;
  }
  const paid = earlierPayment(engine, chatId, call);
  if (paid) {
    const day = dayTimeText(new Date(paid.decided)).split(',')[0];
    // An announced order is placed on a website, so Norvd can't know whether it went through.
    const isUncertain = paid.isUncertain || call.tool === ANNOUNCE_TOOL;
    repetition = `${againOf(stored, ...paid.inputs)} ${isUncertain ? 'nach dem Versuch vom' : 'wie am'} ${day}`;
  }
  const older = call.files?.some(({ newer }) => newer) && OLDER_FILE;
  return [...own, repetition, older, about, title].filter(Boolean).join(' · ');
}

/**
 * Says on the other open cards of this payment that it would be made once more, for everybody who can read this card.
 * `version` has the arguments with a person's changes. Call in the transaction in which the card is approved.
 */
export function markSamePayments(
  engine: Pick<Engine, 'store' | 'apps' | 'emit'>,
  { id: messageId, chatId, card: approved, created }: ApprovalMessage,
  version: unknown,
): void {
  if (approved.effect !== 'money') return;
  const inputs = [approved.input, version];
  // Each call keeps its transfers, because a list of payments can be long.
  const calls: PaymentCall[] = inputs.map((input) => ({ tool: approved.tool, input, created }));
  for (const message of cardsOfApp(engine, { ...approved, messageId })) {
    const { id, card } = message;
    if (!canMentionCall(engine, card.tool, message.chatId, chatId) || card.title.includes(AGAIN)) continue;
    if (!calls.some((call) => asksForPayment(message, call))) continue;
    changeCard(engine, id, { ...card, title: `${againOf(card.input, ...inputs)} · ${card.title}` });
  }
}

/**
 * Says on the open cards of other chats that the mail which they answer has an answer now. Their agents have looked for
 * one before it was sent. Call in the transaction in which the card is approved.
 */
export function markAnswered(
  engine: Pick<Engine, 'store' | 'apps' | 'emit'>,
  { id: messageId, chatId, card: approved }: ApprovalMessage,
): void {
  const mail = fieldsOf(approved.input).message_id;
  if (!mail || approved.effect !== 'communicate') return;
  const recipients = inputRecipients(approved.input);
  // A mail that was passed on to somebody else has no answer yet. Some tools for answers name no recipient.
  const hasOtherRecipients = (input: unknown) => {
    const others = inputRecipients(input);
    const isNamed = recipients.length > 0 && others.length > 0;
    return isNamed && !others.some((one) => recipients.includes(one));
  };
  for (const { id, chatId: place, card } of cardsOfApp(engine, { ...approved, messageId })) {
    if (place === chatId || fieldsOf(card.input).message_id !== mail || card.title.startsWith(ANSWERED))
      continue;
    if (!hasOtherRecipients(card.input) && canMentionCall(engine, card.tool, place, chatId)) {
      changeCard(engine, id, { ...card, title: `${ANSWERED} · ${card.title}` });
    }
  }
}

/**
 * The latest payment like this one that was approved where the people of this chat can read it, if possible one that was
 * surely made.
 */
function earlierPayment(
  engine: Pick<Engine, 'store' | 'apps' | 'now'>,
  chatId: string,
  { tool, stored, preview }: NewCard,
): ApprovedPayment | undefined {
  const { store, now } = engine;
  const call = { tool, input: stored, created: now() };
  // A call without arguments orders whatever lies in a cart.
  if (!tellsAction(tool, preview) || hasSameArguments(withoutToday(call), {})) return undefined;
  const since = new Date(now().getTime() - PAYMENT_DAYS * 24 * 60 * 60_000).toISOString();
  const payments = store
    .approvedPayments(appOf(tool), since)
    .filter(({ inputs, ...paid }) => inputs.some((input) => isSamePayment({ ...paid, input }, call)))
    .filter((paid) => canMentionCall(engine, tool, chatId, paid.chatId));
  return payments.find(({ isUncertain }) => !isUncertain) ?? payments[0];
}

/** Whether an open card asks for the payment that this call makes. */
function asksForPayment({ card, created }: ApprovalMessage, call: PaymentCall): boolean {
  return card.effect === 'money' && isSamePayment({ tool: card.tool, input: card.input, created }, call);
}

/** The mark of a call that makes a payment once more. If it has other payments, too, the mark says so. */
function againOf(input: unknown, ...others: readonly unknown[]): string {
  const isWhole = paymentsOf(input).length === 0 || others.some((other) => hasSameArguments(input, other));
  return isWhole ? AGAIN : `zum Teil ${AGAIN}`;
}

/**
 * Whether two calls of one app make the same payment, or have one in common. Some agents date it with the day on which
 * they ask for it.
 */
function isSamePayment(one: PaymentCall, other: PaymentCall): boolean {
  const isSameCall =
    one.tool === other.tool &&
    (hasSameArguments(one.input, other.input) || hasSameArguments(withoutToday(one), withoutToday(other)));
  if (isSameCall) return true;
  return transfersOf(one).some((first) => transfersOf(other).some((second) => isSameTransfer(first, second)));
}

/**
 * Whether the same sum goes to the same account or invoice, or back for the same order, and the purposes have nothing
 * that tells them apart. Agents that two people ask for the same payment word its payee, purpose or reason differently.
 */
function isSameTransfer(first: Transfer, second: Transfer): boolean {
  if (!first.sum || first.sum !== second.sum || first.targets !== second.targets) return false;
  const [fewer = [], more = []] = [first.references, second.references].sort((a, b) => a.length - b.length);
  // Each reference counts once: "02.02." is not a part of "09.02.".
  return withoutEqual(fewer, more, String).length === 0;
}

/** The transfers of a call, which may be a list of them. */
function transfersOf(call: PaymentCall): Transfer[] {
  const { tool, input } = call;
  call.transfers ??= [fieldsOf(input), ...paymentsOf(input)].map((payment) => transferOf(tool, payment));
  return call.transfers;
}

/** The entries of lists in a call, if there are several. */
function paymentsOf(input: unknown): Fields[] {
  const rows = Object.values(fieldsOf(input)).filter(isRows).flat();
  return rows.length > 1 ? rows : [];
}

function transferOf(tool: string, payment: Fields): Transfer {
  const quotes = quotesOf(payment, { lists: 'whole', isAnyLength: true });
  const accounts = quotes
    .map(({ value }) => value.replaceAll(/\s/g, '').toUpperCase())
    .filter((value) => IBAN.test(value));
  const orders = quotes
    .filter(({ kind, label }) => kind === 'id' && PAID.test(argumentWords(label)))
    .map(({ value }) => value);
  const targets = accounts.length > 0 ? accounts : orders;
  const sums = quotes.filter(({ kind }) => kind === 'amount').map(({ value }) => value.split(' ')[0]);
  // A BIC or a customer's number is the same in payments for different things.
  const texts = quotes.filter(({ label }) => PURPOSES.includes(label));
  return {
    targets: [accounts.length > 0 ? COLLECTS.test(tool) : tool, ...targets.sort()].join(),
    sum: targets.length > 0 && sums.length === 1 ? sums[0] : undefined,
    references: texts.flatMap(({ value }) => value.toLowerCase().match(REFERENCES) ?? []),
  };
}

/** The arguments of a call without the date of the day on which it was made. */
function withoutToday({ input, created }: PaymentCall): Fields {
  const today = berlinDay(new Date(created));
  const isToday = ([name, value]: [string, unknown]) =>
    value === today && argumentLabel(name, 'day') === 'Datum';
  return Object.fromEntries(Object.entries(fieldsOf(input)).filter((argument) => !isToday(argument)));
}

/** The beginning of the names of all tools that an app has. */
function appOf(tool: string): string {
  return /^.*__/.exec(tool)?.[0] ?? tool;
}

/** The open cards of the chat from whose titles people could not tell the call's title, whatever is put before them. */
export function indistinctCards(
  engine: Pick<Engine, 'store'>,
  chatId: string,
  call: NewCard,
): ApprovalMessage[] {
  return cardsOfApp(engine, call).filter(
    ({ chatId: place, card }) =>
      place === chatId &&
      card.tool === call.tool &&
      isTitled(card.title, call.title) &&
      !differingArgument(call.stored, card.input) &&
      !differingArgument(card.input, call.stored),
  );
}

/**
 * Whether a card in the first chat may tell what happens in the second one. In a round, several people read it, so it only
 * tells what happens there.
 */
function canMention({ store }: Pick<Engine, 'store'>, chatId: string, other: string): boolean {
  if (chatId === other) return true;
  const reader = store.requesterIn(chatId);
  return reader !== null && store.canSee(other, reader);
}

/**
 * Whether a card in the first chat may tell of a payment or a mail with this tool in the second one. If the app is shared,
 * everybody may read what leaves its account.
 */
function canMentionCall(
  engine: Pick<Engine, 'store' | 'apps'>,
  tool: string,
  chatId: string,
  other: string,
): boolean {
  return canMention(engine, chatId, other) || engine.apps.isShared(tool);
}

/** The other open cards of the tool's app, in all chats. */
function cardsOfApp(
  { store }: Pick<Engine, 'store'>,
  { tool, preview, messageId }: Omit<NewCard, 'title' | 'stored'>,
): ApprovalMessage[] {
  if (!tellsAction(tool, preview)) return [];
  return store
    .openCards(null, 'approval')
    .filter(isApproval)
    .filter(({ id, card }) => id !== messageId && card.tool.startsWith(appOf(tool)));
}

/**
 * Whether the call's arguments say what it does. Those of the browser's tools do not, but an agent announces in words what
 * it orders or sends with a web form.
 */
function tellsAction(tool: string, { kind }: NewCard['preview']): boolean {
  return kind === 'fields' || kind === 'mail' || tool === ANNOUNCE_TOOL;
}

function isApproval(message: Message): message is ApprovalMessage {
  return message.card?.type === 'approval';
}

/** Whether a card shows this title or question, also if something was put before it to tell the card from others. */
export function isTitled(shown: string, title: string): boolean {
  return shown === title || shown.endsWith(` · ${title}`);
}
