/**
 * A mail address inside a text. Local parts longer than any valid one end after 65 characters, which keeps the
 * search linear in long texts without "@" and never makes such an address a valid one.
 */
export const EMAIL = /[a-z0-9._%+-]{1,65}@[a-z0-9.-]+\.[a-z]{2,}/gi;

/** The text of a mail: addresses in it, as in a signature, receive nothing. */
const BODY_KEY = /^(body|text|content|html_?body|message|markdown|html|plain)$/i;
/** The sender and the ids of a thread look like recipients. */
const NOT_RECIPIENT_KEY = /^(in_?reply_?to|references|message_?id|thread_?id|from|sender)$/i;
const DEEPEST = 6;

/** Every address to which a call could send something, whatever the argument is called. */
export function inputRecipients(input: unknown): string[] {
  const found = addressLeaves(input).flatMap((text) => text.match(EMAIL) ?? []);
  return [...new Set(found.map(address))].filter((recipient) => recipient !== '');
}

/** All texts of an input in which a recipient may stand. */
export function addressLeaves(input: unknown, depth = 0): string[] {
  if (depth > DEEPEST || input === undefined || input === null) return [];
  if (typeof input !== 'object') return [String(input)];
  if (Array.isArray(input)) return input.flatMap((entry) => addressLeaves(entry, depth + 1));
  return Object.entries(input).flatMap(([name, value]) => {
    const skipped = typeof value === 'string' && (BODY_KEY.test(name) || NOT_RECIPIENT_KEY.test(name));
    return skipped ? [] : addressLeaves(value, depth + 1);
  });
}

/** The bare address of "Name <address>", in lower case. */
export function address(text: string): string {
  const start = text.indexOf('<');
  const end = start < 0 ? -1 : text.indexOf('>', start);
  return (end < 0 ? text : text.slice(start + 1, end)).trim().toLowerCase();
}
