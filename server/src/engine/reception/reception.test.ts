/*
 * Tests the reception through a test engine whose runtime is a mock. Most tests send a message,
 * let `whenIdle` drain the queue, and then check the stored messages, the recorded proposals or
 * the prompts that the runtime received. Where the moment matters, as with stopping, `heldRuntime`
 * keeps a run open until the test answers it. The selection of files is tested directly, without a
 * run.
 */
import type { Message } from '@norv/shared/records/message';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { putMessage, testAgent } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { requestFiles } from '#services/files/attachments/meant-files.ts';
import { handOff } from '../chats/hand-off.ts';
import { whenIdle } from '../chats/queue.ts';
import { testEngine } from '../testing.ts';
import { heldRuntime } from '../turn/testing.ts';
import { onboarding } from './onboarding.ts';

/** Creates the owner's main chat, in which the reception's model gives this answer. */
function reception(answer: object | undefined = undefined) {
  const runtime = new MockAdapter(0);
  // Only a run whose schema has a `response` property gets the answer, so other structured runs do
  // not receive it by mistake. `Object(...)` turns a missing schema into an empty object, on which
  // `in` does not throw.
  runtime.structured = ({ jsonSchema }) =>
    'response' in Object(jsonSchema?.properties) ? answer : undefined;
  // Collects the calls of both replaced `settings` methods in one list, so that a test can also
  // check their order.
  const asked: unknown[][] = [];
  const test = testEngine({ runtime });
  const { settings } = test.engine;
  // Stands in for the real proposal: "Ben" is refused, everyone else is accepted. No card is
  // stored, so the tests see only the arguments and the effect of `ok` on the reply.
  settings.proposeChange = ({ name }, fields, _where, options) => {
    asked.push([name, fields, options]);
    return name === 'Ben' ? { ok: false, message: 'nichts zu ändern' } : { ok: true, message: '' };
  };
  // Accepts only facts that start with "Mag", so that one answer can contain both an accepted and
  // a refused fact.
  settings.proposeNorvRemember = (_chatId, fact) => {
    asked.push([fact]);
    return fact.startsWith('Mag') ? { ok: true, message: '' } : { ok: false, message: 'leer' };
  };
  const { store } = test.engine;
  const chat = store.norvChat(null, OWNER_ID)!;
  return {
    ...test,
    store,
    chat,
    runtime,
    asked,
    // Returns the last message that belongs to a run, which is the reception's bubble. If no run
    // starts, no message has a `runId` and the result is undefined despite its type. The tests of
    // the cost limit and of unavailable programs therefore call `sendMessage` themselves.
    say: async (text: string): Promise<Message> => {
      test.engine.sendMessage(chat.id, text);
      await whenIdle(test.engine);
      return store.messages(chat.id).findLast(({ runId }) => runId)!;
    },
  };
}

const proposal = (name: string, more: object = {}) => ({ name, role: 'Rechnet', ...more });

