/*
 * Checks when the CEO's chat offers a person to hand over approvals that they keep giving
 * themselves, and what accepting or dismissing the offer does. `deciding` extends the shared test
 * agent with `decide`, which posts mails and answers them as the owner, and `suggestions`, which
 * reads the offers back from the chat. Approvals go through `engine.tasks.decideApproval`, so the
 * offer arises as a consequence and is not requested directly. Time limits are tested by moving
 * the engine's clock or by rewriting a stored date.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { addCeoGrant, readCeoApprovals, updateCeoApprovals } from './settings.ts';
import { type AskingAgent, askingAgent } from './testing.ts';

const DAY_MS = 24 * 60 * 60_000;

interface Deciding extends AskingAgent {
  /** Lets the owner decide on this many mails of a task to one address. */
  decide(times: number, to?: string, decision?: 'approve' | 'reject'): void;
  suggestions(): CardOf<'trust-suggestion'>[];
}

function deciding(): Deciding {
  const asking = askingAgent();
  const { engine, mail, ceoChat } = asking;
  // All mails of `decide` belong to this one task, whose approvals the CEO could have given.
  // Otherwise they would not count.
  const task = asking.task();
  return {
    ...asking,
    decide: (times, to = 'a@firma.de', decision = 'approve') => {
      for (let n = 0; n < times; n += 1) {
        const { id } = mail(task.id, [to]);
        engine.tasks.decideApproval(id, { decision }, { kind: 'human', userId: OWNER_ID });
      }
    },
    // Includes offers that are already accepted or dismissed, so the length is the number of
    // offers ever posted.
    suggestions: () =>
      engine.store
        .messages(ceoChat.id)
        .flatMap(({ card }) => (card?.type === 'trust-suggestion' ? [card] : [])),
  };
}

test('five approvals of the same kind lead to an offer to let the CEO decide, at most once a day', () => {
  const { engine, agent, ceoChat, clock, decide, suggestions, eventsOf } = deciding();
  const { store } = engine;
  decide(4);
  // A mail to two domains has no single target. It neither adds to the four approvals for firma.de
  // nor interrupts them.
  decide(1, 'a@firma.de, b@andere.de');
  expect(suggestions()).toEqual([]);
  decide(1);
  const suggestion = {
    type: 'trust-suggestion',
    effect: 'communicate',
    target: 'firma.de',
    agentId: agent.id,
    text: 'Du hast die letzten 5 Mails an firma.de für Ada freigegeben.',
    status: 'open',
  };
  expect(suggestions()).toEqual([suggestion]);
  expect(eventsOf('chat.updated').at(-1)?.chat.id).toBe(ceoChat.id);

  decide(1);
  // Five approvals would be enough for zweite.de, but the day's only offer has already gone to
  // firma.de.
  decide(5, 'a@zweite.de');
  expect(suggestions()).toHaveLength(1);
  clock.now = new Date(clock.now.getTime() + DAY_MS);
  // The first offer is still open.
  decide(1);
  expect(suggestions()).toHaveLength(1);
  // The blocked offer for firma.de did not use up the new day, so the sixth approval for zweite.de
  // brings one.
  decide(1, 'a@zweite.de');
  expect(suggestions()).toMatchObject([{}, { target: 'zweite.de' }]);

  const [first] = store.messages(ceoChat.id);
  const messageId = first?.id ?? '';
  const mia = store.addUser('Mia');
  // Another user gets the same answer as for a message that does not exist.
  expect(() => engine.trust.decide(messageId, 'accept', mia)).toThrow('Kein Vorschlag gefunden');
  expect(engine.trust.decide(messageId, 'accept', OWNER_ID).card).toEqual({
    ...suggestion,
    status: 'accepted',
  });
  const { effects, grants } = readCeoApprovals(store);
  // Accepting grants just this target and agent. The CEO does not get the whole effect.
  expect(effects).toEqual([]);
  expect(grants).toMatchObject([{ effect: 'communicate', target: 'firma.de', agentId: agent.id }]);
  expect(eventsOf('ceoApprovals.updated')).toMatchObject([{ userId: OWNER_ID, ceoApprovals: { grants } }]);
  expect(() => engine.trust.decide(messageId, 'dismiss', OWNER_ID)).toThrow('schon entschieden');
});

