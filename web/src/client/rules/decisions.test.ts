/*
 * Checks how cards that ask for a decision appear in the inbox, in one-line summaries, at the
 * steps of a task and in a mission. Most cases wrap a card in a message and compare the resulting
 * order, label or match. The order in which messages and steps are created matters, because cases
 * that set no times rely on later records being newer.
 */
import { expect, test } from 'vitest';
import { cardSummary, showInNeedsYou } from '../../../../shared/src/messages/needs-you.ts';
import type { AgentProposal } from '../../../../shared/src/records/agent.ts';
import type {
  ApprovalCard,
  Card,
  MissionCheckCard,
  SkillProposalCard,
  TeamProposalCard,
} from '../../../../shared/src/records/cards.ts';
import type { Message } from '../../../../shared/src/records/message.ts';
import type { MissionView } from '../../../../shared/src/records/mission.ts';
import { aChat, aMessage, anAgent, aStep } from '../../../../test/fakes/records.ts';
import {
  decidedCardMark,
  insteadPlaceholder,
  missionMarkers,
  stepDecisionMarks,
  taskDecisionMessage,
} from './decisions.ts';
import { chatNeedsYouItems, needsYouSender, sortNeedsYou } from './needs-you.ts';

/**
 * By default this is an open approval of tsk_1 titled "Mail senden". The step cases below depend
 * on that task and title to find their card.
 */
const approval = (fields: Partial<ApprovalCard> = {}): ApprovalCard => ({
  type: 'approval',
  approvalId: 'apr_1',
  taskId: 'tsk_1',
  effect: 'communicate',
  title: 'Mail senden',
  tool: 'send_mail',
  input: {},
  preview: { kind: 'text', text: '' },
  reason: '',
  status: 'open',
  ...fields,
});
const signIn: Card = {
  type: 'sign-in',
  connectionId: 'con_1',
  name: 'Kalender',
  logo: null,
  reason: '',
  agents: [],
  status: 'open',
};
const remember: Card = {
  type: 'setting',
  agentId: '',
  kind: 'remember',
  scope: 'person',
  title: 'Trinkt Tee',
  rationale: '',
  taskId: null,
  status: 'open',
};
const withCard = (card: Card, fields: Partial<Message> = {}) => aMessage({ card, ...fields });

test('the inbox lists decisions, then proposals, then results, each with the newest first', () => {
  const text = aMessage();
  // `fresh` must be created after `old`, since both are decisions and only their age orders them.
  // The proposal is newer than `old` but still ranks below it.
  const [old, proposal, fresh] = [withCard(approval()), withCard(remember), withCard(signIn)];
  expect(sortNeedsYou([text, old, proposal, fresh])).toEqual([fresh, old, proposal, text]);
  expect(chatNeedsYouItems([text, proposal])).toEqual([proposal]);
  // The plain text is shown only when the second argument is true, whereas the open approval is
  // shown even without it.
  expect([showInNeedsYou(text, false), showInNeedsYou(text, true), showInNeedsYou(old, false)]).toEqual([
    false,
    true,
    true,
  ]);
});

test('the sender of an inbox item', () => {
  const agents = [anAgent({ id: 'agt_1', name: 'Marta' })];
  const chats = [
    aChat({ id: 'cht_round', type: 'group', title: 'Umzug' }),
    aChat({ id: 'cht_1', agentId: 'agt_1' }),
  ];
  // The agent of the message comes first, then the title of a round or the agent of the chat. A
  // chat that is not in the list falls back to the reception's name.
  const from = (fields: Partial<Message>) => needsYouSender(aMessage(fields), chats, agents);
  expect(from({ chatId: 'cht_round' })).toBe('Umzug');
  expect(from({ chatId: 'cht_round', agentId: 'agt_1' })).toBe('Marta');
  expect(from({ chatId: 'cht_1' })).toBe('Marta');
  expect(from({ chatId: 'cht_gone' })).toBe('Norvd');
});

test('one-line summaries of cards', () => {
  // The summary only counts agents and departments, so empty objects are enough as proposals. A
  // part with a count of zero is left out of the line.
  const team = (agents: number, departments: number): TeamProposalCard => ({
    type: 'team-proposal',
    proposals: Array.from({ length: agents }, () => ({}) as AgentProposal),
    departments: Array.from({ length: departments }, () => ({ key: 'new:1', name: 'x', parentId: null })),
    status: 'open',
  });
  const skills = (source: 'draft' | 'catalog', change = false): SkillProposalCard => ({
    type: 'skill-proposal',
    agentId: 'agt_1',
    items: [{ source, ref: '', name: 'Rechnung', description: '', agentIds: [] }],
    rationale: '',
    status: 'open',
    change,
  });
  const cases: [Card, string][] = [
    [team(2, 0), 'Neues Team: 2 Agenten'],
    [team(1, 1), 'Neues Team: 1 Agent, 1 Abteilung'],
    [team(0, 2), 'Neues Team: 2 Abteilungen'],
    [skills('draft'), 'Eigener Skill: Rechnung'],
    [skills('catalog'), 'Skills einrichten: Rechnung'],
    [skills('catalog', true), 'Skills ändern: Rechnung'],
    [signIn, 'Kalender: neu anmelden'],
  ];
  for (const [card, line] of cases) expect(cardSummary(withCard(card))).toBe(line);
  // The text has 201 characters and is cut to 120: the leading blank, which is kept, and 119
  // letters.
  expect(cardSummary(aMessage({ text: ` ${'x'.repeat(200)}` }))).toBe(` ${'x'.repeat(119)}`);
  expect(cardSummary(withCard({ type: 'task', taskId: 'tsk_1' }, { text: '' }))).toBe('Neu');
});

