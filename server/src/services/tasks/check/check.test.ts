/*
 * Runs tool calls through the real approval check of a task and compares the answer the agent gets
 * with the stored card, the steps and the queued runs. `agentWithTasks` supplies one engine with
 * its store, and each `task()` from it gives a task with its own run, so tests can share
 * permissions between tasks or keep them apart. The usual path is to start a call without awaiting
 * it, await its card, decide that card, and await the call last; awaiting the call first would
 * block, since it hangs on the decision. With `waitMs: 1` the wait ends at once instead, which
 * leaves the card open, pauses the run and makes any later decision a late one.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout } from 'node:timers/promises';
import type { ComputerUseLevel } from '@norv/shared/computer-use/settings';
import type { Level } from '@norv/shared/records/agent';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import { putMessage, testAgent, testVault } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { updateCeoApprovals } from '#services/approval/ceo/settings.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { reportInterruptedActions } from '../cards/outcome.ts';
import { NO_CARD_YET, PAUSE, STOPPED } from '../cards/texts.ts';
import { addTaskMessage } from '../create.ts';
import { promptsForRun } from '../prompts.ts';
import type { CheckPreset, TaskFlags } from '../types.ts';
import { accessRequest } from './access.ts';
import { agentWithTasks, MAIL, SEND } from './testing.ts';

/**
 * Lies far after any time a test gives a task, so a message created then counts as words the agent
 * has not read yet.
 */
const LATER = '2999-01-01T00:00:00Z';
const CLICK = 'mcp__browser__browser_click';
const APP_TOOL = 'mcp__apps__notion__update';
/**
 * Builds what `checkGateway` passes for an app tool: a ready classification and the rule. The
 * effect stays the same, so the rule is the one thing that differs between the tests that use it.
 */
const change = (rule: CheckPreset['rule']): CheckPreset => ({
  classification: { effect: 'modify-external', title: 'Seite ändern', preview: { kind: 'text', text: '' } },
  rule,
});

