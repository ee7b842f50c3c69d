/*
 * Renders the editor to static markup and compares the labels of its fields, in their order, with
 * those expected for a given set of arguments.
 */
import type { Preview } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { ActionInputEditor } from './action-input-editor.tsx';

const mail = (missingSubject?: string): Preview => ({
  ...{ kind: 'mail', to: ['a@x.de'], subject: 'Angebot', text: '', missingSubject },
});

function labels(input: Record<string, unknown>, preview = mail()): string[] {
  const card: CardOf<'approval'> = {
    ...{ type: 'approval', approvalId: 'apr_1', taskId: null, status: 'open', effect: 'communicate' },
    ...{ title: 'Mail', tool: 'send', reason: '', risk: '', input },
    preview,
  };
  // Static rendering runs no effects, so onEdit isn't called here and can be empty.
  const html = renderToStaticMarkup(<ActionInputEditor messageId="msg_1" card={card} onEdit={() => {}} />);
  return [...html.matchAll(/<label[^>]*>([^<]*)/g)].map(([, label = '']) => label);
}

// An empty cc still gets a field because its key exists, while threadId and draftId are hidden.
// The subject appears without an argument only when the preview names it as missing, and then
// takes its place between recipient and text.
test('a mail has fields only for arguments that the call has, because the app would ignore others', () => {
  const message = { subject: 'Angebot', toRecipients: [{ emailAddress: { address: 'a@x.de' } }] };
  expect(labels({ body: { message } })).toEqual(['Text']);
  expect(labels({ body: 'Hallo', to: 'a@x.de', threadId: 't1', cc: '' })).toEqual(['An', 'Text', 'Cc']);
  expect(labels({ draftId: 'd1' })).toEqual([]);
  expect(labels({ to: 'a@x.de', body: 'Hallo' }, mail('subject'))).toEqual(['An', 'Betreff', 'Text']);
});

// Of the three arguments, effect gets no field.
test('of an announced order, people change the texts, and never type the quantity into its kind', () => {
  const order = { effect: 'money', title: '40 Säcke Mehl bestellen', wording: 'Menge: 40' };
  expect(labels(order, { kind: 'text', text: order.wording })).toEqual(['Titel', 'Inhalt']);
});
