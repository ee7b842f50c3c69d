import { beforeEach, describe, expect, it, test } from 'vitest';
import { type FakeSpeech, startSpeech, tone } from '../../../../../test/fakes/services/speech.ts';
import type { SessionOptions, VoiceProvider } from '../tts-session.ts';
import { ElevenLabsVoice } from './elevenlabs.ts';
import { OPENAI_VOICES, OpenAiVoice } from './openai.ts';
import { TelnyxVoice } from './telnyx.ts';
import { type Template, TemplateVoice } from './template.ts';

const KEY = 'sk-geheim/1';

let service: FakeSpeech;
beforeEach(async () => {
  service = await startSpeech();
  return () => service.close();
});

/** Speaks one sentence with the provider, and returns the sound or the error's message. */
function speak(provider: VoiceProvider, text = 'Guten Tag', options: Partial<SessionOptions> = {}) {
  const session = provider.session({ voice: 'anna', language: 'de', ...options });
  const pieces: Buffer[] = [];
  return new Promise<Buffer | string>((resolve) => {
    session.on('audio', (_sentence, pcm) => pieces.push(pcm));
    session.on('failed', ({ message }) => resolve(message));
    session.on('end', () => resolve(Buffer.concat(pieces)));
    session.send(text);
    session.close();
  });
}

const lastBody = () => service.requests.at(-1)?.body;

describe('a server with OpenAI’s interface', () => {
  const server = (options: object = {}) =>
    new OpenAiVoice('openai-compatible:eigen', { baseUrl: `${service.url}//`, key: KEY, ...options });

  it('lists its voices, or is assumed to have OpenAI’s', async () => {
    service.voices = [
      'af_bella',
      'Anna',
      { name: 'bernd', lang: 'de-AT' },
      { id: 'x', name: 'X', language: '?' },
      7,
    ];
    expect(await server().voices()).toEqual([
      { id: 'af_bella', name: 'af_bella', languages: ['en'], gender: 'female' },
      { id: 'Anna', name: 'Anna' },
      { id: 'bernd', name: 'bernd', languages: ['de'] },
      { id: 'x', name: 'X' },
    ]);
    service.voices = { voices: [] };
    expect(await server().voices()).toBe(OPENAI_VOICES);
    service.refusesFrom = { voices: 1 };
    expect(await server().voices()).toBe(OPENAI_VOICES);
  });

  it('speaks with the model and the tempo of the session', async () => {
    const sentence = { voice: 'anna', input: 'Guten Tag' };
    expect(await speak(server({ model: 'kokoro' }))).toEqual(tone('Guten Tag'));
    expect(service.requests.at(-1)).toMatchObject({
      path: '/v1/audio/speech',
      headers: { authorization: `Bearer ${KEY}` },
      body: { model: 'kokoro', ...sentence, response_format: 'pcm' },
    });
    expect(lastBody()).not.toHaveProperty('speed');
    await speak(server({ key: null, format: 'wav' }), 'Guten Tag', { tempo: 1.2, model: 'groß' });
    expect(lastBody()).toEqual({ model: 'groß', ...sentence, response_format: 'wav', speed: 1.2 });
    expect(service.requests.at(-1)?.headers).not.toHaveProperty('authorization');
  });
});

describe('ElevenLabs', () => {
  it('describes its voices with the words of wishes', async () => {
    const labels = { gender: 'Non-binary', age: 'middle aged', descriptive: 'Slow', language: 'en' };
    const verified = [{ language: 'de-DE' }, { locale: 'de-AT' }, { language: 'en' }, { language: '?!' }];
    service.voices = {
      voices: [
        {
          voice_id: 'a',
          name: 'Anna',
          labels,
          verified_languages: verified,
          category: 'cloned',
          preview_url: 'u',
        },
        { voice_id: 'b', name: 'Bernd', labels: { age: 'old' }, description: 'A WARM news voice' },
      ],
    };
    const common = { gender: undefined, age: 'mature', previewUrl: null, custom: false };
    expect(await new ElevenLabsVoice(KEY, service.url).voices()).toEqual([
      {
        ...{ id: 'a', name: 'Anna', gender: 'neutral', age: 'middle', languages: ['de', 'en'] },
        ...{ traits: ['deep'], previewUrl: 'u', custom: true },
      },
      { ...common, id: 'b', name: 'Bernd', languages: ['multilingual'], traits: ['warm', 'factual'] },
    ]);
  });

  it('gets the language only with the models that take it', async () => {
    const provider = new ElevenLabsVoice(KEY, service.url);
    expect(await speak(provider, 'Ja', { voice: 'a/b' })).toEqual(tone('Ja'));
    expect(service.requests.at(-1)).toMatchObject({
      path: '/v1/text-to-speech/a%2Fb/stream?output_format=pcm_24000',
      headers: { 'xi-api-key': KEY },
    });
    expect(lastBody()).toEqual({ text: 'Ja', model_id: 'eleven_flash_v2_5', language_code: 'de' });
    await speak(provider, 'Ja', { model: 'eleven_multilingual_v2', tempo: 0.9 });
    expect(lastBody()).toEqual({
      text: 'Ja',
      model_id: 'eleven_multilingual_v2',
      voice_settings: { speed: 0.9 },
    });
    expect(await speak(provider, 'Ja', { voice: '..' })).toBe('„..“ ist hier nicht möglich');
  });
});

