/*
 * Runs one daemon against a played speech server and checks, over HTTP, how voices are proposed,
 * previewed and converted, and how keys are kept. The first hook fills `speech`, `daemon` and
 * `member`, which the tests share without a reset, so stored keys and providers carry over from
 * one test to the next. The order matters: the test that counts key reads expects that the
 * previews of the block before it have already caused some. The last block compares converted
 * audio by length and loudness, because the encodings don't give back the same samples.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AgentVoice, VoicesStatus } from '@norv/shared/team/voice';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type FakeSpeech, spoken, startSpeech } from '../fakes/services/speech.ts';
import { hasPrograms } from '../programs.ts';
import { type Caller, startDaemon, type TestDaemon } from './start.ts';

/**
 * The provider's id is its kind and its name, joined by a colon, as the first test adds it.
 */
const SERVER = 'openai-compatible:eigen';
const KEY = 'sk-sehr-geheim';

let speech: FakeSpeech;
let daemon: TestDaemon;
let member: Caller;

beforeAll(async () => {
  speech = await startSpeech();
  // Eight voices are enough for five agents with one each and leave three for a sixth. The ids
  // `v0` to `v7` have one digit, which the pattern for Eva's voice relies on.
  speech.voices = Array.from({ length: 8 }, (_, i) => ({ id: `v${i}`, name: `Stimme ${i}`, language: 'de' }));
  daemon = await startDaemon({ env: { NORV_OPENAI_URL: speech.url } });
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  member = await daemon.pair(invited.body.code);
});

afterAll(() => speech.close());

/**
 * Returns refusals instead of throwing, so that tests can compare the status. Without audio in the
 * answer, `pcm` is an empty buffer.
 */
async function preview(caller: Caller, provider: string, voice: string, text = 'Guten Tag') {
  const { status, body } = await caller.api<{ pcm?: string; error?: string }>('POST', '/api/voices/preview', {
    ...{ provider, voice, text },
  });
  return { status, error: body.error, pcm: Buffer.from(body.pcm ?? '', 'base64') };
}

it('proposes a voice of its own for every agent, and gives the next one another', async () => {
  const create = async (name: string) =>
    (await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name, role: 'Rechnet' })).body.agent;
  for (const name of ['Ada', 'Ben', 'Cleo', 'Dan']) await create(name);
  const { body: state } = await daemon.api<{ agents: Agent[]; chats: Chat[] }>('GET', '/api/state');
  const mainChat = state.chats.find(({ type }) => type === 'norv');

  const server = { kind: 'openai-compatible', name: 'eigen', baseUrl: speech.url, model: 'm', format: 'pcm' };
  const added = await daemon.api<VoicesStatus>('POST', '/api/voices/custom', server);
  expect(added.body.provider.at(-1)).toMatchObject({ id: SERVER, connected: true });
  const cards = async () => {
    const { body } = await daemon.api<{ messages: Message[] }>('GET', `/api/chats/${mainChat?.id}/messages`);
    // The messages may come as a bare array or inside an object, and both are read here.
    return (Array.isArray(body) ? (body as Message[]) : body.messages).filter(
      (message): message is Message & { card: CardOf<'voices-proposal'> } =>
        message.card?.type === 'voices-proposal',
    );
  };
  // The card isn't part of the answer to the request above, so wait for it. Exactly one has to
  // come, although four agents were hired one by one.
  await expect.poll(async () => (await cards()).length).toBe(1);
  const [message] = await cards();
  const entries = message?.card.entries ?? [];
  // There are five agents: the four that were hired, and the CEO.
  expect(new Set(entries.map(({ voice }) => voice)).size).toBe(5);

  await daemon.api('POST', `/api/messages/${message?.id}/voices`, {});
  const header = (slug: string) => readFileSync(join(daemon.dataDir, 'agents', slug, 'AGENT.md'), 'utf8');
  for (const { agentId, voice } of entries) {
    const slug = state.agents.find(({ id }) => id === agentId)?.slug ?? '';
    // With the `m` flag, `$` matches at the end of a line, so the voice may stand anywhere in the
    // header but has to be complete.
    expect(header(slug)).toMatch(new RegExp(`voice: ${voice}$`, 'm'));
  }
  const eva = await create('Eva');
  const voiceOfEva = async () =>
    (await daemon.api<AgentVoice>('GET', `/api/agents/${eva.id}/voice`)).body.config?.voice;
  // Until Eva has a voice, the value is undefined and the match fails, which makes the poll try
  // again.
  await expect.poll(voiceOfEva).toMatch(/^v\d$/);
  expect(entries.map(({ voice }) => voice)).not.toContain(await voiceOfEva());
});

