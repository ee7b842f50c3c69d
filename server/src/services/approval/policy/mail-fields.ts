/** Reads the arguments of a mail tool for its card. */

import { unitsOf } from '@norv/shared/approvals/arguments';
import {
  type MailRole,
  mailArguments,
  mailRole,
  type RecipientRole,
} from '@norv/shared/approvals/mail-arguments';
import { type Fields, isRecord } from '@norv/shared/json';
import type { MailPreview, PreviewField } from '@norv/shared/records/approval';
import { baseName, displayText, list, previewField } from './text.ts';

/**
 * Builds what a card shows of a mail. No argument with a value is left out: one that has no place of its own is
 * listed in `otherFields`.
 */
export function readMail(input: Fields): Omit<MailPreview, 'kind' | 'account' | 'otherAddresses'> {
  const given = Object.entries(input).filter(([, value]) => !isEmpty(value));
  const placed = new Set<string>();
  /** Takes up to `limit` arguments of a role whose values fit. */
  const take = (role: MailRole, fits: (value: unknown) => boolean, limit?: number) => {
    const fitting = given.filter(([, value]) => fits(value)).map(([name]) => name);
    const taken = mailArguments(fitting, role).slice(0, limit);
    for (const name of taken) placed.add(name);
    return taken.map((name): [string, unknown] => [name, input[name]]);
  };
  const recipients = (role: RecipientRole) =>
    take(role, () => true).flatMap(([, value]) => recipientEntries(value));

  const [to, cc, bcc] = [recipients('to'), recipients('cc'), recipients('bcc')];
  const [body, ...otherBodies] = take('body', (value) => bodyText(value) !== null).map(([name, value]) => ({
    name,
    value: bodyText(value) ?? '',
  }));
  const [subject] = take('subject', isText, 1).map(toField);
  const [thread] = take('thread', (value) => typeof value !== 'object', 1).map(toField);
  const attachments = take('attachments', (value) => [value].flat().every(isText)).flatMap(([, value]) =>
    list(value).map(baseName),
  );
  const units = unitsOf(input);
  const otherFields = given
    .filter(([name]) => !placed.has(name))
    .map(([name, value]) => previewField(name, value, units));
  return {
    to,
    cc,
    ...(bcc.length > 0 && { bcc }),
    subject: subject?.value ?? '',
    text: body?.value ?? '',
    ...(otherBodies.length > 0 && { otherBodies }),
    ...(thread && { inReplyTo: thread.value }),
    ...(attachments.length > 0 && { attachments }),
    ...(otherFields.length > 0 && { otherFields }),
  };
}

/** The wording of a mail, which some apps take as an object, also with its type. Null for anything else. */
function bodyText(value: unknown): string | null {
  if (isText(value)) return value;
  if (!isRecord(value)) return null;
  const { contentType: _type, ...others } = value;
  const [[name, text] = ['', null], ...more] = Object.entries(others);
  return isText(text) && more.length === 0 && mailRole(name) === 'body' ? text : null;
}

function recipientEntries(value: unknown): string[] {
  if (isText(value)) return list(value);
  return [value].flat().map(recipientText);
}

/** Shows an object with only an address and a name like a mail header, and any other object whole. */
function recipientText(entry: unknown): string {
  if (!isRecord(entry)) return displayText(entry);
  const { emailAddress } = entry;
  const { name = '', ...rest } =
    isRecord(emailAddress) && Object.keys(entry).length === 1 ? emailAddress : entry;
  const address = rest.emailAddress ?? rest.email ?? rest.address ?? rest.mail;
  if (!isText(address) || !isText(name) || name.includes('"') || Object.keys(rest).length > 1) {
    return displayText(entry);
  }
  return name === '' ? address : `"${name}" <${address}>`;
}

function toField([name, value]: [string, unknown]): PreviewField {
  return { name, value: displayText(value) };
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isEmpty(value: unknown): boolean {
  return (
    value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0)
  );
}
