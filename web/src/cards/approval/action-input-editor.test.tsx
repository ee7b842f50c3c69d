import type { CardOf } from '@norv/shared/records/cards';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { ActionInputEditor } from './action-input-editor.tsx';

function labels(input: Record<string, unknown>, missingSubject?: string): string[] {
  const card: CardOf<'approval'> = {
    ...{ type: 'approval', approvalId: 'apr_1', taskId: null, status: 'open', effect: 'communicate' },
    ...{ title: 'Mail', tool: 'send', reason: '', risk: '', input },
    preview: { kind: 'mail', to: ['a@x.de'], subject: 'Angebot', text: '', missingSubject },
  };
  const html = renderToStaticMarkup(<ActionInputEditor messageId="msg_1" card={card} onEdit={() => {}} />);
  return [...html.matchAll(/<label[^>]*>([^<]*)/g)].map(([, label = '']) => label);
}

test('a mail has fields only for arguments that the call has, because the app would ignore others', () => {
  const message = { subject: 'Angebot', toRecipients: [{ emailAddress: { address: 'a@x.de' } }] };
  expect(labels({ body: { message } })).toEqual(['Text']);
  expect(labels({ body: 'Hallo', to: 'a@x.de', threadId: 't1', cc: '' })).toEqual(['An', 'Text', 'Cc']);
  expect(labels({ draftId: 'd1' })).toEqual([]);
  expect(labels({ to: 'a@x.de', body: 'Hallo' }, 'subject')).toEqual(['An', 'Betreff', 'Text']);
});
