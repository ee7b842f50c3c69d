import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aMessage } from '../../../../test/fakes/records.ts';
import { listedArtifacts } from './versions.ts';

test('each artifact is listed once, at the position of its first card and with the content of its last', () => {
  const version = (artifactId: string, fields: Partial<CardOf<'artifact'>> = {}) =>
    aMessage({
      card: { type: 'artifact', artifactId, title: '', kind: 'html', version: 1, taskId: null, ...fields },
    });
  const messages = [
    version('old'),
    version('changed'),
    version('gone'),
    version('newest'),
    version('changed', { version: 2 }),
    version('marked', { deleted: true }),
  ];
  const listed = listedArtifacts(messages, { gone: true });
  expect(listed.map(({ card }) => [card.artifactId, card.version])).toEqual([
    ['newest', 1],
    ['changed', 2],
    ['old', 1],
  ]);
  expect(listed[1]?.created).toBe(messages[4]?.created);
});
