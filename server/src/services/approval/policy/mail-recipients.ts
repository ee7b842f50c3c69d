import { argumentWords } from '@norv/shared/approvals/arguments';
import { isRecipientRole, type MailRole, mailRole } from '@norv/shared/approvals/mail-arguments';
import type { Fields } from '@norv/shared/json';

/**
 * Matches whole email addresses, and also plain words. Matching the words too keeps the search linear in long texts.
 */
const WORD_OR_EMAIL = /[\p{L}\p{M}\p{N}._%+-]+(?:@[\p{L}\p{M}\p{N}.-]+\.[\p{L}\p{M}]{2,})?/gu;
/** Matches the domain of an address that has quotes or rare signs before its "@". */
const OTHER_EMAIL = /@\s*[^\s@,;<>"/]*\.\p{L}{2,}/gu;

/** Fields that contain no recipients, although their texts may contain addresses, such as a signature or a sender. */
const WITHOUT_RECIPIENTS: ReadonlySet<MailRole | null> = new Set(['body', 'header', 'thread']);
const DEPTH_MAX = 6;

/** Every address in the input to which the call could send something, no matter what the argument is called. */
export function inputRecipients(input: unknown): string[] {
  return [...new Set(addressLeaves(input).flatMap(recipientsIn))];
}

/** Words for people to whom an app writes when it creates something, such as an appointment or a contract. */
const ADDRESSED =
  /(?:^|_)(?:(?:attendee|guest|invitee|participant|recipient|signer)s?|teilnehmer|gaeste|eingeladene|unterzeichner)(?:_|$)/;

/**
 * Whether a tool that changes something also writes to people, such as the guests of an appointment. `records` are the
 * objects of its input. A draft is not sent yet, and the address of a new contact gets no mail.
 */
export function writesToPeople(tool: string, records: readonly Fields[]): boolean {
  const addresses = ([name, value]: [string, unknown]) =>
    (isRecipientRole(mailRole(name)) || ADDRESSED.test(argumentWords(name))) &&
    inputRecipients(value).length > 0;
  return (
    !/draft/i.test(tool) &&
    records.some((record) => !Array.isArray(record) && Object.entries(record).some(addresses))
  );
}

/**
 * The addresses to which a text could send something. For an address in an unusual notation, only the part from its "@"
 * on is returned, so that it never matches a known address.
 */
export function recipientsIn(text: string): string[] {
  return [...addressesIn(text), ...otherAddressesIn(text)].map(address);
}

/** The mail addresses inside a text, as written. */
export function addressesIn(text: string): string[] {
  if (!text.includes('@')) return [];
  return (text.match(WORD_OR_EMAIL) ?? []).filter((word) => word.includes('@'));
}

function otherAddressesIn(text: string): string[] {
  if (!text.includes('@')) return [];
  const rest = text.replace(WORD_OR_EMAIL, (word) => (word.includes('@') ? ' ' : word));
  return rest.match(OTHER_EMAIL) ?? [];
}

/** All texts in the input that could contain a recipient. */
function addressLeaves(input: unknown, depth = 0): string[] {
  if (depth > DEPTH_MAX || input === undefined || input === null) return [];
  if (typeof input !== 'object') return [String(input)];
  if (Array.isArray(input)) return input.flatMap((entry) => addressLeaves(entry, depth + 1));
  return Object.entries(input).flatMap(([name, value]) => {
    const skipped = typeof value === 'string' && WITHOUT_RECIPIENTS.has(mailRole(name));
    return skipped ? [] : addressLeaves(value, depth + 1);
  });
}

/** The bare address of "Name <address>", in lower case. */
export function address(text: string): string {
  const start = text.indexOf('<');
  const end = start < 0 ? -1 : text.indexOf('>', start);
  return (end < 0 ? text : text.slice(start + 1, end)).trim().toLowerCase();
}
