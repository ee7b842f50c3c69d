/*
 * Checks that a new agent's voice is saved beside its wish, and follows the voices card from
 * posting to done or dismissed. Each test gets its own engine from `speaking`, whose stubs make
 * voice names predictable. The card tests post with `voicesBulkCard`, act with `applyVoices`, and
 * read the result from the cards and the agents' config.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testEngine } from '../testing.ts';
import { createAgent } from './agents.ts';
import { archiveAgent } from './archive-agent.ts';
import { applyVoices } from './voices.ts';

/** Creates these agents and a connected provider that has a voice for each of them. */
function speaking(...names: string[]) {
  const test = testEngine();
  const { engine } = test;
  const { store } = engine;
  const provider = { id: 'klang', name: 'Klang', kind: 'catalog', connected: true } as const;
  const agents = names.map((name) => createAgent(engine, { name, role: 'Rechnet' }).agent);
  // Code that reads `engine.voices` from here on gets these stubs. `bulkProposal` lists all agents
  // created above, even archived ones or those with a voice, so the selection stays the same
  // between calls.
  Object.assign(engine.voices, {
    status: () => ({ provider: [provider], default: null, language: 'de' }),
    forProposal: async (name: string) => ({ id: `stimme-${name}`, name, provider: 'klang' }),
    bulkProposal: async () =>
      agents.map(({ id, name }) => {
        return {
          agentId: id,
          provider: 'klang',
          voice: `v-${name}`,
          voiceName: name,
          wish: { gender: 'female' as const },
        };
      }),
  });
  const chat = store.norvChat(null, OWNER_ID)!;
  return { ...test, store, agents, cards: () => store.messages(chat.id).map(({ card }) => card) };
}

it("stores a new agent's voice next to its wish", async () => {
  const { engine } = speaking();
  // The voice is chosen in the background, so the listener must be attached before the agent is
  // created. Updates that arrive before a voice is stored are ignored.
  const announced = new Promise((resolve) => {
    engine.bus.on('event', (event) => {
      if (event.type === 'agent.updated' && engine.config.voice(event.agent.id)?.voice) resolve(event);
    });
  });
  const { agent } = createAgent(engine, { name: 'Mia', role: 'Rechnet', voiceWish: { age: 'young' } });
  await announced;
  expect(engine.config.voice(agent.id)).toEqual({
    wish: { age: 'young' },
    provider: 'klang',
    voice: 'stimme-Mia',
  });
});

describe('the card with voices', () => {
  it('is posted once for the same selection, even if a replacement is requested', async () => {
    const { engine, cards } = speaking('Mia', 'Zoe');
    const [first, second] = await Promise.all([engine.voicesBulkCard(), engine.voicesBulkCard()]);
    expect(first?.text).toBe('Stimmen für 2 Agenten — hör rein und übernimm sie einzeln oder alle.');
    expect(second).toBeNull();
    await applyVoices(engine, first!.id, { dismiss: true });
    expect(await engine.voicesBulkCard()).toBeNull();

    // Replacing skips the check for open cards, but not the comparison with the stored selection.
    // With no card open and unchanged entries, both calls return null.
    const replacing = [engine.voicesBulkCard({ replace: true }), engine.voicesBulkCard({ replace: true })];
    // The card was dismissed, and the selection is still the same.
    expect(await Promise.all(replacing)).toEqual([null, null]);
    expect(cards()).toMatchObject([{ status: 'dismissed' }]);
  });

  it('is closed as done or dismissed when another language needs new voices', async () => {
    const { engine, agents, cards } = speaking('Mia', 'Zoe');
    const card = await engine.voicesBulkCard();
    await applyVoices(engine, card!.id, { agentIds: [agents[0]!.id] });
    // The first card has one voice applied, so it closes as done. The second call runs after the
    // first and closes that call's new card, which has none applied, as dismissed. Because a card
    // was open each time, the same selection may be posted again.
    await Promise.all([engine.voicesBulkCard({ replace: true }), engine.voicesBulkCard({ replace: true })]);
    expect(cards()).toMatchObject([
      { status: 'done', applied: [agents[0]!.id] },
      { status: 'dismissed', applied: [] },
      { status: 'open', applied: [] },
    ]);
  });

  it('gives the chosen agents their voices, and is done once no existing agent is left', async () => {
    const { engine, agents } = speaking('Mia', 'Zoe', 'Jon');
    const [mia, zoe, jon] = agents.map(({ id }) => id);
    const { id } = (await engine.voicesBulkCard())!;
    await archiveAgent(engine, jon!);
    expect(await applyVoices(engine, id, { agentIds: [zoe!] })).toMatchObject({
      card: { applied: [zoe], status: 'open' },
    });
    expect(engine.config.voice(zoe!)).toMatchObject({ provider: 'klang', voice: 'v-Zoe' });
    // An empty list chooses everyone left. Zoe is already applied and Jon is archived, so Mia
    // alone is added, and Jon does not keep the card open.
    expect(await applyVoices(engine, id, { agentIds: [] })).toMatchObject({
      card: { applied: [zoe, mia], status: 'done' },
    });
    const applying = async (messageId: string) => applyVoices(engine, messageId, {});
    await expect(applying(id)).rejects.toEqual(new HttpError(409, 'Schon erledigt'));
    await expect(applying('msg_none')).rejects.toEqual(new HttpError(404, 'Karte nicht gefunden'));
  });
});