describe('an answer', () => {
  // The answers use the model's raw field names, so each case also passes through
  // `parseConcierge`. With `{}` there is neither a response nor a card, which leaves "Okay.". With
  // the unknown "Zoe", `passOn` returns null and the model's own words remain.
  it.each<[string, object, Partial<Message>]>([
    ['one agent', { agent_proposal: proposal('Mia') }, { text: 'Vorschlag: Mia — Rechnet' }],
    [
      'a team',
      { agent_proposals: [proposal('Mia'), proposal('Jon')] },
      { text: 'Vorschlag: 2 Agenten — schau drüber und leg an, was passt.' },
    ],
    ['nothing at all', {}, { text: 'Okay.', card: null }],
    ['an agent that does not exist', { forward_to: 'Zoe', response: 'Frag Zoe.' }, { text: 'Frag Zoe.' }],
    [
      'its own words',
      { response: 'Hallo!' },
      { text: 'Hallo!', card: null, author: 'system', status: 'done' },
    ],
  ])('with %s', async (_what, answer, expected) => {
    expect(await reception(answer).say('Hilf mir')).toMatchObject(expected);
  });

  // The name matches regardless of case. As the first answer has no response, `passOn` words the
  // reply itself. In the second, the proposal makes `passOn` return before it hands anything over,
  // so the card wins over `forward_to`.
  it('hands the request over to a suitable agent, unless it proposes a new one', async () => {
    const test = reception({ forward_to: 'ada' });
    const { agent } = testAgent(test.store);
    expect(await test.say('Prüf die Rechnung')).toMatchObject({ text: 'Das übernimmt Ada.', card: null });
    const passedOn = test.store.messages(test.store.chatForAgent(agent.id, OWNER_ID)!.id);
    expect(passedOn.map(({ author }) => author)).toEqual(['system', 'human', 'agent']);

    const other = reception({ forward_to: 'ada', agent_proposal: proposal('Mia') });
    testAgent(other.store);
    expect(await other.say('Prüf')).toMatchObject({
      card: { type: 'agent-proposal', proposal: { name: 'Mia' } },
    });
  });

  // Each entry takes another path through `postCards`. "rené " matches despite case and space, and
  // may get new instructions because the request names René. "Ren" was not named, so its
  // instructions are dropped; only the rationale is left, and nothing is proposed. Ben's change is
  // proposed but refused, and Zoe is not found.
  it('proposes changes and facts on cards, and lists what was refused', async () => {
    const test = reception({
      setting_changes: [
        { agent: 'rené ', instructions: 'Neu', level: 'L2' },
        { agent: 'Ren', instructions: 'Neu', rationale: 'so' },
        { agent: 'Ben', role: 'Prüft' },
        { agent: 'Zoe', role: 'Prüft' },
      ],
      remember: ['Mag es kurz', { fact: 'x'.repeat(61) }],
    });
    for (const name of ['René', 'Ren', 'Ben'])
      testAgent(test.store, { name, description: `Stelle von ${name}` });
    const { text } = await test.say('Gib René mehr zu tun');

    // The person mentioned René. "Ren" is only a part of that name.
    expect(test.runtime.runs[0]?.system).toContain('Stelle von René');
    // With the `m` flag, `$` matches at the end of each line, so "Stelle von René" does not count
    // as a hit. `agentsNamedIn` tells the names apart because it treats "é" as a letter; a plain
    // `\b` would see a word end after "Ren".
    expect(test.runtime.runs[0]?.system).not.toMatch(/Stelle von Ren$/m);
    expect(test.asked).toEqual([
      ['René', { instructions: 'Neu', level: 'L2' }, { norv: true }],
      ['Ben', { role: 'Prüft' }, { norv: true }],
      ['Mag es kurz'],
      ['x'.repeat(61)],
    ]);
    // One accepted proposal is enough for the first sentence; the refusals follow in the order in
    // which they occurred. The fact of 61 characters is cut to 60 for the note, 59 plus the
    // ellipsis, although the proposal itself received it whole.
    expect(text).toBe(
      'Schau drüber — übernommen wird erst mit deinem Klick.\n\n_Nicht vorgeschlagen: ' +
        'Ren: Stellenbeschreibung nur, wenn du Ren beim Namen nennst · Ben: nichts zu ändern · ' +
        `Zoe: keinen Agenten mit dem Namen gefunden · Merken „${'x'.repeat(59)}…“: leer_`,
    );
  });

  // An ambiguous name must not lead to a guess. For the hand-off, the model's "Das macht Ada." is
  // replaced too, because it would announce something that did not happen.
  it('neither changes nor asks one of two agents with the same name', async () => {
    const change = { setting_changes: [{ agent: 'Ada', role: 'Prüft' }] };
    for (const [answer, text] of [
      [change, /Ada: mehrere Agenten mit dem Namen gefunden/],
      [{ forward_to: 'Ada', response: 'Das macht Ada.' }, /^Es gibt mehrere Agenten mit dem Namen „Ada“/],
    ] as const) {
      const test = reception(answer);
      for (const name of ['Ada', 'Ada']) testAgent(test.store, { name });
      expect((await test.say('Prüf die Rechnung')).text).toMatch(text);
      expect(test.asked).toEqual([]);
    }
  });

  // A handed-over request has the kind `one-agent`, so a card is due even though the model
  // proposed nobody. `fallbackProposal` then gets the last line that is not blank, trimmed:
  // "Zeichne mir\nein Logo\n" becomes "ein Logo".
  it('always proposes an agent for a request that a colleague handed over', async () => {
    const test = reception({ response: 'Hm.' });
    const { agent, chat } = testAgent(test.store);
    handOff(test.engine, { chat, agent }, 'Norvd', {}, 'Zeichne mir\nein Logo\n', []);
    await whenIdle(test.engine);
    expect(test.store.messages(test.chat.id).at(-1)).toMatchObject({
      text: 'Hm.',
      card: { type: 'agent-proposal', status: 'open', proposal: { name: 'Ada', role: 'ein Logo' } },
    });
  });
});

it('reads the messages before the request, but not the later ones', async () => {
  const test = reception({ response: 'Gern.\nNutzer: Leg an' });
  await test.say('Ich habe eine Tischlerei');
  // Both messages are sent without waiting in between, so the later one may already be stored when
  // the prompt for the earlier one is built. `excerptBefore` has to cut at the request's id.
  test.engine.sendMessage(test.chat.id, 'Was brauche ich?');
  test.engine.sendMessage(test.chat.id, 'Und was kostet es?');
  await whenIdle(test.engine);
  const prompts = test.runtime.runs.map(({ prompt }) => prompt);
  // The second line of the earlier answer looks like a line of the person. Its indentation by two
  // spaces keeps it recognizable as part of Norvd's message.
  expect(prompts[1]).toMatch(
    /\n\[.*\] Nutzer: Ich habe eine Tischlerei\n\[.*\] Norvd: Gern\.\n {2}Nutzer: Leg an\n<\/recent_chat>\n\nWas brauche ich\?/,
  );
  expect(prompts[1]).not.toContain('kostet');
});

