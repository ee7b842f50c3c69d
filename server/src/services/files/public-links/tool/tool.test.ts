import { createHash } from 'node:crypto';
import { linkSync, mkdirSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fields } from '@norv/shared/json';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { taskBench } from '#services/tasks/tools/testing.ts';
import { startBucket } from '../../../../../../test/fakes/services/bucket.ts';
import { MIB, put } from '../../media/testing.ts';
import { readPendingLinks } from '../register.ts';
import { contentMatches } from './file-signatures.ts';

const PNG = Buffer.from('\x89PNG\r\n\x1a\nBild', 'latin1');
const PDF = Buffer.from('%PDF-1.7');

/** A task's run with public links enabled. */
async function toolScene(level: 'L1' | 'L3' = 'L1') {
  const bucket = await startBucket();
  onTestFinished(() => bucket.close());
  const bench = await taskBench({ agent: { level } });
  const { engine } = bench;
  const { store, publicLinks } = engine;
  await publicLinks.update(bucket.settings);
  await publicLinks.test();
  await publicLinks.setEnabled(true);
  const { run, taskId, runDir } = await bench.begin();
  return {
    ...{ ...bench, store, bucket, taskId },
    at: (path: string) => join(runDir, path),
    link: (path: string) => run.call('public_link', { path }),
    /** Approves the open card, with some of its input changed. */
    approve: async (change: object = {}) => {
      const isReady = () => store.openCardsForTask(taskId)[0];
      const { id, card } = await vi.waitUntil(isReady, { timeout: 10_000, interval: 5 });
      if (card?.type !== 'approval') throw new Error('No approval card');
      const input = { ...fields(card.input), ...change };
      engine.tasks.decideApproval(id, { decision: 'approve', input }, { kind: 'human', userId: OWNER_ID });
      return card;
    },
    last: () => [...bucket.objects.values()].at(-1)?.toString('latin1'),
  };
}

test("refuses everything except media in the task's own run folder", async () => {
  const { at, link, store, taskId } = await toolScene();
  put(at('plakat.pdf'), PDF);
  put(at('.git/a.png'), PNG);
  put(at('seite.png'), '<html>');
  put(at('bild.svg'), '<svg/>');
  put(at('leer.png'), '');
  put(at('gross.png'), 25 * MIB + 1);
  const outside = put(join(dirname(at('.')), 'fremd.png'), PNG);
  symlinkSync(outside, at('link.png'));
  linkSync(outside, at('hart.png'));
  mkdirSync(at('ordner.png'));

  const cases = {
    '': 'Kein Pfad angegeben.',
    'link.png': 'ist eine Verknüpfung nach außerhalb',
    '../fremd.png': 'nicht gefunden',
    'ordner.png': 'nicht gefunden',
    '.git/a.png': 'versteckte Dateien',
    'bild.svg': 'geht nur mit Bild (ohne SVG)',
    'hart.png': 'ist ein Hardlink',
    'leer.png': 'ist leer.',
    'gross.png': 'ist zu groß (25,0 MB, höchstens 25,0 MB)',
    'seite.png': 'passt nicht zur Endung (image/png)',
  };
  for (const [path, answer] of Object.entries(cases)) expect(await link(path)).toContain(answer);
  expect(store.openCardsForTask(taskId)).toEqual([]);
});

