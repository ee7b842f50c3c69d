/*
 * Runs the engine's speech service against a local fake that is started anew for each test. A test
 * queues answers in `transcripts` or sets `refusesFrom`, calls `transcript`, and then compares the
 * result or the requests that the fake kept in `recordings`. Both the queue and the count of
 * requests carry on within a test, so the order of calls matters.
 */
import { beforeEach, expect, it, test } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import { type FakeSpeech, startSpeech } from '../../../../test/fakes/services/speech.ts';

/**
 * Has 31 characters, enough for `setKey`, which rejects the ten of "sk-zu-kurz".
 */
const KEY = `sk-${'eigen_-'.repeat(4)}`;
const CODEX_KEY = 'sk-codex';
const MEMO = [Buffer.from('Ton'), 'memo.webm', 'audio/webm;codecs=opus'] as const;

let service: FakeSpeech;
// Vitest runs the returned function after each test, so no fake server outlives its test.
beforeEach(async () => {
  service = await startSpeech();
  return () => service.close();
});

function withSpeech(environment: string | undefined = undefined) {
  const { engine } = testEngine({ daemonOptions: { openAi: { url: `${service.url}/`, key: environment } } });
  const { speech, vault } = engine;
  // Reads source and key together, so a status that names one source while another's key is used
  // fails the test.
  const state = () => [speech.status().source, speech.openAiKey()];
  return { speech, vault, state };
}

it('uses its own key first, then that of Codex and then that of the environment', () => {
  const { speech, vault, state } = withSpeech(' sk-env ');
  expect(state()).toEqual(['env', 'sk-env']);
  vault.setSystem('codex-login', 'CODEX_API_KEY', CODEX_KEY);
  expect(state()).toEqual(['codex', CODEX_KEY]);
  speech.setKey(` ${KEY} `);
  expect(state()).toEqual(['norv', KEY]);
  // Blank text and null both count as removal, and removing a key that is already gone does not
  // throw.
  speech.setKey('  ');
  speech.setKey(null);
  expect(state()).toEqual(['codex', CODEX_KEY]);
  expect(() => speech.setKey('sk-zu-kurz')).toThrow('Das sieht nicht nach einem OpenAI-API-Key aus');
  expect(withSpeech('  ').speech.status()).toMatchObject({ ready: false, source: null });
});

it('sends a recording with its type, and its language only if it is known', async () => {
  const { speech } = withSpeech(KEY);
  service.transcripts = [' Ruf Mia an. ', '  '];
  expect(await speech.transcript(...MEMO)).toEqual({ status: 'ok', text: 'Ruf Mia an.' });
  expect(await speech.transcript(...MEMO, 'fr')).toMatchObject({
    status: 'error',
    hint: 'Nichts verstanden.',
  });
  const fields = { model: 'gpt-4o-transcribe', response_format: 'json' };
  const recording = { name: 'memo.webm', type: 'audio/webm', data: Buffer.from('Ton') };
  // The type arrives without its codecs parameter, and the first request has no language field at
  // all.
  expect(service.recordings).toEqual([
    { ...recording, fields },
    { ...recording, fields: { ...fields, language: 'fr' } },
  ]);
});

test('the end of a long recording comes from the model without a limit, or is named as missing', async () => {
  const { speech } = withSpeech(KEY);
  const cut = Array(2000).fill('ja').join(' ');
  service.transcripts = [cut, `${cut} Ende`];
  expect(await speech.transcript(...MEMO)).toEqual({ status: 'ok', text: `${cut} Ende` });
  expect(service.recordings.map(({ fields }) => fields.model)).toEqual(['gpt-4o-transcribe', 'whisper-1']);
  service.transcripts = [cut];
  // The count includes the two requests of the first call: the third returns the cut text, and the
  // fourth, to the second model, is refused. The cut text is then kept, with a note.
  service.refusesFrom = { transcription: 4 };
  const text = expect.stringMatching(/ ja… \(Hier bricht die Abschrift ab\..+\)$/);
  expect(await speech.transcript(...MEMO)).toEqual({ status: 'ok', text });
});

test('an error message has the reason, but not the key', async () => {
  const { speech } = withSpeech(KEY);
  service.refusesFrom = { transcription: 1 };
  expect(await speech.transcript(...MEMO)).toEqual({
    status: 'error',
    hint: 'OpenAI 401: Incorrect API key provided: Bearer •••',
  });
  // The error message of `fetch` contains the invalid header, and so the key.
  const unusable = withSpeech('sk-geheim\nx').speech;
  const heard = await unusable.transcript(...MEMO);
  expect(heard).toEqual({ status: 'error', hint: 'Adresse oder Kopfzeilen der Anfrage sind ungültig' });
  expect(await withSpeech().speech.transcript(...MEMO)).toMatchObject({ status: 'missing' });
});

test('the error distinguishes an unreachable service from one that refuses', async () => {
  const { speech } = withSpeech(KEY);
  service.close();
  const heard = await speech.transcript(...MEMO);
  const hint = 'Keine Verbindung (ECONNREFUSED)';
  // `toEqual` also proves the reverse above: the refusal with 401 carries no `isUnavailable`.
  expect(heard).toEqual({ status: 'error', hint, isUnavailable: true });
});