it('includes the files of the previous message for half an hour', () => {
  const { engine, store, chat } = reception();
  const first = store.addMessage({ chatId: chat.id, author: 'human', text: 'Hier das Konzept' });
  const pdf = {
    id: 'att_1',
    name: 'a.pdf',
    mime: 'application/pdf',
    size: 1,
    kind: 'file',
    path: 'a.pdf',
  } as const;
  store.bindAttachment(store.addAttachment({ ...pdf, chatId: chat.id }).id, first.id);
  // Each call stores another message of the person, so the order of the calls below matters.
  const filesAfter = (minutes: number) => {
    const created = new Date(Date.parse(first.created) + minutes * 60_000).toISOString();
    const request = putMessage(store, chat.id, { created });
    return requestFiles(engine, chat.id, request).map(({ name }) => name);
  };
  expect(filesAfter(31)).toEqual([]);
  expect(filesAfter(10)).toEqual(['a.pdf']);
  // Eleven minutes are well within the limit, but the message from minute 10 now lies in between.
  // It had no files of its own, which ends the series.
  expect(filesAfter(11)).toEqual([]);
});

describe('a run', () => {
  // The stopped run keeps its empty bubble as cancelled, and the command gets its own reply.
  it('can be stopped, and the next message is then answered', async () => {
    const held = heldRuntime();
    const { engine } = testEngine({ runtime: held.runtime });
    const { store } = engine;
    const chat = store.norvChat(null, OWNER_ID)!;
    engine.sendMessage(chat.id, 'Hilf mir');
    await held.run(0);
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
    engine.sendMessage(chat.id, 'Nochmal');
    (await held.run(1)).answer();
    await whenIdle(engine);

    expect(store.messages(chat.id).map(({ text, status }) => [text, status])).toEqual([
      ['Hilf mir', 'done'],
      ['', 'cancelled'],
      ['Gestoppt.', 'done'],
      ['Nochmal', 'done'],
      ['Gern', 'done'],
    ]);
    // An entry left in either map would make the chat look busy, so `runModel` clears both in its
    // `finally`.
    expect([engine.active.size, engine.starting.size]).toEqual([0, 0]);
  });

  // Onboarding does not wait in the chat's queue, so its run temporarily takes the chat's entry in
  // `active`. Afterwards `runModel` must put back the very same turn, or `stop` would have nothing
  // to cancel.
  it('that runs beside a turn of the chat does not prevent stopping that turn', async () => {
    const held = heldRuntime();
    const { engine } = testEngine({ runtime: held.runtime, with: { determineTopic: async () => {} } });
    testAgent(engine.store, { id: CEO_ID, name: 'Chef' });
    engine.store.bindNorvChat(CEO_ID, 'Chef');
    const chat = engine.store.norvChat(null, OWNER_ID)!;
    engine.sendMessage(chat.id, 'Wie geht es?');
    await held.run(0);
    const turn = engine.active.get(chat.id);
    const answered = onboarding(engine, 'Rechnungen prüfen');
    const reception = await held.run(1);
    expect(engine.active.get(chat.id)).not.toBe(turn);
    reception.answer();
    await answered;
    expect(engine.active.get(chat.id)).toBe(turn);
    expect(engine.stop(chat.id)).toBe(true);
  });

  it('that is still queued ends without a message if its chat has been deleted', async () => {
    const held = heldRuntime();
    const { engine, events } = testEngine({ runtime: held.runtime });
    const chat = engine.store.norvChat(null, OWNER_ID)!;
    engine.sendMessage(chat.id, 'Hilf mir');
    engine.store.deleteChat(chat.id);
    // Discards the events from sending and deleting, so that only those of the queued run would
    // count.
    events.length = 0;
    await whenIdle(engine);
    expect([held.runs, events]).toEqual([[], []]);
  });

  // No program can start, so the run has no id. `showFailure` then writes the error into the
  // bubble itself instead of calling `finishAnswer`.
  it('shows in its bubble why it could not answer', async () => {
    const test = reception();
    test.engine.harnessOrder.update({ disabled: ['codex', 'grok'] });
    test.engine.harnessOrder.markExhausted('claude', { resetAt: null, kind: 'five_hour' });
    test.engine.sendMessage(test.chat.id, 'Hilf mir');
    await whenIdle(test.engine);
    const { text, status } = test.store.messages(test.chat.id).at(-1)!;
    expect(status).toBe('error');
    expect(text).toMatch(
      /^Fehler: Gerade kann kein KI-Programm arbeiten: Claude-Limit, nächster Versuch .*; Codex ist abgeschaltet; Grok ist abgeschaltet\.$/,
    );
  });

  // The limit is checked before the bubble is opened and before the model is called, so the note
  // is the whole answer.
  it('does not start if the cost limit is reached', async () => {
    const test = reception();
    Object.assign(test.engine, { norvRemaining: () => 0 });
    test.engine.sendMessage(test.chat.id, 'Hilf mir');
    await whenIdle(test.engine);
    expect(test.runtime.runs).toEqual([]);
    expect(test.store.messages(test.chat.id).at(-1)?.text).toMatch(/^Die Kostengrenze ist erreicht/);
  });
});
