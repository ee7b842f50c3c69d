/*
 * Tests how a round proposal travels from the agent's tool call to a card and from there to a
 * group chat, or is refused on the way. Each test starts with a fresh scene, in which `propose`
 * runs the tool's handler and returns its German answer, while `card` and `decide` work on the
 * newest proposal in Paula's chat. A proposal therefore has to be made before a decision. Rounds
 * and agents' posts come from the real engine code on a test engine, so tests wait for `whenIdle`
 * before they read what the agents wrote.
 */
import type { RoundDecision } from '@norv/shared/api/cards';
import type { CardOf } from '@norv/shared/records/cards';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, expect, it } from 'vitest';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import { testAgent, testProject } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { testEngine } from '#engine/testing.ts';

/**
 * Valid arguments that each test overrides in part. They name no lead and no project, so these
 * stay optional.
 */
const VALUES = { title: 'Messe', members: ['Emil'], reason: 'Zwei Fächer', kickoff: 'Emil, was meinst du?' };

let scene: ReturnType<typeof proposing>;
beforeEach(() => {
  scene = proposing();
});

function proposing() {
  const test = testEngine();
  const { engine } = test;
  const { store, roundProposals } = engine;
  const paula = testAgent(store, { name: 'Paula' });
  const emil = testAgent(store, { name: 'Emil' }).agent;
  const ida = testAgent(store, { name: 'Ida Berg' }).agent;
  const ceo = testAgent(store, { id: CEO_ID, name: 'CEO', level: 'L0' }).agent;
  const conversation = store.newNorvChat(CEO_ID, OWNER_ID).chat;
  // By default Paula proposes in her own chat, in a run that was not triggered from outside.
  const tool = (agent = paula.agent, chat = paula.chat, external = false) =>
    roundProposals.tool(agent, chat, { external, team: store.colleaguesFor(OWNER_ID) });
  return {
    ...test,
    store,
    paula,
    emil,
    ida,
    ceo,
    conversation,
    tool,
    propose: async (args: object, ...by: Parameters<typeof tool>) =>
      String(await tool(...by).handler({ ...VALUES, ...args }, { signal: new AbortController().signal })),
    /** The newest proposal. */
    card: (chatId = paula.chat.id) => {
      // Without a proposal, the id is empty and the card is undefined, in spite of the cast. The
      // refusal tests rely on this.
      const message = store.messages(chatId).findLast(({ card }) => card?.type === 'round-proposal');
      return { messageId: message?.id ?? '', card: message?.card as CardOf<'round-proposal'> };
    },
    // Looks up the card at the time of the call, so a second call after a decision meets the same
    // card, now with its new status.
    decide: (decision: RoundDecision) => roundProposals.decide(scene.card().messageId, decision),
    rounds: () => store.chats(OWNER_ID).filter(({ type }) => type === 'group'),
  };
}

it('becomes a card, also when colleagues are given by name, mention or id', async () => {
  const { store, propose, card, paula, emil, ida } = scene;
  const projectId = testProject(store, 'prj_messe');
  const args = {
    title: ' Messe  Mai ',
    members: ['@emil', ida.id, 'Emil'],
    lead: 'IDA BERG',
    project: projectId,
  };
  expect(await propose(args, paula.agent, paula.chat, true)).toMatch(
    /^Vorschlag liegt dem Nutzer als Karte vor/,
  );
  expect(card().card).toEqual({
    type: 'round-proposal',
    agentId: paula.agent.id,
    title: 'Messe Mai',
    members: [paula.agent.id, emil.id, ida.id],
    leadId: ida.id,
    reason: 'Zwei Fächer',
    kickoff: 'Emil, was meinst du?',
    projectId,
    status: 'open',
    external: true,
  });
  // Titles are compared in normalized form with the person's open cards, so a different case does
  // not make a second proposal.
  expect(await propose({ title: 'MESSE mai' })).toBe('Liegt dem Nutzer schon als Vorschlag vor.');
});

it('is refused while two colleagues have the name of a member', async () => {
  const { store, propose, card, paula, emil } = scene;
  // With two agents called Emil, the name no longer decides, neither for members nor for the lead.
  // Their ids still do.
  const other = testAgent(store, { name: 'Emil' }).agent;
  expect(await propose({})).toMatch(/^Es gibt zwei: Emil \(.*\)\. Ruf erneut mit der id auf\.$/);
  await propose({ members: [emil.id, other.id], lead: other.id });
  expect(card().card).toMatchObject({ members: [paula.agent.id, emil.id, other.id], leadId: other.id });
});

