/*
 * Checks the note that tells an agent what a person changed in a call before approving it: first
 * its text, which changedInput derives from two versions of the arguments, then its way to the
 * agent. Tools wrapped by the same watch put a pending note in front of an answer. If no answer
 * carries it, it is kept for the task's next run or the chat's next turn. The tests of this path
 * start a call without awaiting it, decide its card and only then read the answer.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { agentWithTasks, MAIL, SEND } from '#services/tasks/check/testing.ts';
import { workingChat } from '../chat-tools/testing.ts';
import { approvalTool } from './approval-tool.ts';
import { changedInput } from './changed-input.ts';
import { UnreadNews } from './unread-news.ts';

const CHANGED = 'Der Nutzer hat vor der Freigabe geändert:';

test('the note has the new price at the end of a long paragraph', () => {
  // The repeated sentence puts 870 characters before the price, all in one line. A short cut of
  // the quoted line would lose exactly the part that changed.
  const body = (price: string) => `${'Wir liefern alles frei Haus. '.repeat(30)}Preis: ${price}`;
  expect(changedInput({ body: body('1.200 €') }, { body: body('1.500 €') })).toContain('Preis: 1.500 €');
});

test('the note names each changed field, and of a long text only the changed lines', () => {
  const letter = ['Guten Tag,', 'das Angebot über 2.000 EUR.', 'Gruß'];
  const before = {
    to: 'alt@weber.example',
    subject: 'Angebot',
    body: letter.join('\n'),
    cc: ['bo@firma.example'],
  };
  // The subject is equal and must not appear, cc is missing and counts as removed, and the body
  // gains one line between two that stay.
  const after = {
    to: 'neu@weber.example',
    subject: 'Angebot',
    body: [...letter.slice(0, 2), 'Es gilt bis „31. Januar“ <b>.', 'Gruß'].join('\n'),
  };
  // The copy is another object with equal values, so the comparison must go by content.
  expect(changedInput(before, { ...before })).toBeNull();
  // Quotation marks and angle brackets inside a value are replaced by similar characters, so the
  // value can't end its own quotation or form a tag.
  expect(changedInput(before, after)?.split('\n')).toEqual([
    CHANGED,
    '- to: „neu@weber.example“ (statt „alt@weber.example“)',
    '- body:',
    '  neu: „Es gilt bis ‚31. Januar‘ ‹b›.“',
    '- cc: entfernt (war „bo@firma.example“)',
  ]);
});

test('of a list of payments, the note quotes the whole payments that were changed', () => {
  const payments = ['Huth', 'Krause', 'Abt'].map((payee) => ({ payee, amount: 95 }));
  // Huth stays and is not quoted, Krause changes from 95 to 900.5, and Abt is gone. Each payment
  // is compared as one line, so a changed amount shows up as an old and a new payment, both with
  // the payee.
  const after = [payments[0], { payee: 'Krause', amount: 900.5 }];
  expect(changedInput({ payments }, { payments: after })?.split('\n')).toEqual([
    CHANGED,
    '- payments:',
    expect.stringMatching(/^ {2}entfernt: .*Krause.*95/),
    expect.stringMatching(/^ {2}entfernt: .*Abt/),
    expect.stringMatching(/^ {2}neu: .*Krause.*900\.5/),
  ]);
});

test('the note says that a payment was taken out that stood in the list twice', () => {
  const huth = { payee: 'Huth', amount: 95 };
  // Huth is still in the new list, so checking only for presence would find no difference. The
  // lines are compared by how often they occur: two before, one after, one removed.
  expect(changedInput({ payments: [huth, huth] }, { payments: [huth] })).toMatch(/\n {2}entfernt: .*Huth/);
});

test('the note also reaches a model that is shown only structured content', async () => {
  const news = new UnreadNews();
  const tool = news.watch({
    ...{ name: 'lesen', description: '', inputSchema: {} },
    handler: async () => {
      // The change is reported while the call is still running, so this same answer has to carry
      // it.
      news.changed('Geändert', () => ({ text: '', onTold: () => {} }));
      return { content: [], structuredContent: { sent: true } };
    },
  });
  // The structured content is turned into a text after the note and is no longer sent separately,
  // because a model that reads only that field would miss the note.
  expect(await tool.handler({}, { signal: new AbortController().signal })).toEqual({
    content: ['Geändert', '{"sent":true}'].map((text) => ({ type: 'text', text })),
  });
});

/** A tool of the daemon that asks for an approval, and the one with which the harness asks. */
function tools(check: (input: unknown) => Promise<string>, watch: (tool: McpToolDef) => McpToolDef) {
  // All three tools go through the caller's watch, so a change made during one call can be told in
  // the answer of another.
  const own = watch({ name: 'senden', description: '', inputSchema: {}, handler: check });
  const other = watch({ name: 'suchen', description: '', inputSchema: {}, handler: async () => 'Gefunden.' });
  const asked = watch(
    approvalTool(async (_tool, input) => {
      // The verdict is ignored and the answer allows in any case, so this tool only suits tests
      // that approve.
      await check(input);
      return { behavior: 'allow', updatedInput: {} };
    }),
  );
  const call = async ({ handler }: McpToolDef, input: Record<string, unknown> = {}) =>
    handler(input, { signal: new AbortController().signal });
  return {
    own: (input: Record<string, unknown>) => call(own, input),
    other: () => call(other),
    harness: (input: Record<string, unknown>) => call(asked, { tool_name: 'Bash', input }),
  };
}

