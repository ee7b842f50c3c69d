/**
 * The arguments of mail tools, whatever an app calls them. The card, its editor, people's rules and the CEO all ask
 * here, so that they agree on who receives a mail and what it says.
 */

import { plainArgument } from './arguments.ts';

export type RecipientRole = 'to' | 'cc' | 'bcc';
export type MailRole = RecipientRole | 'body' | 'subject' | 'thread' | 'attachments' | 'header';

/** Argument names in lower case and without "_" and "-". Where a role has several, the card prefers the earlier. */
const NAMES: Readonly<Record<MailRole, readonly string[]>> = {
  to: [...recipientNames('to'), 'recipients', 'recipient', 'emailto', 'an', 'empfaenger'],
  cc: recipientNames('cc'),
  bcc: recipientNames('bcc'),
  body: [
    ...['body', 'text', 'message', 'content', 'htmlbody', 'html', 'markdown', 'plain', 'nachricht'],
    ...['textcontent', 'htmlcontent', 'comment'],
  ],
  subject: ['subject', 'betreff'],
  thread: ['threadid', 'messageid'],
  attachments: ['attachments'],
  header: ['from', 'sender', 'inreplyto', 'references'],
};

const ROLES: ReadonlyMap<string, MailRole> = new Map(
  (Object.keys(NAMES) as MailRole[]).flatMap((role) => NAMES[role].map((name) => [name, role] as const)),
);

/** The role of an argument by its name. Null for a name that is not listed. */
export function mailRole(name: string): MailRole | null {
  return ROLES.get(plainArgument(name)) ?? null;
}

/** The names that have a role. The card shows the first of them. */
export function mailArguments(names: readonly string[], role: MailRole): string[] {
  const rank = (name: string) => NAMES[role].indexOf(plainArgument(name));
  return names.filter((name) => mailRole(name) === role).sort((one, other) => rank(one) - rank(other));
}

export function isRecipientRole(role: MailRole | null): role is RecipientRole {
  return role === 'to' || role === 'cc' || role === 'bcc';
}

function recipientNames(role: RecipientRole): string[] {
  return ['', 'recipients', 'recipient', 'addresses', 'address', 'list', 'emails', 'email'].map(
    (ending) => role + ending,
  );
}
