/*
 * Tests the voices of a whole engine: which providers are connected, which languages they offer,
 * previews, and how an agent gets and keeps its voice. `connected` saves one custom provider that
 * points to a local speech service and then creates the agents, for which the daemon chooses
 * voices in the background. Tests that change an agent's voice therefore wait for `settled` first,
 * unless they are about that very race. The age of voice lists is controlled by moving the
 * engine's `clock`.
 */
import type { Agent } from '@norv/shared/records/agent';
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { createAgent } from '#engine/agents/agents.ts';
import { testEngine } from '#engine/testing.ts';
import { type FakeSpeech, startSpeech, tone } from '../../../../test/fakes/services/speech.ts';

/**
 * The id that `customId` forms from the kind and name of the server in `connected`.
 */
const OWN = 'openai-compatible:eigen';
/**
 * Six voices, so that the five agents of the largest test can each get a different one.
 */
const VOICES = ['a', 'b', 'c', 'd', 'e', 'f'].map((id) => ({ id, name: `Stimme ${id}`, language: 'de' }));

let service: FakeSpeech;
beforeEach(async () => {
  service = await startSpeech();
  service.voices = VOICES;
  return () => service.close();
});

/** Creates an engine with an agent per name. Its only voice provider is a local stand-in. */
function connected(...names: string[]) {
  const test = testEngine({ daemonOptions: { openAi: { url: service.url } } });
  const { engine } = test;
  const { voices, config, store } = engine;
  const server = {
    kind: 'openai-compatible',
    name: 'eigen',
    baseUrl: service.url,
    model: 'm',
    format: 'pcm',
  };
  // Saved before the agents are created, so that there is a provider to choose their voices from.
  // It counts as connected without a key.
  voices.saveCustom(server);
  const agents = names.map((name) => createAgent(engine, { name, role: 'Buchhaltung' }).agent);
  return { ...test, voices, config, store, agents, server };
}

/** Waits until new agents have got their voices. */
async function settled({ config }: { config: { voice(id: string): object | null } }, agents: Agent[]) {
  // Tries again while an expectation throws, which includes an agent whose voice is still null.
  await vi.waitFor(() => {
    for (const { id } of agents) expect(config.voice(id)).toHaveProperty('voice');
  });
}

