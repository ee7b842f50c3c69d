/*
 * Checks how attachments live in the store, with a new test store for each test. The first test
 * follows three uploads through binding, reading back with their message, listing of those still
 * loose, deletion and transcripts. The second writes rows by SQL, so that paths and owners are
 * exactly known, and then looks them up by prefix and changes one path.
 */
import { expect, test } from 'vitest';
import type { NewAttachment } from './attachments.ts';
import { testAgent, testStore } from './testing.ts';

test('attachments are loose until they are sent, and then stay with their message', () => {
  const store = testStore();
  const chatId = testAgent(store).chat.id;
  const add = (id: string, values: Partial<NewAttachment> = {}) =>
    store.addAttachment({
      id,
      chatId,
      name: `${id}.txt`,
      mime: 'text/plain',
      size: 3,
      kind: 'file',
      path: `/data/100%_/${id}`,
      ...values,
    });
  // `att_b` is uploaded before `att_a` but bound after it below, so upload order and message order
  // differ.
  const memo = add('att_b', { kind: 'voice', durationMs: 1500 });
  expect(memo).toMatchObject({ messageId: null, durationMs: 1500, transcript: null });
  expect(memo).not.toHaveProperty('path');
  add('att_a');
  add('att_c', { path: '/data/100__/att_c' });

  const [first, second] = ['eins', 'zwei'].map((text) => store.addMessage({ chatId, author: 'human', text }));
  // The order of the message counts, not that of the uploads.
  for (const attachment of ['att_a', 'att_b']) {
    store.bindAttachment(attachment, first!.id);
    // Changes nothing, because binding requires `message_id IS NULL`, which the line above has
    // just ended.
    store.bindAttachment(attachment, second!.id);
  }
  const sent = store.attachmentsForMessage(first!.id);
  expect(sent.map(({ id }) => id)).toEqual(['att_a', 'att_b']);
  expect(store.message(first!.id)?.attachments).toEqual(sent);
  expect(store.messages(chatId).map((message) => message.attachments)).toEqual([sent, undefined]);
  // `toEqual` treats an undefined property like a missing one, so the absence of the key needs its
  // own check.
  expect(store.messages(chatId)[1]).not.toHaveProperty('attachments');

  // Times are compared as text: an ISO time beginning with 2 sorts before '9' and after '1'.
  expect(store.looseAttachments('9')).toEqual([{ id: 'att_c', path: '/data/100__/att_c' }]);
  expect(store.looseAttachments('1')).toEqual([]);
  store.deleteAttachment('att_c');
  expect(store.attachment('att_c')).toBeNull();

  expect(store.attachmentTranscript('att_b', null, 'missing', 'Kein Schlüssel')).toMatchObject({
    transcriptStatus: 'missing',
    transcriptHint: 'Kein Schlüssel',
  });
  // Leaving out the hint writes null, which clears the one stored above.
  expect(store.attachmentTranscript('att_b', 'Hallo', 'ok')).toMatchObject({
    transcript: 'Hallo',
    transcriptHint: null,
  });
});

test('files are found by a path prefix, in which no character is a wildcard', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store, { visibility: 'private' }, store.addUser('Mia'));
  store.db.exec(`
    INSERT INTO attachments (id, chat_id, name, mime, size, kind, path, created) VALUES
      ('att_1', '${chat.id}', '', '', 0, 'file', '/a_%/x', '1'), ('att_2', '${chat.id}', '', '', 0, 'file', '/ab%/x', '1');
    INSERT INTO artifacts (id, agent_id, chat_id, title, kind, version, created, updated)
      VALUES ('art_1', '${agent.id}', '${chat.id}', '', 'html', 2, '1', '1');
    INSERT INTO artifact_versions (artifact_id, version, bytes, path, created)
      VALUES ('art_1', 1, 0, '/a_%/v1', '1'), ('art_1', 2, 0, '/b/v2', '1');
  `);
  // As a `LIKE` pattern, `/a_%` would also match `/ab%/x`, since `_` stands for any character.
  expect(store.attachmentsUnder('/a_%')).toEqual([{ id: 'att_1', chatId: chat.id, path: '/a_%/x' }]);
  expect(store.artifactVersionsBeyondOwner('/a_%')).toEqual([
    { artifactId: 'art_1', version: 1, path: '/a_%/v1', chatId: chat.id, taskId: null },
  ]);
  store.setAttachmentPath('att_1', '/neu/x');
  expect(store.attachmentPath('att_1')).toBe('/neu/x');
});