// Each refusal leaves the chat without a card. 'paula' is the proposer herself, so the set of
// members keeps one entry, which is below the minimum of two.
it.each([
  [{ title: ' ' }, 'title fehlt — ein kurzer Titel für die Runde.'],
  [{ reason: null }, 'reason fehlt — ein Satz, warum eine Runde.'],
  [{ members: 'Emil' }, 'Eine Runde braucht mindestens einen Kollegen neben dir.'],
  [{ members: ['paula'] }, 'Eine Runde braucht mindestens einen Kollegen neben dir.'],
  [{ members: ['Emil', 'Bert', 7] }, 'Nicht gefunden: Bert, 7. Agenten: Paula, Emil, Ida Berg.'],
  [{ lead: 'Ida Berg' }, 'Die Leitung muss Mitglied der Runde sein: Paula, Emil.'],
  [{ project: 'Mond' }, 'Projekt „Mond“ gibt es nicht. Projekte: keine.'],
])('is refused with %o', async (args, answer) => {
  expect(await scene.propose(args)).toBe(answer);
  expect(scene.card().card).toBeUndefined();
});

it('by the CEO needs two other agents', async () => {
  const { ceo, conversation, propose } = scene;
  const proposeAsCeo = (args: object) => propose(args, ceo, conversation);
  // The CEO is not added as a member, so Emil alone makes one agent of the required two. The name
  // 'CEO' is unknown because the list of colleagues leaves the CEO out.
  expect(await proposeAsCeo({})).toBe('Eine Runde braucht mindestens zwei Agenten (ohne dich).');
  expect(await proposeAsCeo({ members: ['CEO', 'Emil'] })).toMatch(/^Nicht gefunden: CEO\./);
  expect(await proposeAsCeo({ members: ['Paula', 'Emil'] })).toMatch(/^Vorschlag liegt/);
});

it("creates one round, in which the agent's topic is the first message", async () => {
  const { engine, store, propose, decide, card, rounds, paula, emil, ida } = scene;
  await propose({});
  // A blank title falls back to the card's 'Messe'. All values then equal the proposed ones, so
  // `changed` is not set.
  const decided = decide({ decision: 'create', title: '  ' });
  // No `await` lies between the two decisions, as with a double click. The first has already
  // stored the status 'created'.
  expect(() => decide({ decision: 'create' })).toThrow('Vorschlag wurde schon entschieden');
  await whenIdle(engine);
  const [round, ...others] = rounds();
  expect(others).toEqual([]);
  expect(decided).toMatchObject({ card: { status: 'created', title: 'Messe', targetChatId: round?.id } });
  expect(decided.card).not.toHaveProperty('changed');
  expect(store.messages(round?.id ?? '').filter(({ author }) => author === 'agent')).toMatchObject([
    { agentId: paula.agent.id, text: 'Emil, was meinst du?' },
    { agentId: emil.id },
  ]);

  // The title 'Messe' can be proposed again, because the first card is no longer open.
  await propose({ lead: 'Emil' }, paula.agent, paula.chat, true);
  // The unknown id is dropped, and null removes the proposed lead, whereas a missing `leadId`
  // would keep Emil. Paula is no member now, but her kickoff still opens the round because she
  // exists.
  decide({ decision: 'create', title: 'Stand', members: [emil.id, ida.id, 'agt_gone'], leadId: null });
  const edited = card().card;
  expect(edited).toMatchObject({ changed: true, title: 'Stand', members: [emil.id, ida.id], leadId: null });
  const cycle = store.lastCycle(edited.targetChatId ?? '');
  expect(engine.groups.passes.external.has(cycle?.id ?? '')).toBe(true);
  await whenIdle(engine);
});

it('stays open when the round cannot be created, and can be rejected', async () => {
  const { store, propose, decide, card, rounds, emil, eventsOf } = scene;
  await propose({});
  const before = eventsOf('chat.updated').length;
  // Leaves Paula as the only agent. With the person that makes two participants, so creating the
  // round throws and the card keeps its status.
  store.archiveAgent(emil.id);
  expect(() => decide({ decision: 'create' })).toThrow('Eine Runde braucht mindestens drei Teilnehmer');
  expect(card().card.status).toBe('open');
  expect([rounds(), eventsOf('chat.updated').length]).toEqual([[], before]);
  expect(decide({ decision: 'reject' }).card).toMatchObject({ status: 'rejected' });
});

it('has a tool description that lists the agents last, where a harness may cut it', () => {
  const { store, tool } = scene;
  for (let i = 0; i < 80; i++) testAgent(store, { name: `Agent ${i}`, role: 'Rolle <b> „x“' });
  const { description } = tool();
  // The list begins at least 500 characters before the limit, so the first names survive a cut.
  expect(description.indexOf('Agenten: Paula (Rechnet), Emil')).toBeLessThan(MAX_TOOL_DESCRIPTION - 500);
  expect(description).not.toMatch(/CEO|<b>/);
});