test('uploads the bytes that were read before the card, or a file with the approved checksum', async () => {
  const { at, link, approve, last, steps, taskId, store } = await toolScene();
  const other = Buffer.from('%PDF-anders');
  put(at('outputs/plakat.pdf'), PDF);
  put(at('anders.pdf'), other);
  const sha256 = createHash('sha256').update(other).digest('hex').slice(0, 32);

  const first = link('outputs/plakat.pdf');
  await vi.waitUntil(() => store.openCardsForTask(taskId)[0], { timeout: 10_000 });
  put(at('outputs/plakat.pdf'), '%PDF-neu');
  expect(await approve()).toMatchObject({
    effect: 'publish',
    title: '„plakat.pdf“ 15 min öffentlich verlinken',
    preview: { fields: [{ name: 'Datei', value: 'outputs/plakat.pdf' }, {}, {}, {}, {}] },
  });
  expect(JSON.parse(await first)).toMatchObject({ url: expect.stringContaining('X-Amz-Signature=') });
  expect(last()).toBe('%PDF-1.7');
  expect(steps(taskId).at(-1)).toMatch(/^„plakat.pdf“ 15 min öffentlich verlinkt \(bis \d\d:\d\d\)$/);

  const mismatch = link('outputs/plakat.pdf');
  await approve({ path: 'anders.pdf' });
  expect(await mismatch).toContain(`passt nicht zur Freigabe (Prüfsumme ${sha256} statt `);
  const changed = link('outputs/plakat.pdf');
  await approve({ path: 'anders.pdf', sha256 });
  expect(await changed).toMatch(
    /^Der Nutzer hat vor der Freigabe geändert[\s\S]+„anders.pdf“[\s\S]+\{"url":/,
  );
  expect(last()).toBe('%PDF-anders');
});

test('an approval does not hold for a validity that the card did not show', async () => {
  const { at, link, approve, engine, bucket, taskId, store } = await toolScene();
  put(at('a.png'), PNG);
  const answer = link('a.png');
  await vi.waitUntil(() => store.openCardsForTask(taskId)[0], { timeout: 10_000 });
  await engine.publicLinks.update({ minutes: 60 });
  await approve();
  expect(await answer).toContain('haben sich seit der Freigabe geändert');
  expect(bucket.objects.size).toBe(0);
});

test('the card shows characters that would disguise a file name', async () => {
  const { at, link, approve } = await toolScene();
  put(at('a\u202Egnp.png'), PNG);
  const answer = link('a\u202Egnp.png');
  expect(await approve()).toMatchObject({
    title: '„a\\u202egnp.png“ 15 min öffentlich verlinken',
    preview: { fields: [{ value: 'a\\u202egnp.png' }, {}, {}, {}, {}] },
  });
  expect(JSON.parse(await answer)).toHaveProperty('url');
});

test('needs no card at level L3', async () => {
  const { at, link, store, taskId } = await toolScene('L3');
  put(at('a.png'), PNG);
  expect(JSON.parse(await link('a.png'))).toHaveProperty('expires');
  expect(store.steps(taskId).at(-1)).toMatchObject({ decision: 'auto' });
});

test.each<[string, string | number[], boolean]>([
  ['image/webp', 'RIFF1234WEBP', true],
  ['image/heic', '\0\0\0\x18ftypheic\0\0\0\0', false],
  ['image/avif', '\0\0\0\x18ftypmif1\0\0\0\0miafavif', true],
  ['audio/mpeg', [0xff, 0xfb, 0x90, 0], true],
  ['audio/mpeg', [0xff, 0xf9, 0x90, 0], false],
  ['audio/mpeg', 'ID3\x04\0\0\0\0\0\x02..\xff\xfb\x90\0', true],
  ['audio/mpeg', 'ID3\x04\0\x10\0\0\0\x02..3DI4567890\xff\xfb\x90\0', true],
  ['audio/mpeg', 'ID3\x04\0\0\x7f\x7f\x7f\x7f', false],
  ['audio/aac', [0xff, 0xf1, 0x50, 0x80, 0, 0, 0], true],
  ['video/mp4', '\0\0\0\x18ftypisom\0\0\0\0', true],
  ['video/mp4', '\0\0\0\x18ftypheic\0\0\0\0', false],
  ['video/quicktime', '\0\0\0\x18moov', true],
  ['video/webm', '\x1a\x45\xdf\xa3....webm', true],
  ['video/webm', '\x1a\x45\xdf\xa3....matroska', false],
  ['image/png', '', false],
])('recognises %s by its content (case %#)', (mime, bytes, matches) => {
  const content = typeof bytes === 'string' ? Buffer.from(bytes, 'latin1') : Buffer.from(bytes);
  expect(contentMatches(mime, content)).toBe(matches);
});

test('a task that is stopped during the upload leaves no object', async () => {
  const { at, link, engine, bucket, taskId } = await toolScene('L3');
  put(at('a.png'), PNG);
  const upload = bucket.holdUpload();
  const answer = link('a.png').catch(() => null);
  await upload.arrived;
  engine.tasks.cancel(taskId);
  upload.release();
  await answer;
  await vi.waitUntil(() => readPendingLinks(engine).length === 0, { timeout: 10_000 });
  expect(bucket.objects.size).toBe(0);
});
