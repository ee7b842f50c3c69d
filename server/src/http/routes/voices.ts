/*
 * Answers HTTP requests for speech recognition, for the voice settings that all agents share, and
 * for the voice of a single agent. Changes to the shared settings are left to the owner and answer
 * with the new status. A new language, key or custom provider also sets off proposals for voices,
 * which run in the background so that the answer does not wait for them. An agent's own voice is
 * read and changed through its config instead.
 */
import { fields } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { readAgentVoice, setAgentVoice } from '#services/config/editing.ts';
import { readVoiceWish, wishFrom } from '#services/voice/wishes.ts';
import { ownerOnly } from '../access/index.ts';
import { field, number, picked, SHORTENED, text } from '../body.ts';
import type { Route } from '../router.ts';
import { API_KEY } from './harness.ts';

/** Speech recognition and agents' voices. */
export function register(route: Route, engine: Engine): void {
  registerSpeech(route, engine);
  registerVoiceSettings(route, engine);
  registerVoices(route, engine);
  registerAgentVoice(route, engine);
}

function registerSpeech(route: Route, engine: Engine): void {
  const { store, speech } = engine;

  route('GET', '/api/speech', () => speech.status());

  route('PUT', '/api/speech/key', ({ body, user }) => {
    ownerOnly(user);
    // A key of nothing but spaces becomes null, which removes the stored key. The same value
    // decides which of the two audit entries is written.
    const key = text(body, 'key', API_KEY).trim() || null;
    speech.setKey(key);
    // The entry says that a key was set or removed, but does not contain the key.
    store.audit('human', key ? 'speech.key' : 'speech.key_removed', null, {});
    return speech.status();
  });
}

/** The owner's settings for voices. A new provider or language may need new voices for all agents. */
function registerVoiceSettings(route: Route, engine: Engine): void {
  const { store, voices } = engine;

  route('GET', '/api/voices', () => voices.status());

  route('GET', '/api/voices/languages', () => voices.languages());

  route('PUT', '/api/voices/language', ({ body, user }) => {
    ownerOnly(user);
    const language = text(body, 'language');
    voices.setLanguage(language);
    store.audit('human', 'voice.language', language, {});
    // Only a new language asks for a replacement. A new key or custom provider calls this without
    // options.
    proposeVoices(engine, { replace: true });
    return voices.status();
  });

  route('PUT', '/api/voices/default', ({ body, user }) => {
    ownerOnly(user);
    // An empty text is passed on as null, so the service does not have to treat it as the name of
    // a voice.
    voices.setDefault(text(body, 'default') || null);
    return voices.status();
  });

  route('POST', '/api/voices/custom', ({ body, user }) => {
    ownerOnly(user);
    // Saved before the audit entry and the proposals, so if saving throws, neither of them
    // happens.
    voices.saveCustom(fields(body));
    store.audit('human', 'voice.custom_provider', text(body, 'name'), {});
    proposeVoices(engine);
    return voices.status();
  });

  route('PUT', '/api/voices/:provider/key', ({ params, body, user }) => {
    ownerOnly(user);
    const key = text(body, 'key', API_KEY).trim() || null;
    voices.setKey(params.provider, key);
    store.audit('human', key ? 'voice.key' : 'voice.key_removed', params.provider, {});
    // A removed key makes no new voices available, so nothing is proposed then.
    if (key) proposeVoices(engine);
    return voices.status();
  });
}

function registerVoices(route: Route, engine: Engine): void {
  const { voices } = engine;

  route('GET', '/api/voices/:provider/list', ({ params }) => voices.voices(params.provider));

  route('POST', '/api/voices/preview', async ({ body }) => {
    // A tempo of 0 becomes 1 as well as a missing one, because || replaces both.
    const tempo = number(body, 'tempo') || 1;
    const sound = await voices.preview(
      text(body, 'provider'),
      text(body, 'voice'),
      text(body, 'text', SHORTENED),
      tempo,
    );
    // JSON cannot hold raw bytes, so the sound is sent as base64, which turns every 3 bytes into 4
    // characters.
    return { pcm: Buffer.from(sound).toString('base64') };
  });

  route('POST', '/api/voices/for-proposal', async ({ body }) => {
    const name = text(body, 'name');
    // A usable wish in the body wins, and the role is not even read then. Otherwise the wish is
    // made from the name and role. It is part of the answer, so the caller learns which one was
    // used.
    const wish = readVoiceWish(field(body, 'wish')) ?? wishFrom(name, text(body, 'role'));
    return { wish, voice: await voices.forProposal(name, wish) };
  });
}

/** The voice of an agent, which everybody who sees the agent can change. */
function registerAgentVoice(route: Route, engine: Engine): void {
  const { config, voices } = engine;

  route('GET', '/api/agents/:id/voice', async ({ params }) => {
    const { id, name, role } = mustAgent(engine, params.id);
    const own = readAgentVoice(config, id);
    // The agent's own settings come last in the object, so a stored wish replaces the one made
    // from the name and role. The config in the answer contains only what is stored, without the
    // derived wish.
    return { config: own, proposals: await voices.proposals(id, { wish: wishFrom(name, role), ...own }) };
  });

  route('PUT', '/api/agents/:id/voice', ({ params, body }) => {
    const { id } = mustAgent(engine, params.id);
    // Only these fields can be changed. Those that the body leaves out keep their stored value,
    // and null for the wish removes it, so a page can send a single field.
    const patch = picked(body, 'provider', 'voice', 'model', 'tempo', 'fallback', 'wish');
    return setAgentVoice(config, id, patch, 'human');
  });
}

/** Proposes voices in the background. Failures are not logged, because providers may repeat the refused key in them. */
function proposeVoices(engine: Engine, options?: { replace?: boolean }): void {
  // The promise is not awaited, so the route answers at once. Without the catch, a failure would
  // be an unhandled rejection, which by default can end the Node process.
  engine.voicesBulkCard(options).catch(() => {});
}

/**
 * Returns the agent, so callers can use its name and role without a check for a missing one.
 */
function mustAgent({ store }: Engine, agentId: string) {
  const agent = store.agent(agentId);
  if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
  return agent;
}