describe('providers', () => {
  it('are connected by a key, and their status can be read without reading keys', () => {
    const { engine, voices } = connected();
    const shown = () => voices.status().provider.map(({ id, connected }) => [id, connected]);
    expect(shown()).toEqual([
      ['openai', false],
      ['telnyx', false],
      ['elevenlabs', false],
      [OWN, true],
    ]);
    // Null both for a known provider without a key and for an id that nobody has added. The name
    // `eigen` exists, but under another kind.
    expect([voices.provider('openai'), voices.provider('template:eigen')]).toEqual([null, null]);
    engine.speech.setKey(`sk-${'x'.repeat(20)}`);
    voices.setKey('elevenlabs', ' geheim ');
    voices.setKey(OWN, 'auch geheim');
    expect(shown()).toEqual([
      ['openai', true],
      ['telnyx', false],
      ['elevenlabs', true],
      [OWN, true],
    ]);
    // The status has been shown twice by now, and neither time left an access to a key.
    expect(engine.vault.accesses(null)).toEqual([]);
    expect(voices.provider('openai')?.id).toBe('openai');
    // The name of the key comes from the id: `openai-compatible:eigen` in capitals, with `_` for
    // the hyphen and the colon, and `_API_KEY` at the end.
    expect(engine.vault.perKey('OPENAI_COMPATIBLE_EIGEN_API_KEY')?.name).toBe(`Stimme (${OWN})`);
  });

  // Lacks the required `format`, which a test adds where it matters. The row with the huge body
  // works without it, because the length is checked before the schema.
  const template = { kind: 'template', name: 'eigen', url: 'http://x.example', header: {}, body: '{}' };
  const server = {
    kind: 'openai-compatible',
    name: 'eigen',
    baseUrl: 'http://x/v1',
    model: 'm',
    format: 'pcm',
  };
  // Each message begins with the path of the field, joined by dots, as in `format.rate`. Problems
  // of the whole input have an empty path and show `Eingabe` instead.
  test.each([
    [{ ...server, name: 'Groß' }, 'name — 2–32 Zeichen, a–z, 0–9 und -'],
    [{ ...server, baseUrl: 'kokoro' }, 'baseUrl — URL, z. B. http://127.0.0.1:8880/v1'],
    [{ ...server, key: 'x' }, 'Eingabe — unbekanntes Feld „key“'],
    [{ ...template, format: { kind: 'pcm', rate: 1 } }, 'format.rate — mindestens 8000'],
    [{ ...template, body: 'x'.repeat(200_000) }, 'Eingabe — zu lang'],
    [{ kind: 'anders' }, 'kind — openai-compatible oder template'],
    [null, 'Eingabe — openai-compatible oder template'],
  ])('one like %j is refused', (raw, problem) => {
    const { voices } = connected();
    expect(() => voices.saveCustom(raw)).toThrow(`Eigener Anbieter: ${problem}`);
    // Only the provider from `connected` is left, so nothing refused was stored.
    expect(voices.custom()).toHaveLength(1);
  });

  it('that the owner adds are replaced if they have the same name', () => {
    const { voices, server } = connected();
    voices.saveCustom({ ...template, format: { kind: 'wav' } });
    voices.saveCustom({ ...server, model: ' neu ' });
    // Two entries, because providers are the same only if kind and name both match: the template
    // does not replace the server called `eigen`, but the second server does. The schema has
    // trimmed ` neu `.
    expect(voices.custom()).toMatchObject([{ kind: 'template' }, { model: 'neu' }]);
  });
});

test('the main language is a code', async () => {
  const { voices } = connected();
  service.voices = [...VOICES, { id: 'x' }, { id: 'y', language: 'fr' }];
  for (const wrong of ['multilingual', '', 'Klingonisch']) {
    expect(() => voices.setLanguage(wrong)).toThrow('Sprache als Kürzel, z. B. de, en, fr');
  }
  // An English name is accepted too, and stored as its code.
  voices.setLanguage('French');
  expect(voices.status().language).toBe('fr');
  // The voice `x` names no language and so counts for each one listed, but is native to none:
  // German has 6 + 1 = 7 voices, French 1 + 1 = 2, and Arabic just this one.
  const languages = await voices.languages();
  expect(languages.slice(0, 3)).toEqual([
    { code: 'de', name: 'Deutsch', voices: 7, native: 6, provider: [OWN] },
    { code: 'fr', name: 'Französisch', voices: 2, native: 1, provider: [OWN] },
    { code: 'ar', name: 'Arabisch', voices: 1, native: 0, provider: [OWN] },
  ]);
});

describe('a preview', () => {
  it('is one sentence of bounded length', async () => {
    const { voices } = connected();
    // A blank text is replaced by a default sentence. The sound depends on the text, so comparing
    // it shows what was spoken.
    expect(await voices.preview(OWN, 'a', ' ')).toEqual(tone('Hi, so klinge ich im Anruf.'));
    // The emoji takes two UTF-16 units, which makes 301 in all. A plain cut at 300 would leave
    // half of it, so the whole emoji has to go and 299 letters remain.
    await voices.preview(OWN, 'a', `${'x'.repeat(299)}😀`, 1.5);
    expect(service.requests.at(-1)?.body).toMatchObject({ input: 'x'.repeat(299), speed: 1.5 });
  });

  // The status tells the causes apart: 409 for a provider that is not connected, 400 for a missing
  // voice, and 502 for a provider that answers without any sound.
  it('gives the reason when it fails', async () => {
    const { voices } = connected();
    await expect(voices.preview('telnyx', 'a', '')).rejects.toMatchObject({ status: 409 });
    await expect(voices.preview(OWN, '', '')).rejects.toMatchObject({ status: 400, message: 'Stimme fehlt' });
    service.sound = () => Buffer.alloc(0);
    await expect(voices.preview(OWN, 'a', '')).rejects.toMatchObject({ status: 502 });
  });
});