const edited = { ...MAIL, body: 'Guten Tag, gültig bis 31. Januar' };
const note = `${CHANGED}\n- body: „Guten Tag, gültig bis 31. Januar“ (statt „Guten Tag“)`;
/** Apart from the call's answer, the note names the action. */
const laterNote = `Zur Aktion „Mail an ada@firma.de: Angebot“: ${note}`;

test('in a task, the answer of the call or the next one tells what was changed, or else the next run', async () => {
  const { store, task, decide } = agentWithTasks();
  const { id, run, check, card } = task();
  const send = async (input: unknown) =>
    (await check(SEND, input)).behavior === 'allow' ? 'sent' : 'denied';
  const { own, other, harness } = tools(send, (tool) => run.news.watch(tool));
  // The setting that holds the note for the task's next run until an answer has told it.
  const waiting = () => store.readSetting(`task:budget-prompts:${id}`)?.value ?? '';

  // The call waits for the decision, so awaiting it before decide would never end.
  const sent = own(MAIL);
  decide(await card(), { input: edited });
  expect(await sent).toBe(`${note}\n\nsent`);
  expect(waiting()).not.toContain(CHANGED);

  const ran = harness(MAIL);
  decide(await card(), { input: edited });
  // The harness gets its answer as plain JSON without the note, which therefore stays pending.
  expect(await ran).toBe('{"behavior":"allow","updatedInput":{}}');
  expect(waiting()).toContain(CHANGED);
  // The calls run one after the other: the first answer takes the note, the second is plain
  // because a note is told once.
  expect([await other(), await other()]).toEqual([`${laterNote}\n\nGefunden.`, 'Gefunden.']);
  expect(waiting()).not.toContain(CHANGED);
});

test('in a chat, the next turn tells it if no other answer did, and no turn starts for it', async () => {
  const { engine, agent, gate, chat, check, card, prompts } = workingChat();
  engine.store.updateAgent(agent.id, { connectors: ['Mail'] });
  const send = async (input: unknown) =>
    (await check(SEND, input)).behavior === 'allow' ? 'sent' : 'denied';
  const { harness, other } = tools(send, (tool) => gate.news.watch(tool));
  const ran = harness(MAIL);
  // The card is posted while the call is running, so the lookup is repeated until it exists.
  const { message } = await vi.waitFor(() => card('approval'));
  const decision = { decision: 'approve', input: edited } as const;
  engine.tasks.decideApproval(message.id, decision, { kind: 'human', userId: OWNER_ID });
  await ran;
  expect(engine.chatRun.untoldCards(chat.id)).toMatchObject({ text: laterNote, entries: [] });
  engine.waiting.offer();
  // Gives a turn that was wrongly started the chance to show up before prompts is checked.
  await new Promise(setImmediate);
  expect(prompts).toEqual([]);
  expect(await other()).toBe(`${laterNote}\n\nGefunden.`);
  // The answer above has told the note, so nothing is left for the next turn.
  expect(engine.chatRun.untoldCards(chat.id).text).toBe('');
});

test('an agent whose run has ended before the answer learns what was sent in its words', async () => {
  const { engine, agent, gate, chat, check, card } = workingChat();
  engine.store.updateAgent(agent.id, { connectors: ['Mail'] });
  const stop = new AbortController();
  const send = async (input: unknown) => {
    await check(SEND, input);
    // Ends the run after the approval but before the tool returns, so the answer can no longer
    // count as read.
    stop.abort();
    return 'sent';
  };
  const own = gate.news.watch({ name: 'senden', description: '', inputSchema: {}, handler: send });
  const sent = own.handler(MAIL, { signal: stop.signal });
  const { message } = await vi.waitFor(() => card('approval'));
  const decision = { decision: 'approve', input: edited } as const;
  engine.tasks.decideApproval(message.id, decision, { kind: 'human', userId: OWNER_ID });
  await sent;
  const { text } = engine.chatRun.untoldCards(chat.id);
  // The next turn must learn both that something about the action is unknown and which wording the
  // person approved.
  expect(text).toContain('ist nicht bekannt');
  expect(text).toContain(note);
});