describe('Telnyx', () => {
  it('lists the voices of its sub-providers', async () => {
    service.voices = {
      data: [
        { id: 'Azure.x', language: 'de-DE', gender: 'F' },
        { voice_id: 'b', name: 'B' },
      ],
    };
    expect(await new TelnyxVoice(KEY, service.telnyxUrl).voices()).toEqual([
      { id: 'Azure.x', name: 'Azure.x', languages: ['de'], gender: 'female' },
      { id: 'b', name: 'B', languages: ['multilingual'], gender: undefined },
    ]);
  });

  it('gets a second request without a format if a sub-provider refuses that', async () => {
    const provider = new TelnyxVoice(KEY, service.telnyxUrl);
    service.refusesFields = ['voice_settings'];
    expect(await speak(provider)).toEqual(tone('Guten Tag'));
    expect(service.requests.map(({ body }) => Object.hasOwn(body ?? {}, 'voice_settings'))).toEqual([
      true,
      false,
    ]);
    service.refusesFields = ['voice'];
    expect(await speak(provider)).toBe('422 Unknown field voice');
    expect(service.requests).toHaveLength(4);
  });
});

describe('a request template', () => {
  const template: Template = {
    url: '',
    header: {
      authorization: 'Token {{ key }}',
      'X-Voice': '{{voice}}',
      'Content-Type': 'application/x-json',
    },
    body: '{"text":"{{text}}","voice":"{{voice}}","tempo":{{tempo}},"nothing":"{{constructor}}"}',
    format: { kind: 'auto' },
  };
  const speaker = (path: string, changes: Partial<Template> = {}) =>
    new TemplateVoice('template:eigen', { ...template, url: service.url + path, ...changes }, KEY);

  it('is filled with the sentence, whatever characters that contains', async () => {
    const text = 'Sag "Ja & Nein" \\ \n😀'.slice(0, -1);
    expect(
      await speak(speaker('/speak?text={{text}}&l={{language}}', { method: 'PUT' }), text),
    ).toBeInstanceOf(Buffer);
    const sent = service.requests.at(-1);
    expect(sent?.headers).toMatchObject({
      authorization: `Token ${KEY}`,
      'content-type': 'application/x-json',
    });
    expect(sent?.method).toBe('PUT');
    expect(sent?.body).toEqual({ text, voice: 'anna', tempo: 1, nothing: '' });
    const query = new URL(sent?.path ?? '', service.url).searchParams;
    expect([...query]).toEqual([
      ['text', text.toWellFormed()],
      ['l', 'de'],
    ]);
  });

  test.each([
    ['../../admin/keys?x=', '/v1/..%2F..%2Fadmin%2Fkeys%3Fx%3D/speak'],
    ['%2e%2e', '/v1/%252e%252e/speak'],
  ])('keeps the voice %j in its place', async (voice, path) => {
    await speak(speaker('/{{voice}}/speak'), 'Ja', { voice });
    expect(service.requests.map((sent) => sent.path)).toEqual([path]);
  });

  test.each([
    [{ voice: '..' }, '„..“ ist hier nicht möglich'],
    [{ model: '.' }, '„.“ ist hier nicht möglich'],
    [{ voice: 'a\r\nx: y' }, 'Die Kopfzeile „X-Voice“ enthält einen Zeilenumbruch'],
    [{ voice: '名' }, 'Adresse oder Kopfzeilen der Anfrage sind ungültig'],
  ])('sends nothing for %j', async (options, message) => {
    expect(await speak(speaker('/{{model}}/{{voice}}/speak'), 'Ja', { model: 'm', ...options })).toBe(
      message,
    );
    expect(service.requests).toEqual([]);
  });
});

test.each([
  ['OpenAI', () => new OpenAiVoice('openai', { baseUrl: service.url, key: KEY })],
  ['ElevenLabs', () => new ElevenLabsVoice(KEY, service.url)],
  ['Telnyx', () => new TelnyxVoice(KEY, service.telnyxUrl)],
  [
    'a template',
    () => {
      const template = { header: {}, body: '{}', format: { kind: 'auto' } } as const;
      return new TemplateVoice('template:x', { ...template, url: `${service.url}/speak?key={{key}}` }, KEY);
    },
  ],
])('no message of %s holds the key', async (_name, provider) => {
  service.refusesFrom = { speech: 1, voices: 1 };
  const messages = [await speak(provider()), await provider().voices().catch(String)];
  expect(messages[0]).toMatch(/^401 .*•••/);
  expect(JSON.stringify(messages)).not.toContain('geheim');
});