describe('the card with voices', () => {
  it('has a different voice for each agent that lacks a fitting one', async () => {
    const { voices, config, agents } = connected('Ada', 'Ben', 'Cleo', 'Dan', 'Eva');
    await settled({ config }, agents);
    // Every agent has a fitting voice by now, so there is nothing to propose.
    expect(await voices.bulkProposal()).toEqual([]);

    const [ada, ben, cleo, dan] = agents.map(({ id }) => id) as [string, string, string, string];
    const taken = new Set(agents.map(({ id }) => config.voice(id)?.voice));
    expect(taken.size).toBe(5);
    config.setVoice(ada, { voice: null }, 'human');
    // All voices on offer are German, so Ben's present one no longer fits his wish.
    config.setVoice(ben, { wish: { language: 'fr' } }, 'human');
    // A voice of a provider that is not connected is kept, because the provider may be connected again.
    config.setVoice(cleo, { provider: 'telnyx', voice: 'x' }, 'human');
    // A voice that is missing from the provider's list is kept as well, since a person entered it.
    config.setVoice(dan, { voice: 'eine geklonte' }, 'human');
    const entries = await voices.bulkProposal();
    expect(entries.map(({ agentId }) => agentId)).toEqual([ada, ben]);
    // The test sets no wish for Ada. She was created with just a name and a role.
    expect(entries[0]?.wish).toEqual({ gender: 'female', character: ['factual', 'calm'] });
    expect(new Set(entries.map(({ voice }) => voice)).size).toBe(2);
  });
});

