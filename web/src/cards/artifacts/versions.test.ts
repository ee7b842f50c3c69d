/*
 * Checks how a chat's messages become its lists of artifacts and files. Each test builds messages
 * in chat order with the shared fakes, runs them through the functions of `versions.ts` and
 * compares order and versions, newest first.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aMessage, anAttachment } from '../../../../test/fakes/records.ts';
import { fileVersion, listedArtifacts, listedFiles } from './versions.ts';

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
  // `gone` drops out through this map of deleted artifacts, `marked` through the flag on its own
  // card.
  const listed = listedArtifacts(messages, { gone: true });
  // Setting an existing `Map` key keeps its place, so `changed` stays between `old` and `newest`
  // but carries version 2.
  expect(listed.map(({ card }) => [card.artifactId, card.version])).toEqual([
    ['newest', 1],
    ['changed', 2],
    ['old', 1],
  ]);
  expect(listed[1]?.created).toBe(messages[4]?.created);
});

test("an agent's file is listed with the version that a person has corrected, which is the newest", () => {
  const sent = (author: 'agent' | 'human', id: string, name: string) =>
    aMessage({ author, attachments: [anAttachment({ id, name, kind: 'file' })] });
  const messages = [
    sent('human', 'receipt', 'Beleg.pdf'),
    sent('agent', 'draft', 'Bericht.pdf'),
    sent('agent', 'second', 'Bericht.pdf'),
    sent('human', 'corrected', 'Bericht.pdf'),
    sent('human', 'downloaded again', 'Bericht (1).pdf'),
  ];
  const files = listedFiles(messages);
  // `Beleg.pdf` is missing because no agent sent a file of that name.
  expect(files.map(({ id }) => id)).toEqual(['downloaded again', 'corrected', 'second', 'draft']);
  expect(files.map((file) => fileVersion(file, files).isNewest)).toEqual([true, false, false, false]);
});