describe('a card', () => {
  // The decision comes from inside the `message.new` event, which is the earliest moment possible.
  // If the card were emitted before its wait was registered, nobody would be there to take the
  // decision, and it would be handled as a late approval that queues a run. The empty `queued`
  // proves that the waiting call itself took it.
  test('is emitted once its wait is registered, and the approved version runs once', async () => {
    const { engine, task, decide, queued } = agentWithTasks();
    const { check, card, stored, steps } = task();
    const edited = { ...MAIL, body: 'Hallo Ada' };
    const edits = [edited];
    // Answers the first card alone: `edits` holds one entry, `pop` empties it, and the listener
    // then ignores the second card, which the test rejects by hand.
    engine.bus.on('event', (event) => {
      if (event.type === 'message.new' && edits.length) decide(event.message, { input: edits.pop() });
    });
    expect(await check(SEND, MAIL)).toEqual({ behavior: 'allow', updatedInput: edited, approved: true });
    expect(queued).toEqual([]);
    expect(stored()).toMatchObject({ status: 'running', step: 'arbeitet weiter' });
    expect(steps()).toEqual([expect.stringMatching(/ — wartet auf Freigabe \(Mitteilen\)$/)]);

    // The same input asks again, because the first approval was used up by the call it allowed.
    const second = check(SEND, MAIL);
    const message = await card();
    expect(stored()).toMatchObject({
      status: 'waiting',
      step: `wartet auf deine Freigabe: ${message.card.title}`,
    });
    decide(message, { decision: 'reject', rationale: 'zu früh' });
    expect(await second).toEqual({
      behavior: 'deny',
      message: 'Der Nutzer hat abgelehnt: zu früh Führe diese Aktion nicht aus.',
      rejected: true,
    });
  });

  // An approved card without a result stands for an action that may or may not have run. At the
  // next start it gets the outcome `unknown`, and the next run reads that notice before the new
  // text, so that the agent does not simply repeat the action.
  test('says that the outcome is unknown if the daemon ended during the action, and tells the next run', async () => {
    const { engine, store, task, decide } = agentWithTasks();
    const { id, check, card } = task();
    const call = check(SEND, MAIL);
    const message = decide(await card());
    expect(await call).toMatchObject({ behavior: 'allow' });
    reportInterruptedActions(engine);
    expect(store.message(message.id)?.card).toMatchObject({ status: 'approved', outcome: 'unknown' });
    const prompts = promptsForRun(store, id, { from: 'norv', text: 'Mach weiter.' });
    expect(prompts).toMatchObject([
      { text: expect.stringContaining('nicht bekannt') },
      { text: 'Mach weiter.' },
    ]);
  });

  // `decide` settles the wait of the first call, but that call continues in a later microtask. The
  // second call runs synchronously up to the earlier approvals and so takes the approval first.
  // When the first call wakes, it finds the approval used and has to ask again, which is the card
  // that is rejected here.
  test('allows only one of two calls that arrive at the same moment', async () => {
    const { task, decide } = agentWithTasks();
    const { check, card } = task();
    const first = check(SEND, MAIL);
    decide(await card());
    expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
    decide(await card(), { decision: 'reject' });
    expect(await first).toMatchObject({ behavior: 'deny' });
  });

  // Three equal calls produce two cards. The first call is aborted and leaves its card open, and
  // the third call adopts that card instead of posting another.
  test('is taken over by the equal call of the next run, and is emitted only once', async () => {
    const { store, task, decide, eventsOf, queued } = agentWithTasks();
    const { id, check, card } = task();
    const stop = new AbortController();
    const first = check(SEND, MAIL, undefined, stop.signal);
    const { id: messageId } = await card();
    const alike = check(SEND, MAIL);
    // A card that a live call still waits for is not shared: the equal call gets its own.
    // Otherwise one decision would have to answer two calls.
    expect(store.openCardsForTask(id)).toHaveLength(2);
    decide(await card(), { decision: 'reject' });
    await alike;
    // Aborting ends the call but not its card. Only now has the card nobody waiting for it, so the
    // next equal call can take it over.
    stop.abort();
    await first;
    const again = check(SEND, MAIL);
    expect(store.openCardsForTask(id).map((open) => open.id)).toEqual([messageId]);
    decide(await card());
    expect(await again).toMatchObject({ behavior: 'allow' });
    expect([eventsOf('message.new').length, queued]).toEqual([2, []]);
  });

  // After the timeout the first call merely returns the pause text, so that the agent can finish
  // its turn. A further call shows that it carries on regardless, and the run is cancelled. Even a
  // harmless tool counts, because the pause is checked before the call is classified.
  test('stays open after a timeout, and any further call ends the run', async () => {
    const { task } = agentWithTasks({ daemonOptions: { waitMs: 1 } });
    const { check, card, cancel, run, steps } = task();
    const paused = { behavior: 'deny', message: PAUSE };
    expect(await check(SEND, MAIL)).toEqual(paused);
    expect(cancel).not.toHaveBeenCalled();
    expect([await check('WebSearch', {}), await check('WebSearch', {})]).toEqual([paused, paused]);
    // Two calls came after the pause, yet the run is cancelled once; the second of them must not
    // trigger it again.
    expect(cancel).toHaveBeenCalledOnce();
    expect(run.pauseEnforced).toBe(true);
    expect(steps()).toHaveLength(2);
    expect((await card()).card.status).toBe('open');
  });

  // Calls `a` and `b` belong to one model message, so the model asked for `b` before it could read
  // the timeout of `a`. Ending the run for `b` would punish a call that ignored nothing. `c` comes
  // from the next message, after the pause text was readable, and ends the run.
  test('does not end the run with a call that the model requested before it read of the timeout', async () => {
    const { task } = agentWithTasks({ daemonOptions: { waitMs: 1 } });
    const { check, cancel, run } = task();
    const answers: unknown[] = [];
    const send = run.news.watch({
      name: 'send',
      description: '',
      inputSchema: {},
      handler: async ({ subject }) => {
        answers.push(await check(SEND, { ...MAIL, subject }));
        return '';
      },
    });
    const { signal } = new AbortController();
    const messages = { a: 'first', b: 'first', c: 'second' };
    for (const [id, messageId] of Object.entries(messages)) {
      // The event ties the call id to its model message and has to come before the handler, which
      // knows just the id. The id also serves as subject, so the three inputs differ and none
      // counts as a repeat of another.
      run.news.event({ type: 'toolStart', name: 'send', id, messageId });
      await send.handler({ subject: id }, { signal, toolUseId: id });
      expect(cancel).toHaveBeenCalledTimes(id === 'c' ? 1 : 0);
    }
    const [first, second] = answers;
    expect(first).toEqual({ behavior: 'deny', message: PAUSE });
    expect(second).toEqual({ behavior: 'deny', message: `${PAUSE} ${NO_CARD_YET}` });
  });

  // The secret sits at the end of a long path, where shortening a title can cut through it.
  // Masking after the cut would no longer recognise the remainder, so the text has to be masked
  // first. The test therefore searches for the fragment `xxxx` and not for the whole secret. The
  // allowed input still holds the real value.
  test('shows no part of a secret, even if its title is cut there', async () => {
    const { store, task, decide, events } = agentWithTasks({ agent: { level: 'L0' } });
    const secret = `geheim/${'x'.repeat(20)}`;
    testVault(store, { [OWNER_ID]: secret });
    const { check, card, run } = task();
    const input = { file_path: `${run.runDir}/${secret}`, content: secret };
    const result = check('Write', input);
    decide(await card(), { scope: 'task' });
    expect(await result).toMatchObject({ behavior: 'allow', updatedInput: input });
    // Allowed by the permission for this task, without a card. The call is repeated so that the
    // events of this path are searched for the secret too.
    await check('Write', input);
    expect(JSON.stringify(events)).not.toContain('xxxx');
  });
});

test('an action that is held back for later words brings the corrected file that came with them', async () => {
  const { engine, store, chat, task } = agentWithTasks();
  const { run, check } = task();
  // Lets a few milliseconds pass, so that the message gets a later time than the task; with equal
  // times it might not count as added afterwards.
  await setTimeout(5);
  const { id } = store.addMessage({ chatId: chat.id, author: 'human', text: 'Nimm dieses' });
  engine.attachments.bind([await upload(engine, chat.id, 'Angebot.pdf', 'berichtigt')], id);
  // The refusal names the words and the path of the file together, and the file already lies in
  // the run directory when the agent reads it. Otherwise the agent would redo the action with the
  // old version.
  expect(await check(SEND, MAIL)).toMatchObject({
    message: expect.stringMatching(
      /Nimm dieses[\s\S]*- attachments\/Angebot\.pdf [\s\S]*lief deshalb noch nicht/,
    ),
  });
  expect(readFileSync(join(run.runDir, 'attachments/Angebot.pdf'), 'utf8')).toBe('berichtigt');
});