describe('the voice of a call', () => {
  it('is chosen once and then kept in the agent’s file', async () => {
    const { voices, config, agents } = connected('Ada');
    const [ada] = agents as [Agent];
    await settled({ config }, agents);
    // Clearing the voice forces `forAgent` to choose again. The other settings must survive that:
    // `de-DE` is reduced to `de`, and `openai/alloy` is split at the slash into provider and
    // voice.
    config.setVoice(
      ada.id,
      { voice: null, tempo: 1.2, fallback: 'openai/alloy', wish: { language: 'de-DE' } },
      'human',
    );
    const resolved = await voices.forAgent(ada);
    expect(resolved).toMatchObject({
      ...{ providerId: OWN, language: 'de', model: null, tempo: 1.2, pricePer1kChars: 0 },
      fallback: { providerId: 'openai', voice: 'alloy' },
    });
    expect(config.voice(ada.id)).toMatchObject({ provider: OWN, voice: resolved?.voice });
    expect(await voices.forAgent(ada)).toMatchObject({ voice: resolved?.voice });
  });

  it('is a different one while the provider of the fixed voice is not connected', async () => {
    const { voices, config, agents } = connected('Ada');
    const [ada] = agents as [Agent];
    await settled({ config }, agents);
    config.setVoice(ada.id, { provider: 'telnyx', voice: 'x', model: 'y' }, 'human');
    // The model `y` belongs to the Telnyx voice, so it must not be passed on to the other
    // provider.
    expect(await voices.forAgent(ada)).toMatchObject({ providerId: OWN, model: null });
    // The replacement holds for the call only. The agent's file keeps the fixed voice for when its
    // provider is connected again.
    expect(config.voice(ada.id)).toMatchObject({ provider: 'telnyx', voice: 'x' });
  });

  it('stays the one that a person chose while the daemon was still choosing', async () => {
    const { engine, voices, config, agents } = connected('Ada');
    const [ada] = agents as [Agent];
    const chosen = { provider: 'telnyx', voice: 'x' };
    // Deliberately without `settled`: the daemon has only just started to choose.
    config.setVoice(ada.id, chosen, 'human');
    // Without this wait the check could pass before the daemon had its chance to overwrite the
    // voice.
    await engine.newVoiceRunning;
    expect(config.voice(ada.id)).toMatchObject(chosen);

    config.setVoice(ada.id, { provider: null, voice: null }, 'human');
    // Not awaited yet, so that the person's choice below falls into the middle of it. The call
    // goes on with the voice it found, but must not store it over that choice.
    const call = voices.forAgent(ada);
    config.setVoice(ada.id, chosen, 'human');
    expect(await call).toMatchObject({ providerId: OWN });
    expect(config.voice(ada.id)).toMatchObject(chosen);
  });

  it('has a substitute from another provider', async () => {
    const { engine, voices, config, agents } = connected('Ada');
    const [ada] = agents as [Agent];
    await settled({ config }, agents);
    const current = (await voices.forAgent(ada))!;
    // The only connected provider is the one already in use, and a substitute has to come from
    // another.
    expect(await voices.fallbackFor(ada, current)).toBeNull();
    engine.speech.setKey(`sk-${'x'.repeat(20)}`);
    const substitute = { providerId: 'openai', pricePer1kChars: 0.015, language: 'de', fallback: null };
    expect(await voices.fallbackFor(ada, current)).toMatchObject(substitute);
    // A voice that the agent names as its fallback takes precedence over one chosen by the engine.
    const named = { ...current, fallback: { providerId: 'openai', voice: 'nova' } };
    expect(await voices.fallbackFor(ada, named)).toMatchObject({ ...substitute, voice: 'nova' });
  });

  it('does not wait for a provider that has stopped answering', async () => {
    const { voices, config, agents, clock } = connected('Ada');
    const [ada] = agents as [Agent];
    await settled({ config }, agents);
    config.setVoice(ada.id, { voice: null }, 'human');
    // One millisecond more than ten minutes, so the list that was loaded for the first choice is
    // out of date and the provider would be asked again.
    clock.now = new Date(clock.now.getTime() + 600_001);
    service.stalled.add('voices');
    // Measured in real time, because the engine's `clock` stands still unless a test moves it.
    const start = performance.now();
    expect(await voices.forAgent(ada)).toMatchObject({ providerId: OWN });
    expect(performance.now() - start).toBeLessThan(1_000);
  });
});

it('keeps the last list of a provider that fails, and asks it again each time', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { voices, clock } = connected();
  voices.setKey('telnyx', 'geheim');
  const load = vi.fn(async () => [{ id: 'x', name: 'X' }]);
  vi.spyOn(voices, 'provider').mockImplementation(() => ({ voices: load }) as never);
  const ids = async () => (await voices.lists.voices(['telnyx'])).map(({ id }) => id);
  // The second call starts after the first has ended, so the single load shows that the list was
  // kept, not that two calls shared one request.
  expect([await ids(), await ids()]).toEqual([['x'], ['x']]);
  expect(load).toHaveBeenCalledOnce();
  clock.now = new Date(clock.now.getTime() + 600_001);
  load.mockRejectedValue(new Error('Telnyx 500: kaputt'));
  // A failure does not renew the old list's ten minutes, so both calls ask again: 1 + 2 = 3 loads.
  expect([await ids(), await ids()]).toEqual([['x'], ['x']]);
  expect(load).toHaveBeenCalledTimes(3);
  expect(warn).toHaveBeenCalledWith('[norvd] Stimmen von telnyx nicht ladbar: Telnyx 500: kaputt');
  // A new key drops the list that was loaded with the old one. As loading still fails, nothing is
  // left to show.
  voices.setKey('telnyx', 'neu');
  expect(await ids()).toEqual([]);
  warn.mockRestore();
});
