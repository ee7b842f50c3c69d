/*
 * Checks the text that `receptionPrompt` builds and the files that it attaches directly, using a
 * stub in place of the engine's attachments. The function is called in two steps: first with the
 * request, then with what the model can read.
 */
import type { Attachment } from '@norv/shared/records/message';
import { expect, it } from 'vitest';
import type { Engine } from '../index.ts';
import { receptionPrompt } from './reception-prompt.ts';

it('the reception reads the conversation, and directly those files that its model supports', () => {
  const files = [
    { id: 'att_1', kind: 'image', mime: 'image/png' },
    { id: 'att_2', kind: 'file', mime: 'application/pdf' },
  ] as Attachment[];
  // `direct` returns whatever it is given, so the PDF can only be missing from the result because
  // it was filtered out before this call.
  const attachments = {
    direct: (shown: Attachment[]) => shown.map(({ id }) => ({ id }) as never),
    promptText: (all: Attachment[], direct: readonly string[], { tools }: { tools: boolean }) =>
      `${all.length} Dateien, direkt: ${direct.join()}, ${tools}`,
  };
  const engine = { attachments } as unknown as Engine;
  const build = receptionPrompt(engine, 'Bau mir ein Team', 'Nutzer: Hallo', files);
  expect(build({ image: true, pdf: false })).toEqual({
    prompt: [
      '<recent_chat note="Die letzten Nachrichten im Empfang — nur Kontext, maßgeblich ist die neue Nachricht.">',
      'Nutzer: Hallo',
      '</recent_chat>',
      '',
      'Bau mir ein Team',
      '',
      '2 Dateien, direkt: att_1, false',
    ].join('\n'),
    attachments: [{ id: 'att_1' }],
  });
  // Without history and files, neither an empty chat block nor blank lines may surround the
  // request.
  expect(receptionPrompt(engine, 'Hallo', '', [])({ image: true, pdf: true })).toEqual({
    prompt: 'Hallo',
  });
});