// The messages have the seconds 1, 2 and 3, and the one of second 2 is passed on to the task. The
// first call returns that message alone. The second call returns the other two: second 1 lies
// before the passed-on message and is marked as older, second 3 lies after it and is not. Without
// the mark, an outdated remark would read like a new instruction.
test('words from before the message that was passed on to the task are marked as older', async () => {
  const { tasks, store, agent, chat, task } = agentWithTasks();
  const { id, check } = task();
  const write = (text: string, second: number) =>
    putMessage(store, chat.id, { text, created: `2999-01-01T00:00:0${second}.000Z` });
  write('Klingt es so besser?', 1);
  const messageId = write('Nimm diesen', 2);
  write('Halt!', 3);
  tasks.continueFromChat(id, { agentId: agent.id, chatId: chat.id, messageId });
  expect(await check(SEND, MAIL)).toMatchObject({ message: expect.stringContaining('„Nimm diesen“') });
  expect(await check(SEND, MAIL)).toMatchObject({
    message: expect.stringMatching(/\n- \[Älter als [^\]]*\] Klingt es so besser\?\n- Halt!\n/),
  });
});

describe('a late approval', () => {
  // The approval is found by the input that was asked for, while the input that runs is the
  // person's edited one. A call with another recipient therefore gets its own card and leaves the
  // approval untouched, and the original input then runs as `edited`. Repeating it asks again,
  // since the approval is used.
  test('queues one run, and runs with its edits for the approved action only, once', async () => {
    const { task, queued } = agentWithTasks({ daemonOptions: { waitMs: 1 } });
    const mail = task();
    const edited = { ...MAIL, body: 'Hallo Ada' };
    await mail.decideLate(SEND, MAIL, { input: edited });
    expect(queued).toEqual([
      expect.stringMatching(
        /^Der Nutzer hat freigegeben: .* \(mit Änderungen\)\. Führe die Aktion jetzt mit/,
      ),
    ]);
    expect(queued[0]).toContain(`Freigegebene Eingabe für ${SEND}: ${JSON.stringify(edited)}`);
    expect(await mail.check(SEND, { to: ['eve@fremd.de'] })).toMatchObject({ message: PAUSE });
    // The call with the other recipient timed out and paused the run. While the flag is set, the
    // check answers before it looks for approvals, so the test clears it as a new run would.
    mail.run.paused = false;
    expect(await mail.check(SEND, MAIL)).toMatchObject({ updatedInput: edited });
    expect(await mail.check(SEND, MAIL)).toMatchObject({ message: PAUSE });
  });

  // A payment approval lasts one day and a mail approval three. For the payment the clock moves 23
  // hours, which is still valid, and then 25 hours in a second task, which is not; for the mail it
  // is 71 and 73 hours.
  test.each([
    ['mcp__claude_ai_Mail__pay_invoice', { payee: 'Krause', amount: 950 }, 1],
    [SEND, MAIL, 3],
  ])(
    'of %s with %j is valid for %i days, after which the person is asked anew',
    async (tool, input, days) => {
      const { clock, store, task } = agentWithTasks();
      const after = (hours: number) => {
        clock.now = new Date(clock.now.getTime() + hours * 3_600_000);
      };
      const prompt = task();
      await prompt.decideLate(tool, input);
      after(days * 24 - 1);
      expect(await prompt.check(tool, input)).toMatchObject({ behavior: 'allow', approved: true });

      // A fresh task, approved at the already advanced time. Its approval ages by the second step
      // of the clock alone, so the first step does not count towards its limit.
      const late = task();
      await late.decideLate(tool, input);
      // Reads the approval before the next call, because that call marks it as skipped and it
      // would no longer be listed as approved.
      const [old] = store.taskApprovals(late.id, tool, 'approved');
      after(days * 24 + 1);
      // Not awaited, since the call now waits for a card that nobody decides.
      void late.check(tool, input);
      expect((await late.card()).card).toMatchObject({ status: 'open' });
      expect(store.message(old?.messageId ?? '')?.card).toMatchObject({ outcome: 'skipped' });
    },
  );

  // The person's edit moved the target to a path that is blocked, so the approved version is
  // refused. The approval has to be spent all the same: if it stayed, each repeated call would
  // find it and be refused again, and the person would never get a new card.
  test('is used up even if the approved version is blocked by then', async () => {
    const { task } = agentWithTasks({ agent: { level: 'L0' } });
    const writer = task();
    const input = { file_path: `${writer.run.runDir}/a.txt`, content: 'x' };
    await writer.decideLate('Write', input, { input: { ...input, file_path: '/etc/passwd' } });
    expect(await writer.check('Write', input)).toMatchObject({
      message: expect.stringMatching(/^Nicht erlaubt/),
    });
    void writer.check('Write', input);
    await writer.card();
  });

  // The card shows the masked content, so the approved text is `TOKEN=•••`. An identical call runs
  // with its own unmasked input. The second call adds a line break, so it is no longer the
  // approved one; it gets a new card and is not replaced by the stored text, which would put `•••`
  // into the file.
  test('never writes the placeholder of a masked secret into a file', async () => {
    const { store, task } = agentWithTasks({ agent: { level: 'L0' } });
    testVault(store, { [OWNER_ID]: 'geheim-4711' });
    const writer = task();
    const input = { file_path: `${writer.run.runDir}/.env`, content: 'TOKEN=geheim-4711' };
    await writer.decideLate('Write', input);
    expect(await writer.check('Write', input)).toMatchObject({ updatedInput: input });

    await writer.decideLate('Write', input);
    void writer.check('Write', { ...input, content: 'TOKEN=geheim-4711\n' });
    expect((await writer.card()).card.input.content).toBe('TOKEN=•••\n');
  });

  test('keeps the signature of a link in a changed version, and notes if the link itself was changed', async () => {
    const { store, task } = agentWithTasks();
    store.ownSignature = () => true;
    const mail = task();
    // A signature of `…` is how the link looks in the version the person edits, since the card
    // does not show the real one.
    const link = (name: string, signature: string) =>
      `[Datei](https://files.example/${name}?X-Amz-Signature=${signature})`;
    const input = { ...MAIL, body: `Hallo ${link('a.pdf', 'ab'.repeat(32))}` };
    await mail.decideLate(SEND, input);
    expect(await mail.check(SEND, input)).toMatchObject({ updatedInput: input });

    // The person changes the words around the link but not the link. The address up to the
    // signature still matches the original, so `…` is turned back into the real 64 characters.
    await mail.decideLate(SEND, input, { input: { ...input, body: `Liebe Ada, ${link('a.pdf', '…')}!` } });
    const updatedInput = { ...input, body: `Liebe Ada, ${link('a.pdf', 'ab'.repeat(32))}!` };
    expect(await mail.check(SEND, input)).toMatchObject({ updatedInput });
    expect(mail.steps().at(-1)).toMatch(/\(freigegeben\)$/);

    // The link now leads to `b.pdf`, and the signature of `a.pdf` does not fit it. The placeholder
    // cannot be restored, so the step records that the link in this version is not valid.
    await mail.decideLate(SEND, input, { input: { ...input, body: link('b.pdf', '…') } });
    await mail.check(SEND, input);
    expect(mail.steps().at(-1)).toMatch(
      /\(freigegeben; Signatur geschwärzt — Link in dieser Fassung ungültig\)$/,
    );
  });

  // Leaves the key `name` out entirely if no name is given, so those rows test a field that has
  // nothing but its target to identify it.
  const field = (target: string, name?: string, value = 'Ada') => ({
    fields: [{ ...(name && { name }), target, value }],
  });
  const FILL = 'mcp__browser__browser_fill_form';
  // A target such as `e1` can change between two calls for the same element, so the described
  // element or the field name decides whether it is the same action. `Kaufen` at `e9` runs on the
  // approval for `Kaufen` at `e1`, but `Löschen` asks again. Without a description there is
  // nothing to compare, and the person is asked. A changed value such as `Eve` is another action
  // too.
  test.each([
    [CLICK, { element: 'Kaufen', target: 'e1' }, { element: 'Kaufen', target: 'e9' }, 'runs'],
    [CLICK, { element: 'Kaufen', target: 'e1' }, { element: 'Löschen', target: 'e9' }, 'asks again'],
    [CLICK, { target: 'e1' }, { target: 'e9' }, 'asks again'],
    [FILL, field('e1', 'Name'), field('e9', 'Name'), 'runs'],
    [FILL, field('e1', 'Name'), field('e9', 'Name', 'Eve'), 'asks again'],
    [FILL, field('e1'), field('e9'), 'asks again'],
    ['mcp__norv__announce', { title: 'Buchen', wording: 'Zug' }, { title: 'Kauf', wording: 'Zug' }, 'stored'],
  ])('of %s %j, called again with %j, %s', async (tool, approved, again, effect) => {
    const browsing = agentWithTasks({ agent: { level: 'L0' }, daemonOptions: { waitMs: 1 } }).task();
    await browsing.decideLate(tool, approved);
    // For `runs` the new input goes through, because its target `e9` is the current one. For
    // `stored` the approved input replaces the new one, so the announcement keeps the title
    // `Buchen`.
    const updatedInput = effect === 'runs' ? again : approved;
    expect(await browsing.check(tool, again)).toMatchObject(
      effect === 'asks again' ? { message: PAUSE } : { updatedInput },
    );
  });
});