describe('a member who asks for previews', () => {
  beforeAll(async () => {
    const template = {
      ...{ kind: 'template', name: 'eigen', url: `${speech.url}/voice/{{voice}}/speak` },
      ...{
        header: { 'x-key': '{{key}}' },
        body: '{"text":"{{text}}"}',
        format: { kind: 'pcm', rate: 24_000 },
      },
    };
    expect((await daemon.api('POST', '/api/voices/custom', template)).status).toBe(200);
    await daemon.api('PUT', '/api/voices/template:eigen/key', { key: KEY });
  });

  it('reaches no other address of the owner’s server', async () => {
    // Forget the requests of earlier tests, because the paths are compared as a complete list
    // below.
    speech.requests.length = 0;
    const statuses = [];
    for (const voice of ['../../admin?x=', '..', 'anna']) {
      statuses.push((await preview(member, 'template:eigen', voice)).status);
    }
    // Encoding turns the slashes and the question mark of the first voice into `%2F` and `%3F`, so
    // it stays one segment of the path. Two dots have nothing to encode and would climb up a
    // folder, so that voice gets 502 and no request goes out.
    expect(statuses).toEqual([200, 502, 200]);
    const paths = speech.requests.map(({ path }) => path);
    expect(paths).toEqual(['/v1/voice/..%2F..%2Fadmin%3Fx%3D/speak', '/v1/voice/anna/speak']);
  });

  it('never sees the key, which the log does not hold either', async () => {
    speech.refusesFrom = { speech: 1, voices: 1 };
    speech.repeatsHeader = 'x-key';
    const refused = await preview(member, 'template:eigen', 'anna');
    // Reset this before the expectations, or a failed one would leave the shared server refusing
    // in later tests.
    speech.refusesFrom = {};
    expect(refused).toMatchObject({ status: 502, error: '401 Incorrect API key provided: •••' });
    expect(daemon.log()).not.toContain(KEY);
  });
});

it('reads no key to show the providers', async () => {
  const db = new Database(join(daemon.dataDir, 'norv.db'), { readonly: true });
  const accesses = () => db.prepare('SELECT count(*) FROM secret_accesses').pluck().get();
  // Store this key before the first count, so that whatever saving it adds isn't mistaken for a
  // read by the list.
  await daemon.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const before = accesses();
  // The voice previews have read the key of the template before.
  expect(before).toBeGreaterThan(0);
  // One read in each request would raise the count by 20.
  for (let i = 0; i < 20; i++) expect((await daemon.api('GET', '/api/voices')).status).toBe(200);
  expect(accesses()).toBe(before);
  db.close();
});

describe.runIf(hasPrograms('espeak-ng', 'sox', 'lame'))('a spoken sentence', () => {
  const SENTENCE = 'Guten Tag, ich bin Mia und kümmere mich um die Buchhaltung.';
  // `maxBuffer` is raised to 100 MB, because Node otherwise ends the program after 1 MiB of
  // output.
  const convert = (program: string, args: string[], input: Buffer) =>
    execFileSync(program, args, { input, stdio: ['pipe', 'pipe', 'ignore'], maxBuffer: 1e8 });
  const sox = (input: Buffer, ...args: string[]) => convert('sox', ['-t', 'wav', '-', ...args], input);
  // At 24,000 samples a second, 2 bytes each and one channel, a second takes 48,000 bytes.
  const raw = ['-t', 'raw', '-e', 'signed', '-b', '16', '-r', '24000', '-c', '1', '-'];

  it.each([
    ['raw PCM', 'pcm', (wav: Buffer) => sox(wav, ...raw)],
    ['stereo WAV of 22,050 Hz', 'wav', (wav: Buffer) => sox(wav, '-t', 'wav', '-c', '2', '-')],
    [
      'MP3 of 44,100 Hz',
      'mp3',
      (wav: Buffer) => convert('lame', ['--quiet', '-', '-'], sox(wav, '-t', 'wav', '-r', '44100', '-')),
    ],
  ])('sounds the same as %s', async (_name, format, encode) => {
    const wav = spoken(SENTENCE);
    const original = sox(wav, ...raw);
    speech.sound = () => encode(wav);
    // An odd size cuts 16-bit samples in two at the border between pieces, so the halves have to
    // be joined again.
    speech.pieceBytes = 1_777;
    const server = { kind: 'openai-compatible', name: format, baseUrl: speech.url, model: 'm', format };
    await daemon.api('POST', '/api/voices/custom', server);
    const { pcm } = await preview(member, `openai-compatible:${format}`, 'v1', SENTENCE);
    // Dividing by 48,000 gives seconds, so up to 4,800 bytes may differ. MP3 needs this, because
    // its encoders add a little silence.
    expect(Math.abs(pcm.length - original.length) / 48_000).toBeLessThan(0.1);
    expect(difference(loudness(pcm), loudness(original))).toBeLessThan(0.1);
  });
});

/** Returns the loudness of each twentieth of a second, from 0 to 1. */
function loudness(pcm: Buffer): number[] {
  // Copy the bytes first: a small `Buffer` can lie anywhere in a larger shared one, while
  // `Int16Array` needs an even offset and exactly these bytes.
  const samples = new Int16Array(new Uint8Array(pcm).buffer);
  // At 24,000 Hz, a twentieth of a second is 1,200 samples. A rest is dropped: 3,000 samples give
  // two parts.
  return Array.from({ length: Math.floor(samples.length / 1_200) }, (_, i) => {
    const part = samples.subarray(i * 1_200, (i + 1) * 1_200);
    return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / part.length) / 32_768;
  });
}

/**
 * Returns the largest gap between two parts at the same place, and ignores what one list has
 * beyond the other. An empty list gives -Infinity, which is below any limit, so compare the
 * lengths first.
 */
function difference(one: number[], other: number[]): number {
  return Math.max(...one.slice(0, other.length).map((value, i) => Math.abs(value - (other[i] ?? 0))));
}