test('approved invitations to appointments are not counted as mails', () => {
  const { engine, mail, task, decide, suggestions } = deciding();
  decide(4);
  const input = { to: undefined, attendees: ['a@firma.de'] };
  // An invitation has attendees but no recipient field, so it has no pattern and is not the fifth
  // approval.
  const { id } = mail(task().id, [], { tool: 'mcp__apps__calendar__create_event', input });
  engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  expect(suggestions()).toEqual([]);
});

test('mails that the CEO could not have decided lead to no offer', () => {
  const { engine, agent, mail, task, decide, suggestions } = deciding();
  decide(4);
  // Mails from a chat, from a colleague's task, and from a step of a mission.
  for (const taskId of [null, task({ delegatedBy: agent.id }).id, task({ delegatedBy: CEO_ID }).id]) {
    const { id } = mail(taskId, ['a@firma.de']);
    engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
    expect(suggestions()).toEqual([]);
  }
  // The three mails before were left out of the count without restarting it: 4 + 0 + 1 = 5.
  decide(1);
  expect(suggestions()).toHaveLength(1);
});

test('a dismissed offer is not repeated for thirty days, and a rejection restarts the count', () => {
  const { engine, agent, ceoChat, clock, decide, suggestions } = deciding();
  decide(4);
  decide(1, 'a@firma.de', 'reject');
  // Only approvals newer than the rejection count, so this makes four and not eight.
  decide(4);
  expect(suggestions()).toEqual([]);
  decide(1);
  const messageId = engine.store.messages(ceoChat.id).at(-1)?.id ?? '';
  engine.trust.decide(messageId, 'dismiss', OWNER_ID);
  expect(readCeoApprovals(engine.store).grants).toEqual([]);

  // Has to match the key that `CeoTrust` writes, with agent, effect and target joined by bars.
  const key = `trust:dismissed:${OWNER_ID}:${agent.id}|communicate|firma.de`;
  const said = Date.parse(engine.store.readSetting(key)?.value ?? '');
  clock.now = new Date(said + DAY_MS);
  decide(1);
  expect(suggestions()).toHaveLength(1);
  // The clock stands one day after the dismissal, so a date 29 days before it makes exactly 30
  // days, and the block ends. Moving the clock that far instead would push the approvals out of
  // the 14-day window.
  engine.store.writeSetting(key, new Date(said - 29 * DAY_MS).toISOString());
  decide(1);
  expect(suggestions()).toHaveLength(2);
});

test('approvals older than two weeks do not count', () => {
  const { clock, decide, suggestions } = deciding();
  // Moves only the engine's clock, from which the window is counted. The approvals below still
  // fall 15 days before it, one day too old.
  clock.now = new Date(clock.now.getTime() + 15 * DAY_MS);
  decide(6);
  expect(suggestions()).toEqual([]);
});

// Each case sets one condition that alone prevents the offer, although six approvals exceed the
// five needed.
test.each<[string, (test: Deciding) => void]>([
  [
    'the CEO decides all of it',
    ({ engine }) => void updateCeoApprovals(engine.store, OWNER_ID, { effects: ['communicate'] }),
  ],
  [
    'the CEO has the power for every agent',
    ({ engine }) => void addCeoGrant(engine.store, OWNER_ID, { effect: 'communicate', target: 'firma.de' }),
  ],
  ['the CEO is gone', ({ engine }) => void engine.store.archiveAgent(CEO_ID)],
  [
    "the person has put the CEO's chat away",
    ({ engine, ceoChat }) => void engine.store.updateNorvChat(ceoChat.id, { archived: true }),
  ],
  [
    'the CEO learns nothing of the agent',
    ({ engine, agent }) => engine.store.setAgentIncognito(agent.id, true),
  ],
])('nothing is offered when %s', (_when, arrange) => {
  const test = deciding();
  // Has to come before the approvals, because an offer posted at the fifth would remain in the
  // chat.
  arrange(test);
  test.decide(6);
  expect(test.suggestions()).toEqual([]);
});