describe('the level', () => {
  // The lowest level among the agent, the delegating colleague and the chain decides. With `by:
  // 'L3', via: 'L0'` the L3 agent counts as L0 and has to ask for a mail. The flags `external`,
  // `call` and `handBack` lead to a card although the agent's own level would allow the action.
  test.each<[TaskFlags & { by?: Level | 'gone'; via?: Level }, 'mail' | 'change', boolean]>([
    [{}, 'mail', false],
    [{ external: true }, 'mail', true],
    [{ call: true }, 'mail', true],
    [{ call: true }, 'change', true],
    [{ handBack: true }, 'change', true],
    [{ by: 'L1' }, 'mail', true],
    [{ by: 'L2' }, 'change', false],
    [{ by: 'gone' }, 'change', true],
    [{ by: 'L3', via: 'L0' }, 'mail', true],
    [{ via: 'L1' }, 'change', true],
    [{ via: 'L3' }, 'mail', false],
  ])('of an L3 agent in a task %j, for a %s, asks: %s', async ({ by, via, ...flags }, action, asks) => {
    const { store, tasks, task } = agentWithTasks({ agent: { level: 'L3' }, daemonOptions: { waitMs: 1 } });
    const colleague = by && testAgent(store, { name: 'Ben', level: by === 'gone' ? 'L3' : by }).agent.id;
    const chain = via && [testAgent(store, { name: 'Cem', level: via }).agent.id];
    const { id, check } = task({ ...flags, ...(chain && { chain }), delegatedBy: colleague });
    // The task is created with an existing colleague at L3, and the lookup returns an unknown id
    // afterwards. A delegator that cannot be found must not count as no limit, so the call asks.
    if (by === 'gone') vi.spyOn(store, 'taskDelegator').mockReturnValue('agt_gone');
    const result = await (action === 'mail' ? check(SEND, MAIL) : check(APP_TOOL, {}, change('default')));
    // The open card is compared as well, because `deny` alone could also mean that the action was
    // blocked without asking the person.
    expect([result.behavior, tasks.hasOpenCards(id)]).toEqual(asks ? ['deny', true] : ['allow', false]);
  });
});