test('a message can replace an open decision, and the card shows how it was decided', () => {
  // The order matters for the slice below, which drops the open approval at the end. The sign-in
  // card that remains is open too, but offers no placeholder for the task.
  const messages = [withCard(signIn), withCard(approval({ status: 'approved' })), withCard(approval())];
  expect(insteadPlaceholder(messages, 'tsk_1')).toBe('Statt der Freigabe etwas anderes sagen …');
  expect(insteadPlaceholder(messages.slice(0, 2), 'tsk_1')).toBeUndefined();
  // The message returned is the one already approved, although an open approval follows it.
  expect(taskDecisionMessage(messages, 'tsk_1')).toBe(messages[1]);

  const takeover = { type: 'takeover', taskId: null, agentId: 'agt_1', reason: '', status: 'done' } as const;
  expect(decidedCardMark(approval({ status: 'rejected' }))).toEqual({ label: 'abgelehnt', tone: 'blocked' });
  // Text in `instead` changes the label of a rejected card, but an expired card stays expired even
  // with such a text.
  expect(decidedCardMark(approval({ status: 'rejected', instead: 'Nein, …' })).label).toBe(
    'stattdessen geschrieben',
  );
  expect(decidedCardMark(approval({ status: 'expired', instead: 'x' })).label).toBe('verfallen');
  expect(decidedCardMark(takeover)).toEqual({ label: 'zurückgegeben', tone: 'done' });
});

test('each waiting step is matched to a card of its own', () => {
  // These cards are created before the steps, as a step only matches a card that is not newer than
  // itself.
  const cards = [withCard(approval({ status: 'approved' })), withCard(approval()), withCard(approval())];
  // The part before the dash equals the title of the card. This is how a step finds its approval,
  // and all that remains of the summary once nothing is waiting.
  const waiting = { taskId: 'tsk_1', decision: 'waiting', summary: 'Mail senden — wartet auf Anna' } as const;
  const [early, late, lonely] = [
    aStep(waiting),
    aStep(waiting),
    aStep({ ...waiting, summary: 'Kaufen — x' }),
  ];
  // Added after the steps on purpose: its title fits the last step, but its age does not.
  cards.push(withCard(approval({ title: 'Kaufen' })));

  // Three cards fit the two mail steps. The expected marks belong to the two newer, open cards, so
  // the older approved one must not be given to the first step.
  const marks = stepDecisionMarks([early, late, lonely, aStep()], cards, false);
  const open = { summary: waiting.summary, mark: { label: 'Freigabe', tone: 'waiting' } };
  expect(marks.get(early.id)).toEqual(open);
  expect(marks.get(late.id)).toEqual(open);
  // The only matching card is newer than the step and belongs to a later one.
  expect(marks.get(lonely.id)).toEqual({ summary: 'Kaufen — x' });

  const first = stepDecisionMarks([early], cards.slice(0, 1), true).get(early.id);
  expect(first).toEqual({ summary: 'Mail senden', mark: { label: 'freigegeben', tone: 'done' } });
  // Without a card, the state of the task decides. If it waits, the step keeps its open mark,
  // otherwise only the shortened summary is left.
  const noCard = (taskWaiting: boolean) => stepDecisionMarks([early], [], taskWaiting).get(early.id);
  expect(noCard(true)).toEqual(open);
  expect(noCard(false)).toEqual({ summary: 'Mail senden' });
});

test('open cards of a mission are shown at their steps', () => {
  const check = (missionId: string): MissionCheckCard => ({
    type: 'mission-check',
    missionId,
    kind: 'checkpoint',
    stepId: 'stp_1',
    goal: '',
    title: '',
    text: '',
    status: 'open',
  });
  // The second step is dropped, so the open approval of its task must not produce a marker.
  const steps = [
    { id: 'stp_1', taskId: 'tsk_1', status: 'running' },
    { id: 'stp_2', taskId: 'tsk_2', status: 'dropped' },
  ];
  const mission = { id: 'msn_1', steps } as MissionView;
  const messages = [
    withCard(check('msn_1')),
    withCard(check('msn_2')),
    withCard(approval()),
    withCard(approval({ taskId: 'tsk_2' })),
    withCard(approval({ status: 'approved' })),
  ];
  // Two of five messages remain. The others belong to another mission, to the dropped step or to
  // an approval already given. The check names its step itself, while the approval reaches stp_1
  // through its task tsk_1.
  expect(missionMarkers(mission, messages)).toEqual([
    { word: 'Weiter so?', messageId: messages[0]?.id, stepId: 'stp_1' },
    { word: 'Freigabe', messageId: messages[2]?.id, taskId: 'tsk_1', stepId: 'stp_1' },
  ]);
});
