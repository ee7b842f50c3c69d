/*
 * Renders two attachments with the same file name to static markup and checks how the newest one
 * is labelled.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { aMessage, anAttachment } from '../../../../test/fakes/records.ts';
import { RecentFiles } from './recent-files.tsx';

test('the newest version in a chat is not called the newest of all, because colleagues correct files elsewhere', () => {
  const messages = ['first', 'second'].map((id) =>
    aMessage({ author: 'agent', attachments: [anAttachment({ id, name: 'Preisliste.pdf', kind: 'file' })] }),
  );
  // Matches each label up to the next tag, so longer wording or a second label fails the test.
  const labels = renderToStaticMarkup(<RecentFiles messages={messages} />).match(/neueste[^<]*/g);
  expect(labels).toEqual(['neueste hier']);
});