describe('remembered permissions', () => {
  // The permission is bound to this stretch of work and not to the task id. Once the task is done
  // it is gone, and setting the status back to `running` does not revive it.
  test('"for this task" ends with the task, also if a message continues it later', async () => {
    const { tasks, task, decide } = agentWithTasks();
    const { id, check, card } = task();
    const first = check(SEND, MAIL);
    decide(await card(), { scope: 'task' });
    await first;
    tasks.setStatus(id, 'done');
    tasks.setStatus(id, 'running');
    void check(SEND, MAIL);
    expect((await card()).card.status).toBe('open');
  });

  // The grant was given for the order as it stood. Spoken words change that order, so the next
  // call first returns them to the agent and the call after it needs a new card.
  test('"for this task" applies only to that task, and ends when spoken words are added to it', async () => {
    const { tasks, task, decide, agent, chat } = agentWithTasks();
    const [own, other] = [task(), task()];
    const first = own.check(SEND, MAIL);
    decide(await own.card(), { scope: 'task' });
    await first;
    expect(await own.check(SEND, MAIL)).toMatchObject({ behavior: 'allow', approved: true });
    expect(own.steps().at(-1)).toMatch(/\(für diesen Auftrag erlaubt\)$/);
    void other.check(SEND, MAIL);
    await other.card();

    const utterance = {
      key: 'u1',
      runId: 'run_1',
      question: 'Auch an Bo',
      startedAt: '2999-01-01T00:00:00Z',
    };
    tasks.continueFromCall(own.id, { agentId: agent.id, chatId: chat.id, utterance });
    expect(await own.check(SEND, MAIL)).toMatchObject({
      instead: true,
      message: expect.stringMatching(/^Der Nutzer ergänzt: „Auch an Bo“ \(gesprochen.*lief deshalb nicht/s),
    });
    void own.check(SEND, MAIL);
    await own.card();
  });

  // Reading does not consume the words, because they matter for actions that leave the task. The
  // first mail is held back with them, and the second runs, since the agent has read them by then.
  test('words in the chat that has ordered the task hold back its next action outside once', async () => {
    const { store, task, chat } = agentWithTasks({ agent: { level: 'L3' } });
    const { check } = task();
    putMessage(store, chat.id, { text: 'Keine Rechnung schicken!', created: LATER });
    expect(await check('Read', { file_path: 'rechnung.txt' })).toMatchObject({ behavior: 'allow' });
    expect(await check(SEND, MAIL)).toMatchObject({
      instead: true,
      message: expect.stringMatching(/\n- Keine Rechnung schicken!\n.*lief deshalb noch nicht/),
    });
    expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
  });

  test('the agent of a step takes up all words for it, because nobody else works on it', async () => {
    const { engine, store, task, chat } = agentWithTasks({ agent: { level: 'L3' } });
    const { check } = task();
    // The mocked lookup is all that makes this task a step of a mission; the changed wording of
    // the note depends on it.
    vi.spyOn(engine.missions, 'stepOfTask').mockReturnValue({ missionId: 'mis_1', stepId: 'stp_1' });
    putMessage(store, chat.id, { text: 'Eine zweite Mail an Bo!', created: LATER });
    const message = expect.stringContaining('etwas an diesem Schritt, gilt das auch');
    expect(await check(SEND, MAIL)).toMatchObject({ instead: true, message });
  });

  // The person refuses in words and then approves the card. The words must reach the agent before
  // the approval takes effect, but they do not cancel it: the next call still runs on it. In the
  // first case the waiting call returns the words itself, in the second the next call does.
  test.each(['while its call waits', 'after its run'])(
    'an approval that is given %s is used only after the agent has read a refusal in words',
    async (when) => {
      const isWaiting = when === 'while its call waits';
      const { store, task, chat, decide } = agentWithTasks({
        daemonOptions: { waitMs: isWaiting ? 60_000 : 1 },
      });
      const { check, card, run } = task();
      const first = check(SEND, MAIL);
      if (!isWaiting) expect(await first).toEqual({ behavior: 'deny', message: PAUSE });
      run.paused = false;
      const asked = await card();
      // The message has exactly the time of the card, the closest case: words from that same
      // moment still count as unread.
      putMessage(store, chat.id, { text: 'Nein, nicht schicken!', created: asked.created });
      decide(asked);
      const refused = isWaiting ? first : check(SEND, MAIL);
      expect(await refused).toMatchObject({ message: expect.stringContaining('- Nein, nicht schicken!') });
      expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow', approved: true });
    },
  );

  // Each permission is first shown to work for an ordinary task, so the later refusal comes from
  // `external` and not from a permission that never matched. The card offers no `always`; the
  // check reads the same list of scopes before it applies a grant or a trust rule.
  test.each(['always', 'trust rule', 'catalog rule'])(
    '%s does not count for an external task',
    async (kind) => {
      const { engine, store, task, agent } = agentWithTasks();
      if (kind === 'always') store.addGrant(agent.id, SEND, 'Mail');
      if (kind === 'trust rule')
        engine.approvalRules.create(OWNER_ID, { action: 'trust', target: 'firma.de' });
      const call = ({ check }: ReturnType<typeof task>) =>
        kind === 'catalog rule' ? check(APP_TOOL, {}, change('allow')) : check(SEND, MAIL);
      expect(await call(task())).toMatchObject({ behavior: 'allow' });

      const external = task({ external: true });
      expect(await call(external)).toEqual({ behavior: 'deny', message: PAUSE });
      expect((await external.card()).card.grant?.scopes).toEqual(['once', 'task']);
    },
  );

  test.each(['grant', 'trust rule'])(
    'a lasting %s does not count at L0, and its card offers none',
    async (kind) => {
      const { engine, store, task, agent } = agentWithTasks();
      if (kind === 'grant') store.addGrant(agent.id, SEND, 'Mail');
      else engine.approvalRules.create(OWNER_ID, { action: 'trust', target: 'firma.de' });
      const { check, card } = task();
      expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
      // Lowers the level after the permission has worked once, in the same run. The next call has
      // to notice, so the level cannot be remembered from the start of the run.
      store.updateAgent(agent.id, { level: 'L0' });
      void check(SEND, MAIL);
      expect((await card()).card.grant?.scopes).toEqual(['once', 'task']);
    },
  );

  // The rule limits the scopes to `once`. The lookup of remembered permissions needs the scope
  // `task` before it searches at all, so the stored grant is not even considered.
  test('"always ask" overrules the level and a grant, and its card offers no lasting permission', async () => {
    const { store, task, agent } = agentWithTasks({ agent: { level: 'L3' } });
    store.addGrant(agent.id, APP_TOOL, 'Notion');
    const { check, card } = task();
    void check(APP_TOOL, {}, change('ask'));
    expect((await card()).card.grant?.scopes).toEqual(['once']);
  });
});

// Taking up the supplements marks them as read, so a call that cannot pass them on must be refused
// before that. The reserved name is checked first and the abort comes before the supplements.
// `WebSearch` then receives them, and its repetition runs.
test('a call with a reserved tool name and an aborted call leave the supplements for the next call', async () => {
  const { store, tasks, task, agent, chat } = agentWithTasks();
  const { id, check } = task();
  const messageId = putMessage(store, chat.id, { text: 'Nur 2026', created: '2999-01-01T00:00:00Z' });
  tasks.continueFromChat(id, { agentId: agent.id, chatId: chat.id, messageId });
  expect(await check('result', {})).toMatchObject({ message: expect.stringContaining('Werkzeugnamen') });
  expect(store.steps(id).at(-1)).toMatchObject({ tool: 'agent:result', decision: 'blocked' });
  expect(await check(SEND, MAIL, undefined, AbortSignal.abort())).toEqual({
    behavior: 'deny',
    message: STOPPED,
  });
  expect(await check('WebSearch', {})).toMatchObject({ instead: true });
  expect(await check('WebSearch', {})).toMatchObject({ behavior: 'allow' });
});

test('with a shell, a rewritten skill is blocked and a command on the Mac folders always asks', async () => {
  const { engine, task } = agentWithTasks({ agent: { level: 'L3' } });
  engine.macFoldersFor = () => [{ id: 'downloads', host: '/Users/a/Downloads', mount: '/mnt/Mac-Downloads' }];
  const working = task();
  const { check, card } = working;
  working.run.containerShell = true;
  expect(await check('Skill', { skill: 'norv:report' })).toMatchObject({
    message: 'Nicht erlaubt: Skills mit eigenen Rechten gibt es in Norvd nicht.',
  });
  expect(await check('Bash', { command: 'ls' })).toMatchObject({ behavior: 'allow' });
  // The folder overrules the level: the plain `ls` before it ran without a card. The scope `once`
  // means that the next such command asks again.
  void check('Bash', { command: 'ls ~/Mac-Downloads' });
  expect((await card()).card).toMatchObject({
    reason: expect.stringContaining('Mac-Ordner'),
    grant: { scopes: ['once'] },
  });
  // The agent describes the same command in other words each time.
  await working.decideLate('Bash', { command: 'ls ~/Mac-Downloads/a', description: 'Zeigt a' });
  working.run.containerShell = true;
  const again = { command: 'ls ~/Mac-Downloads/a', description: 'Listet a auf' };
  // The approval is matched by the command, and the call runs with its own input, including the
  // new description.
  expect(await check('Bash', again)).toMatchObject({ updatedInput: again });
});

test("on a node, a skill is blocked if the node's copy was rewritten", async () => {
  const computer = new FakeComputers();
  const { engine, task } = agentWithTasks({ agent: { level: 'L3' } });
  Object.assign(engine, { computer });
  // The local copy passes the comparison for the whole test, so the refusal at the end can come
  // only from the node's copy.
  engine.tasks.skillUntouched = () => true;
  const { run, check } = task();
  run.containerShell = true;
  expect(await check('Skill', { skill: 'norv:report' })).toMatchObject({ behavior: 'allow' });
  // From here on the run's computer is on a node. The copy placed there carries `allowed-tools` in
  // its header, which would give the skill rights of its own.
  computer.onNodes.set(run.computerKey, 'MacBook');
  const copy = join(run.runDir, '.norv-skills/skills/report/SKILL.md');
  computer.nodeFiles.set(copy, Buffer.from('---\nname: report\nallowed-tools: Bash\n---\nText'));
  expect(await check('Skill', { skill: 'norv:report' })).toMatchObject({ behavior: 'deny' });
});

// The wait for the screen is an await during which another call may pause the run. The check
// therefore looks at the pause again after the hand-back; without that, the second case would be
// allowed.
test.each(['handed back', 'paused meanwhile'])(
  'a browser call waits for a screen that is %s',
  async (end) => {
    const computers = new FakeComputers();
    const { engine, task } = agentWithTasks({ agent: { level: 'L3' } });
    Object.assign(engine, { computer: computers });
    const { run, check, stored } = task();
    computers.takeOver(run.computerKey, OWNER_ID);
    const result = check(CLICK, { element: 'Weiter', target: 'e1' });
    expect(stored()).toMatchObject({ status: 'waiting', step: 'wartet: du steuerst gerade den Bildschirm' });
    run.paused = end === 'paused meanwhile';
    await computers.handBack(run.computerKey);
    expect(await result).toMatchObject(run.paused ? { message: PAUSE } : { behavior: 'allow' });
  },
);

describe('approvals by the CEO', () => {
  // Sets up the conditions for a review by the CEO: the agent exists, the person has enabled it
  // for the effect `communicate`, and the task was delegated by the CEO and comes from a message
  // of the person. The model approves unless a test replaces its answer.
  function withCeo() {
    const model = new MockAdapter(0);
    model.structured = () => ({ decision: 'approve', reason: 'Passt.' });
    const test = agentWithTasks({ runtime: model });
    const { store, chat } = test;
    testAgent(store, { id: CEO_ID, name: 'CEO' });
    updateCeoApprovals(store, OWNER_ID, { effects: ['communicate'] });
    const text = 'Schick ada@firma.de das Angebot';
    const origin = { chatId: chat.id, messageId: putMessage(store, chat.id, { text }), text };
    return { ...test, model, delegated: { delegatedBy: CEO_ID, origin } };
  }

  // The decision arrives while the call still waits, so it is returned directly. A queued run
  // would carry out the action a second time.
  test('decide the card of a task that the CEO delegated, without starting a second run', async () => {
    const { task, delegated, queued } = withCeo();
    expect(await task(delegated).check(SEND, MAIL)).toMatchObject({ behavior: 'allow', approved: true });
    expect(queued).toEqual([]);
  });

  test('have no effect if a person decides during the review', async () => {
    const { store, tasks, task, delegated, queued, model, decide } = withCeo();
    const { check, card } = task(delegated);
    const result = check(SEND, MAIL);
    const message = await card();
    // Replaces the model's answer before the review asks for it, so the person's rejection lands
    // between the question and the answer. The approval that follows is too late and must not
    // overwrite it.
    model.structured = () => {
      decide(message, { decision: 'reject' });
      return { decision: 'approve' };
    };
    expect(await result).toMatchObject({ behavior: 'deny' });
    const byCeo = { kind: 'ceo', agentId: CEO_ID, reason: '' } as const;
    expect(() => tasks.decideApproval(message.id, { decision: 'approve' }, byCeo)).toThrow(
      'schon entschieden',
    );
    expect(store.message(message.id)?.card).toMatchObject({
      status: 'rejected',
      decidedBy: { kind: 'human' },
    });
    expect(queued).toEqual([]);
  });

  // Each row changes one condition of a setup that would otherwise be reviewed, so every row shows
  // on its own that the card is left to the person.
  test.each([
    { external: true },
    { call: true },
    { handBack: true },
    { chain: [CEO_ID] },
    { origin: undefined },
    { level: 'L0' as const },
  ])(
    'are not requested for a task with %j',
    async ({ level = 'L1', ...values }: TaskFlags & { level?: Level }) => {
      const { store, task, delegated, agent } = withCeo();
      store.updateAgent(agent.id, { level });
      // `values` is spread last, so `origin: undefined` really removes the origin from the
      // delegated task.
      const { check, card } = task({ ...delegated, ...values });
      void check(SEND, MAIL);
      const { approvalId } = (await card()).card;
      // Gives a review that was started in the background one turn to leave its trace; read
      // earlier, the setting could be empty in either case.
      await nextTurn();
      expect(store.readSetting(`approval:ceo:${approvalId}`)).toBeNull();
    },
  );
});

describe("a card that asks for access to the person's computer", () => {
  const signal = new AbortController().signal;
  const MAIL_APP = { kind: 'app', value: 'Mail' } as const;

  // The card stands for access and not for the click. If it were stored as an approved click, the
  // next click would be replaced by the card's empty input. Therefore no approval is found for the
  // tool, and the repeated request succeeds through the access of this task, while the agent's
  // access outside the task has no app.
  test('grants the app for this task when it is approved late, and does not replace the next call', async () => {
    const { engine, store, tasks, task, decide, agent } = agentWithTasks({
      computerUse: { level: 'operate' },
      daemonOptions: { waitMs: 1 },
    });
    const { id, run, card } = task();
    expect(await accessRequest(engine, run, MAIL_APP, 'click', signal)).toBe(false);
    const message = await card();
    expect(message.card).toMatchObject({ title: 'Ada möchte die App „Mail“ bedienen', input: {} });
    decide(message);
    expect(store.taskApprovals(id, 'mcp__computer_use__click', 'approved')).toEqual([]);
    expect(await accessRequest(engine, run, MAIL_APP, 'click', signal)).toBe(true);
    expect(tasks.computerAccess(agent, null).apps).toEqual([]);
  });

  test('changes the settings, outside a transaction, when it is approved with "always"', async () => {
    const { engine, store, task, decide, agent } = agentWithTasks({
      computerUse: { autonomy: 'autopilot' },
    });
    const changes: unknown[] = [];
    // Records whether a transaction is open at the moment of the change. The lasting permission
    // lives in the computer settings, so no grant may appear beside it.
    engine.setComputerUse = (_id, person, patch) => {
      changes.push([person, patch, store.db.inTransaction]);
      return agent;
    };
    const { run, card } = task();
    const answer = accessRequest(engine, run, { kind: 'level', value: 'operate' }, 'click', signal);
    const message = await card();
    expect(JSON.stringify(message.card.preview)).not.toContain('Senden');
    decide(message, { scope: 'always' });
    expect(await answer).toBe(true);
    expect(changes).toEqual([[OWNER_ID, { computerUse: 'operate' }, false]]);
    expect(store.grants(agent.id)).toEqual([]);
  });

  test('grants access for one task until the person switches the computer off', async () => {
    // The object is kept and changed later in the test, which acts like the person changing the
    // setting while the task runs.
    const computerUse: { level: ComputerUseLevel } = { level: 'see' };
    const { engine, tasks, task, decide, agent } = agentWithTasks({ computerUse });
    const { id, run, card } = task();
    const grantOperating = async () => {
      const answer = accessRequest(engine, run, { kind: 'level', value: 'operate' }, 'click', signal);
      decide(await card());
      return answer;
    };
    const levelNow = () => tasks.computerAccess(agent, id).level;
    await grantOperating();
    expect(levelNow()).toBe('operate');
    // Switching off ends the access granted before, although the task continues. A new card
    // approved after that counts again, because that decision is younger than the switch.
    computerUse.level = 'off';
    expect(levelNow()).toBe('off');
    expect(await grantOperating()).toBe(true);
    expect(levelNow()).toBe('operate');
  });

  // Title and risk name the requested folder, so the person sees exactly what an approval opens.
  test('asks for the folder that a script writes to', async () => {
    const { engine, task, decide } = agentWithTasks({ computerUse: { level: 'full' } });
    const { run, card } = task();
    const answer = accessRequest(engine, run, { kind: 'dir', value: '~/Norv' }, 'automation', signal);
    const message = await card();
    expect(message.card.title).toBe('Ada möchte in ~/Norv arbeiten');
    expect(message.card.risk).toBe('Gibt Ada Zugriff auf den Ordner ~/Norv.');
    decide(message);
    expect(await answer).toBe(true);
  });

  test('is not posted for a forbidden folder, and returns a message that was written instead', async () => {
    const { engine, task } = agentWithTasks({ computerUse: { level: 'full' } });
    const { id, run } = task();
    // The forbidden folder is refused without a decision, so nobody can approve it by mistake.
    expect(await accessRequest(engine, run, { kind: 'dir', value: '/etc' }, 'shell', signal)).toBe(false);
    const answer = accessRequest(engine, run, { kind: 'dir', value: '~/Norv' }, 'shell', signal);
    // The message ends the wait without deciding the card. The caller gets the words in `instead`,
    // which differs from `false`, so the agent can follow them.
    addTaskMessage(engine, id, 'Nimm den Browser', OWNER_ID);
    expect(await answer).toEqual({ instead: expect.stringContaining('„Nimm den Browser“') });
  });
});
