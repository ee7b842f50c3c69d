/*
 * Checks, with a test engine and real files in its data folder, that cached entries last only as
 * long as their attachment.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { upload } from '#services/files/attachments/testing.ts';

test('a clean-up deletes the previews of deleted files and keeps the others', async () => {
  const { engine } = testEngine();
  const { chat } = testAgent(engine.store);
  const [kept, deleted] = [
    await upload(engine, chat.id, 'plan.docx', 'x'),
    await upload(engine, chat.id, 'brief.docx', 'x'),
  ];
  const folder = join(engine.daemonOptions.dataDir, 'cache/preview');
  mkdirSync(folder, { recursive: true });
  for (const { id } of [kept, deleted]) {
    // Each attachment gets a `.json` and a `.pending` entry, since the clean-up has to cover both.
    for (const end of ['1-2-v3.json', 'v3.pending']) writeFileSync(join(folder, `${id}-${end}`), '{}');
  }
  // Afterwards `cleanUp` finds no path or no file for this id, and either one counts as gone.
  engine.attachments.removeDraft(deleted.id);
  await engine.previews.cleanUp();
  expect(readdirSync(folder)).toEqual([`${kept.id}-1-2-v3.json`, `${kept.id}-v3.pending`]);
});
