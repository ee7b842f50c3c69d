/*
 * The tests run whole passes of a round against a scene with scripted agents and read the outcome
 * from the lines said, the notes, the prompts and the stored cycle. Agents are scripted in two
 * ways: a function that returns the post at once, or `heldPosts`, where `next()` hands over a post
 * that has begun and runs until the test calls `answer`, so that people can write, stop or pause
 * in between. What the moderator answers is queued in `picks` and has to be there before the
 * moderator runs. `whenIdle` comes before assertions about a finished pass, but a held post must
 * be answered or cancelled first. A restart is imitated by forgetting the pass in memory and
 * calling `init` on the same store.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { toStorageError } from '#db/outage.ts';
import { testAgent, testTask } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { failedRun } from '#runtime/adapter.ts';
import { writeMarkers } from '#services/tasks/markers.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { addPerson } from '../members.ts';
import { updateRound } from '../setup.ts';
import { heldPosts, type Picks, type RoundScene, roundScene } from '../testing.ts';
import type { GroupPostResult } from '../types.ts';
import { dismissRoundQuestion, pauseRound, resumeRound } from './controls.ts';

describe('who speaks', () => {
  it('is only the mentioned agent, in the same thread, or else the agent that the moderator picks', async () => {
    const { engine, store, chatId, write, said, notes, picks, at } = roundScene();
    // A person's mention is settled before the moderator is asked, so this turn needs no entry in
    // `picks`. The first line of `said()` is the person's own message, which is why the check
    // begins at index 1.
    write(`${at('Emil')} bist du da?`);
    await whenIdle(engine);
    expect(said().slice(1)).toEqual(['Emil: Emil hier']);
    expect(notes()).toEqual(['@Emil erwähnt → Emil ist dran']);

    picks.push({ next: ['@PAULA', 'Niemand'], reason: 'kennt die Wohnung' });
    const question = write('Wie groß ist die Wohnung?');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Paula hier');
    expect(notes().at(-1)).toBe('keine Erwähnung · Paula ist dran — kennt die Wohnung');

    // The third argument puts the message into the thread that the earlier question opens. The
    // turn takes over that thread, so the answer must carry the same `threadId` and not land in
    // the main history.
    write(`${at('Paula')} und der Keller?`, undefined, question.id);
    await whenIdle(engine);
    const answer = store.messages(chatId).findLast(({ author }) => author === 'agent');
    expect(answer).toMatchObject({ threadId: question.id, text: 'Paula hier' });
    expect(store.lastCycle(chatId)?.status).toBe('idle');
  });

  it('is nobody while two people mention each other', async () => {
    const { engine, runtime, write, at, said } = roundScene(undefined, { people: ['Mia'] });
    // Five rounds of two messages make ten lines. Exactly ten in `said()` and no entry in
    // `runtime.runs` together show that no agent has begun a post for any of them.
    for (let i = 0; i < 5; i++) {
      write(`${at('Mia')} wann kommst du?`);
      write(`${at('Olga')} gleich!`, 'Mia');
    }
    await whenIdle(engine);
    expect(runtime.runs).toEqual([]);
    expect(said()).toHaveLength(10);
  });

  it.each([
    ['somebody else thanks', [], 'danke @Mia!'],
    ['somebody addresses a colleague', ['Emil'], 'danke @Mia! @Emil kommst du mit?'],
  ])('is also the agent that a person asked before %s', async (_case, others, thanks) => {
    // Ida's post is held open so that the messages of Mia and Tom arrive while it runs. Mia's
    // request must survive Tom's later message, although the decision afterwards is about the
    // newest one.
    const held = heldPosts();
    const scene = roundScene(held.say, { people: ['Mia', 'Tom'], agents: ['Paula', 'Emil', 'Ida'] });
    const { engine, write, said } = scene;
    write('@Ida fang an');
    const ida = await held.next();
    write('@Paula prüf die Zahlen', 'Mia');
    write(thanks, 'Tom');
    ida.answer('Bin dran.');
    // An agent named in the newest message comes before the one that was asked earlier: with
    // `others` being ["Emil"], the order is Emil, then Paula. With an empty list, Paula follows
    // Ida directly.
    for (const name of [...others, 'Paula']) {
      const post = await held.next();
      expect(post.name).toBe(name);
      post.answer('Gern');
    }
    await whenIdle(engine);
    // The slice takes one line more than `others` has: the last line in the first case, the last
    // two in the second. The single prompt checked below rules out that Paula is asked a second
    // time for the same request.
    expect(said().slice(-others.length - 1)).toEqual([...others, 'Paula'].map((name) => `${name}: Gern`));
    expect(scene.prompts('Paula')).toHaveLength(1);
  });

  it('is the lead when the moderator fails, and nobody when it decides that people talk to each other', async () => {
    const scene = roundScene(undefined, { people: ['Mia'] });
    const { engine, chatId, agents, write, said, picks } = scene;
    updateRound(engine, chatId, { leadId: agents.Emil?.id });
    // This is a usable answer that names nobody. Because Mia makes the round a shared one and
    // nobody has asked anything, `choose` accepts it and does not fall back to the lead, so the
    // person's line stays the only one.
    picks.push({ next: [], reason: 'reden miteinander' });
    write('Schönes Wetter heute');
    await whenIdle(engine);
    expect(said()).toHaveLength(1);

    // A string instead of an array fails the `Array.isArray` check in `moderate`, which then tries
    // again. Two such entries are needed, one for each of the two attempts; only after both is
    // `failed` set, and then a person's message goes to the lead even in a shared round.
    const unusable = { next: 'Paula' } as unknown as Picks;
    picks.push(unusable, unusable);
    write('Wer kann helfen?');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Emil: Emil hier');
  });

  it('is the agent that has asked, also if the moderator sees nothing but consent in the answer', async () => {
    const answers = ['Tom, soll ich den Text so übernehmen?', 'Übernommen'];
    const { engine, chatId, agents, write, said, picks } = roundScene(() => answers.shift() ?? '', {
      people: ['Tom', 'Mia'],
    });
    // Emil is made the lead on purpose. If the asker were not looked up first, the fallback for a
    // person's message would choose Emil, so the expected line from Paula shows that `askerIn` has
    // decided and not `leadOrFallback`.
    updateRound(engine, chatId, { leadId: agents.Emil?.id });
    write('@Paula prüf den Text', 'Tom');
    await whenIdle(engine);
    picks.push({ next: [], reason: 'nur Zustimmung' }, { next: [], reason: 'nur Dank' });
    write('Ja', 'Tom');
    write('Danke!', 'Tom');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Übernommen');
  });

  it('is the agent that has asked, also if others have talked to a colleague since then', async () => {
    const answers = ['Tom, soll ich den Text so übernehmen?', 'Im Lager', 'Übernommen'];
    const { engine, write, said, picks } = roundScene(() => answers.shift() ?? '', {
      people: ['Tom', 'Mia'],
    });
    write('@Paula prüf den Text', 'Mia');
    await whenIdle(engine);
    // After this exchange Emil is the agent that spoke last. The turn for Tom's "Ja" must
    // therefore come from the question that Paula asked him, not from the order of recent
    // speakers.
    write('@Emil wo steht die Leiter?', 'Mia');
    await whenIdle(engine);
    picks.push({ next: [], reason: 'nur Zustimmung' });
    write('Ja', 'Tom');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Übernommen');
  });

  it('is nobody if the moderator sees nothing but consent and the question was dismissed', async () => {
    const { engine, chatId, write, said } = roundScene(() => 'Tom, soll ich absagen?', { people: ['Tom'] });
    write('@Paula prüf den Termin');
    await whenIdle(engine);
    // Dismissing the question ends the wait, so Tom's "Ok" no longer counts as the answer to it.
    // In a shared round without an open question, an empty choice of the moderator is allowed to
    // mean that nobody speaks.
    dismissRoundQuestion(engine, chatId, OWNER_ID);
    write('Ok', 'Tom');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Tom: Ok');
  });

  it('is chosen by a moderator that also reads the question below a pasted mail', async () => {
    const { engine, write, helperRuns } = roundScene(undefined, { people: ['Mia'] });
    // The greeting has 31 characters, so the question stands behind about 6200. The list of recent
    // messages quotes with a limit of 400; the separate line for the last message uses
    // `WHOLE_RESULT_MAX`, and that limit has to be large enough to reach the end.
    write(`${'Sehr geehrte Damen und Herren, '.repeat(200)}\n\nWer schreibt das Angebot?`);
    await whenIdle(engine);
    expect(helperRuns()[0]?.prompt).toContain('Wer schreibt das Angebot?');
  });

  it('is chosen by a moderator that takes a late yes for an answer to an agent, not for mere consent', async () => {
    const answers = ['Tom, soll ich den Wagen buchen?', 'Gern'];
    const { engine, write, helperRuns } = roundScene(() => answers.shift() ?? '', { people: ['Tom', 'Mia'] });
    write('@Paula kümmer dich um den Wagen', 'Mia');
    await whenIdle(engine);
    write('Mia, die Kartons stehen im Keller', 'Tom');
    await whenIdle(engine);
    write('Ja', 'Tom');
    await whenIdle(engine);
    const run = helperRuns().at(-1);
    // The `s` flag lets the dots cross line breaks, because Paula's question stands in the list of
    // recent messages and the "Ja" in the last line. The `$` pins the newest message to the end of
    // the prompt, so nothing may be appended after it.
    expect(run?.prompt).toMatch(/Paula: .*Wagen buchen\?.*Letzte Nachricht: Ja$/s);
    // This pattern has no `s` flag, so the rule about mere consent and its exception must stand in
    // this order on one line of the system text. Breaking that text into lines makes the test fail
    // even if the wording stays.
    expect(run?.system).toMatch(
      /Zustimmung kam.* Ausnahme: .*offene Frage eines Mitglieds, auch nur mit „ja“/,
    );
  });

  it('is chosen by a moderator that knows of a request which the next message has overtaken', async () => {
    const { engine, write, helperRuns } = roundScene(undefined, { people: ['Tom', 'Mia'] });
    // Both messages are written before the queue gets to run, so the decision is about Tom's
    // coffee while Mia's request to Paula is still open. The moderator can learn of it only from
    // the list of recent messages and the extra sentence in the system text.
    write('Paula, wie viele Anzeigen fehlen noch?', 'Mia');
    write('Mia, Kaffee um zehn?', 'Tom');
    await whenIdle(engine);
    const run = helperRuns().at(-1);
    expect(run?.prompt).toMatch(/Mia: Paula, wie viele.*Letzte Nachricht: Mia, Kaffee um zehn\?$/s);
    expect(run?.system).toMatch(
      /wähle niemanden\..* Ausnahme: .*weiter oben .* noch niemand darauf eingegangen/,
    );
  });

  // This is the counterpart of the test above. Paula's question to Tom makes the round wait,
  // `goesOn` is then false, and `systemText` leaves out the sentence about requests further up.
  // With it, a message between two people could set off a turn for something old.
  it('is not chosen for an old request while the round waits for somebody', async () => {
    const { engine, write, helperRuns } = roundScene(() => 'Tom, soll ich buchen?', {
      people: ['Tom', 'Mia'],
    });
    write('@Paula kümmer dich um den Wagen', 'Mia');
    await whenIdle(engine);
    write('Tom, Kaffee um zehn?', 'Mia');
    await whenIdle(engine);
    expect(helperRuns().at(-1)?.prompt).toMatch(/Letzte Nachricht: Tom, Kaffee um zehn\?$/);
    expect(helperRuns().at(-1)?.system).not.toContain('weiter oben');
  });

  it('is chosen by a moderator that knows which agents do not read the round', async () => {
    const { engine, write, helperRuns } = roundScene(undefined, { people: ['Mia'] });
    // Silke exists in the store but is no member of the round. The negative lookahead below covers
    // the rest of that one line, so the test also fails if a member such as Paula or Emil is
    // listed among the agents who don't read along.
    testAgent(engine.store, { name: 'Silke' });
    write('Silke soll doch nichts bestellen');
    await whenIdle(engine);
    expect(helperRuns()[0]?.prompt).toMatch(/Agenten, die hier nicht mitlesen: (?!.*(Paula|Emil)).*Silke/);
  });

  it('is chosen by a moderator that reads no message that the vendor has refused', async () => {
    const { engine, store, chatId, write, helperRuns } = roundScene();
    // The message is marked as refused while it is already part of the history, so `readable` has
    // to filter it when the prompt is built. Checking for "Wer hat Zeit?" first makes sure that
    // the prompt examined is the one of the later run, for which the missing word means something.
    store.leaveOutRefused(chatId, [write('Gift').id]);
    await whenIdle(engine);
    write('Wer hat Zeit?');
    await whenIdle(engine);
    expect(helperRuns().at(-1)?.prompt).toContain('Wer hat Zeit?');
    expect(helperRuns().at(-1)?.prompt).not.toContain('Gift');
  });

  it("is still the second agent that a person mentioned, after the first one's question was answered", async () => {
    const answers = ['Olga, welche Zahlen?', 'Danke', 'Erledigt'];
    const { engine, store, chatId, write, said, picks } = roundScene(() => answers.shift() ?? '');
    write('@Paula @Emil prüft das');
    await whenIdle(engine);
    // Paula's question stops the pass although Emil's turn is still planned. The plan has to
    // outlast the wait: Olga's answer goes to Paula, who asked, and `decide` puts that turn in
    // front of the old queue, so the posts are Paula's "Danke" and then Emil's "Erledigt".
    expect(store.chat(chatId)?.group).toMatchObject({ status: 'waiting', waitingFor: [OWNER_ID] });
    picks.push({ next: [] });
    write('Die vom März');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Emil: Erledigt');
  });

  it('is also the second one if the daemon was restarted after the first answer', async () => {
    const held = heldPosts();
    const { engine, store, chatId, write, said, prompts } = roundScene(held.say);
    write('@Paula @Emil prüft das');
    const paula = await held.next();
    const cycleId = store.lastCycle(chatId)?.id ?? '';
    // Forgetting the pass drops its state in memory, while the cycle in the store stays "running",
    // as after a killed process. `init` has to work out from the stored messages that Emil still
    // owes an answer and that Paula does not, hence her single prompt at the end.
    engine.groups.passes.forget(chatId);
    paula.answer('Stimmt');
    await whenIdle(engine);
    expect(store.cycle(cycleId)?.status).toBe('running');
    engine.groups.init();
    (await held.next()).answer('Stimmt nicht');
    await whenIdle(engine);
    expect(said().slice(1)).toEqual(['Paula: Stimmt', 'Emil: Stimmt nicht']);
    expect(prompts('Paula')).toHaveLength(1);
  });

  it('is also each agent that several people asked before a restart', async () => {
    const held = heldPosts();
    const scene = roundScene(held.say, { people: ['Mia'], agents: ['Ida', 'Paula', 'Emil'] });
    const { engine, chatId, write, said, picks } = scene;
    write('@Ida @Paula prüft die Zahlen', 'Mia');
    const ida = await held.next();
    write('@Emil und du den Text');
    write('Wer holt die Schlüssel?');
    // The entry belongs to the question about the keys, which mentions nobody. After the restart
    // the newest message is served first: Ida for the keys, then Emil from Olga's message, then
    // Paula, whom Mia asked first of all. Ida's earlier "Stimmt" settles her part of Mia's
    // request, not this one.
    picks.push({ next: ['Ida'] });
    engine.groups.passes.forget(chatId);
    ida.answer('Stimmt');
    await whenIdle(engine);
    engine.groups.init();
    const names = ['Ida', 'Emil', 'Paula'];
    for (const name of names) {
      const post = await held.next();
      expect(post.name).toBe(name);
      post.answer('Gut');
    }
    await whenIdle(engine);
    expect(said().slice(-3)).toEqual(names.map((name) => `${name}: Gut`));
  });

  it('is also the second one if the daemon was restarted before the question was answered', async () => {
    const answers = ['Olga, welche Zahlen?', 'Danke', 'Erledigt'];
    const { engine, chatId, write, said } = roundScene(() => answers.shift() ?? '');
    write('@Paula @Emil prüft das');
    await whenIdle(engine);
    engine.groups.passes.forget(chatId);
    engine.groups.init();
    // The mention gives Paula her turn without the moderator. Emil's turn was planned before the
    // restart and has to follow hers, though this message doesn't name him.
    write('@Paula die vom März');
    await whenIdle(engine);
    expect(said().slice(-2)).toEqual(['Paula: Danke', 'Emil: Erledigt']);
  });
});

describe('a colleague whom an agent has asked', () => {
  it('still gets a turn when people write, and reads that first', async () => {
    const held = heldPosts();
    const scene = roundScene(
      async (name, _prompt, use) => {
        const request = { to: 'Ida', title: 'Karton', description: 'Bestellen', reason: '' };
        // Waiting for the held text first means that the request to Ida is made after the test has
        // released the post, thus after both people have written. Both colleagues, Emil by mention
        // and Ida by request, are asked by a post that began before those messages.
        const text = await held.say(name);
        if (name === 'Paula') await use('request_task', request);
        return text;
      },
      { people: ['Mia'], agents: ['Paula', 'Emil', 'Ida', 'Tom'] },
    );
    const { engine, write, prompts, picks, said } = scene;
    const rang: string[] = [];
    engine.push = { notice: ({ text }: { text: string }) => rang.push(text) } as never;
    write('@Paula lass die anderen die Liste machen');
    const paula = await held.next();
    write('Danke!');
    write('@Tom was meinst du?', 'Mia');
    paula.answer('@Emil machst du bitte die Liste?');
    // Tom is an agent here and was mentioned by Mia, so he goes before Emil, whom only an agent
    // has mentioned. Emil's prompt must then hold "Danke!" ahead of the reason for his turn, so
    // that he reads what people wrote in the meantime.
    const tom = await held.next();
    expect(tom.name).toBe('Tom');
    tom.answer('Gut');
    const emil = await held.next();
    expect(emil.name).toBe('Emil');
    expect(prompts('Emil')[0]).toMatch(/Danke!.* weil: Paula hat dich erwähnt\.$/s);
    // This arrives while Emil is writing his question to Olga. The question rings once, but the
    // pass goes on to Ida instead of waiting, and her prompt must show the changed wish before the
    // request, because she would otherwise order the boxes.
    write('Halt, doch keine Kartons', 'Mia');
    emil.answer('Olga, für welches Zimmer?');
    const ida = await held.next();
    expect(ida.name).toBe('Ida');
    expect(prompts('Ida')[0]).toMatch(/doch keine Kartons.* weil: Paula bittet dich um einen Auftrag/s);
    ida.answer('Dann nicht.');
    await whenIdle(engine);
    expect(rang).toEqual(['Olga, für welches Zimmer?']);
    expect(picks).toEqual([]);
    // The eight lines are four from people (Olga's two and Mia's two) and one post each from
    // Paula, Tom, Emil and Ida. A ninth would mean that somebody got an extra turn.
    expect(said()).toHaveLength(8);
  });

  it('still gets a turn after the question of another one has been answered', async () => {
    const answers = ['@Emil @Ida macht ihr die Liste?', 'Olga, für welches Zimmer?', 'Mach ich', 'Gern'];
    const { engine, write, said } = roundScene(() => answers.shift() ?? '', {
      people: ['Mia'],
      agents: ['Paula', 'Emil', 'Ida'],
    });
    write('@Paula los');
    await whenIdle(engine);
    // The answer goes to Emil, who asked, and uses up "Mach ich". Ida's turn comes from Paula's
    // mention and was planned before the wait, so "Gern" is hers only if the queue is kept across
    // the answer.
    write('Das Bad');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Ida: Gern');
  });

  it('is missed by nobody after a restart, because people read about it', async () => {
    const held = heldPosts();
    const { engine, store, chatId, write, prompts } = roundScene(held.say, { people: ['Mia'] });
    write('@Paula lass Emil die Liste machen');
    const paula = await held.next();
    write('Danke!', 'Mia');
    // The pass is gone before Paula's post ends, so nobody in memory takes up her mention of Emil.
    // Unlike a person's mention, an agent's is not made up for after the restart; instead a notice
    // tells people to write again.
    engine.groups.passes.forget(chatId);
    paula.answer('@Emil machst du bitte die Liste?');
    await whenIdle(engine);
    engine.groups.init();
    await whenIdle(engine);
    expect(prompts('Emil')).toEqual([]);
    expect(store.chat(chatId)?.notices).toMatchObject([{ text: expect.stringMatching(/Schreib weiter/) }]);
  });

  it.each([
    ['people stop the round', false, (scene: RoundScene) => void scene.engine.groups.stop(scene.chatId)],
    ['an outsider has caused the question', true, () => {}],
  ])('gets no turn in a newer pass if %s', async (_case, external, act) => {
    const held = heldPosts();
    const scene = roundScene(held.say, { people: ['Mia'], agents: ['Paula', 'Emil', 'Ida'] });
    const { engine, chatId, agents, write, prompts } = scene;
    // Emil's post belongs to the pass that this wake-up begins, and "Danke!" arrives while it
    // runs. Ida is asked twice, by Paula and by Emil, and neither request may be carried over:
    // once because people stopped the round in between, once because the pass was caused from
    // outside.
    engine.groups.wake(chatId, agents.Paula?.id ?? '', 'Neue Mail', () => {}, { external });
    (await held.next()).answer('@Emil @Ida macht ihr das?');
    const emil = await held.next();
    write('Danke!');
    act(scene);
    write('Bis morgen', 'Mia');
    emil.answer('@Ida fängst du an?');
    await whenIdle(engine);
    expect(prompts('Ida')).toEqual([]);
  });

  it.each([
    ['mention', 5, /^\[ping-pong open\]/],
    ['request', 9, /^\[posts open\] 8 Beiträge/],
  ])('reaches the limits as ever while people write: %s', async (how, posts, card) => {
    const other: Record<string, string> = { Paula: 'Emil', Emil: 'Paula' };
    // The type has to be written out because the callback uses `scene` inside its own initializer,
    // from which TypeScript could not infer it.
    const scene: RoundScene = roundScene(
      async (name, _prompt, use) => {
        // This ends the exchange if no limit does. Without it, a broken limit would let the two
        // agents call each other without end, and the test would hang instead of failing on the
        // number of posts.
        if (scene.prompts(name).length > 9) return 'Schluss';
        scene.write('Danke!', 'Mia');
        if (how === 'mention') return `@${other[name]} du`;
        await use('request_task', { to: other[name], title: 'Liste', description: 'Machen', reason: '' });
        // Passing leaves no message, and `counts` takes such a turn into account only if it is
        // marked as `again`. That is how nine runs can stand beside a card that names 8 posts.
        await use('group_pass');
        return '';
      },
      { people: ['Mia'] },
    );
    scene.write('@Paula los');
    await whenIdle(scene.engine);
    expect([...scene.prompts('Paula'), ...scene.prompts('Emil')]).toHaveLength(posts);
    expect(scene.notes().at(-1)).toMatch(card);
  });
});

it.each([
  ['by name', () => 'Tom, wann kommst du?'],
  ['with a mention', (id: string) => `@[Tom](${id}), wann kommst du?`],
])('waits only for the person meant of two with one name, who is asked %s', async (_case, question) => {
  let second = '';
  const scene = roundScene(() => question(second), { people: ['Tom', 'Mia'] });
  const { engine, store, chatId, people, write } = scene;
  // The script reads `second` when a post is made, so it may be set after the scene exists. Mia
  // keeps her key in `people` and in `write`, but from now on her label equals Tom's. The plain
  // name has to mean the person who has just addressed Paula, while the mention carries the id
  // itself.
  second = people.Mia ?? '';
  store.renameUser(second, 'Tom');
  write('Ich komme später.', 'Tom');
  await whenIdle(engine);
  write('@Paula ich auch.', 'Mia');
  await whenIdle(engine);
  expect(store.chat(chatId)?.group).toMatchObject({ status: 'waiting', waitingFor: [second] });
  expect(scene.notes().at(-1)).toBe('Paula fragt Tom → Runde wartet');
});

describe('people who write to each other', () => {
  it.each(['@Olga bist du da?', 'Bin gleich da'])('leave a question open: %s', async (line) => {
    const scene = roundScene(() => 'Tom, wann kommst du?', { people: ['Tom', 'Mia'] });
    const { engine, store, chatId, people, write, picks, said } = scene;
    write('@Paula los');
    await whenIdle(engine);
    write(line, 'Mia');
    await whenIdle(engine);
    expect(store.chat(chatId)?.group).toMatchObject({ status: 'waiting', waitingFor: [people.Tom] });
    // A restart during the wait must not produce a notice, because the message that stands
    // unanswered is a question to a person, who can still reply.
    engine.groups.init();
    expect(store.chat(chatId)?.notices).toBeUndefined();
    // The open question to Tom does not block the round. If the moderator names an agent for a
    // message from somebody else, that agent gets the turn.
    picks.push({ next: ['Emil'] });
    write('Er kommt um drei', 'Mia');
    await whenIdle(engine);
    expect(said().at(-1)).toMatch(/^Emil: /);
  });

  it('do not hide the answer that one of them gives in the same message', async () => {
    const answers = ['Tom, wann kommst du?', 'Danke'];
    const { engine, write, picks, said } = roundScene(() => answers.shift() ?? '', {
      people: ['Tom', 'Mia'],
    });
    write('@Paula los');
    await whenIdle(engine);
    // Tom's message answers the question and also mentions Mia. The mention of a person alone must
    // not make the round treat the message as talk between people, so the moderator is still asked
    // and its choice of Paula counts.
    picks.push({ next: ['Paula'] });
    write('Um drei. @Mia kommst du mit?', 'Tom');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Danke');
  });

  it('leave a pause with its card and its plan', async () => {
    const other: Record<string, string> = { Paula: 'Emil', Emil: 'Paula' };
    const scene = roundScene((name) => `@${other[name]} du`, { people: ['Mia'] });
    const { engine, chatId, write, notes, said } = scene;
    write('@Paula los');
    await whenIdle(engine);
    write('Bin gleich da', 'Mia');
    await whenIdle(engine);
    expect(notes().at(-1)).toMatch(/^\[ping-pong open\]/);
    resumeRound(engine, chatId, 'continue', OWNER_ID);
    // Index 0 is Olga's message, 1 to 5 are the posts up to the pause, from Paula to Paula in
    // turns, and 6 is Mia's line. So index 7 is the first post after continuing, and it must be
    // the one by Emil that the limit held back.
    await whenIdle(engine);
    expect(said()[7]).toMatch(/^Emil: /);
  });

  it('do not end the work of a work round, unless it was stopped', async () => {
    const held = heldPosts();
    const { engine, chatId, agents, write, prompts } = roundScene(held.say, { people: ['Mia'] });
    updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
    const first = await held.next();
    write('Bin gleich da', 'Mia');
    first.answer('Ich fange an.');
    // The second post shows that the work went on despite Mia's message. It is never answered:
    // `stop` cancels it, so that `whenIdle` can resolve. A third prompt for Paula would mean that
    // "Schade" had started the work again.
    await held.next();
    engine.groups.stop(chatId);
    write('Schade', 'Mia');
    await whenIdle(engine);
    expect(prompts('Paula')).toHaveLength(2);
  });

  it('do not answer a question if the work was stopped since then', async () => {
    const { engine, chatId, agents, write, prompts } = roundScene(() => 'Mia, wann ziehen wir um?', {
      people: ['Mia'],
    });
    updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
    await whenIdle(engine);
    engine.groups.stop(chatId);
    write('Schade', 'Mia');
    await whenIdle(engine);
    expect(prompts('Paula')).toHaveLength(1);
  });

  it('leave a pause also if one of them was asked something before it', async () => {
    const held = heldPosts();
    const { engine, chatId, write } = roundScene(held.say, { people: ['Mia', 'Tom'] });
    write('@Paula los', 'Tom');
    // Mia now has an open question from before the pause. Her later line could pass for the answer
    // and wake the round, but a pause that a person has set must hold.
    (await held.next()).answer('Mia, wann ziehen wir um?');
    await whenIdle(engine);
    write('@Emil schreib die Liste', 'Tom');
    const emil = await held.next();
    pauseRound(engine, chatId, OWNER_ID);
    emil.answer('Liste');
    await whenIdle(engine);
    write('Bin gleich da', 'Mia');
    await whenIdle(engine);
    expect(engine.groups.info(chatId)?.status).toBe('paused');
  });
});

describe('stop, pause and continue during a post', () => {
  const ACTIONS = ['write', 'pause', 'continue', 'stop'] as const;
  // The nested `flatMap` forms all 4 × 4 × 4 × 4 = 256 sequences, and the filter keeps those
  // without a repeated action, which leaves 24 orders. With both values of `starting`, that makes
  // 48 runs.
  const orders = ACTIONS.flatMap((first) =>
    ACTIONS.flatMap((second) =>
      ACTIONS.flatMap((third) =>
        ACTIONS.map((fourth) => [first, second, third, fourth]).filter((order) => new Set(order).size === 4),
      ),
    ),
  );

  it.each(
    orders.flatMap((order) => [
      { order, starting: false },
      { order, starting: true },
    ]),
  )('leave no pass running: $order, starting: $starting', async ({ order, starting }) => {
    const computer = new FakeComputers();
    const held = heldPosts();
    const { engine, chatId, agents, write, said, store } = roundScene(held.say, { with: { computer } });
    let open = () => {};
    if (starting) {
      // As long as this promise is open, the post hangs in its start phase and no held post
      // appears. The test therefore waits for `engine.starting` in this case, and for
      // `held.next()` in the other.
      computer.ready = new Promise((resolve) => {
        open = resolve;
      });
    }
    const wakeUps: (GroupPostResult | undefined)[] = [];
    const wake = () =>
      engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Zeit', (result) => wakeUps.push(result));
    write('@Paula los');
    const post = starting ? null : await held.next();
    if (starting) await vi.waitFor(() => expect(engine.starting.has(chatId)).toBe(true));
    // Wake-ups that were accepted are counted here and after each action. Whatever happens to the
    // round, every accepted one has to report back exactly once, which the last check compares
    // with the length of `wakeUps`.
    let queued = wake() === 'queued' ? 1 : 0;

    let stoppedAt = Number.POSITIVE_INFINITY;
    for (const [index, action] of order.entries()) {
      try {
        if (action === 'write') write('@Paula noch etwas');
        else if (action === 'pause') pauseRound(engine, chatId, OWNER_ID);
        else if (action === 'continue') resumeRound(engine, chatId, 'continue', OWNER_ID);
        else {
          engine.groups.stop(chatId);
          stoppedAt = index;
        }
      } catch (error) {
        // Some orders ask for something that the current state forbids, such as continuing a round
        // that is not paused. A refusal with status 409 is fine and the sequence goes on; any
        // other error fails the test.
        expect(error).toMatchObject({ status: 409 });
      }
      if (wake() === 'queued') queued += 1;
    }
    // If stopping was the last action, the wake-up after it may have begun a new pass. Stopping
    // once more makes sure that nothing is left to speak, so neither "Erstens" nor "Weiter" may
    // appear later.
    if (stoppedAt === 3) engine.groups.stop(chatId);
    open();
    post?.answer('Erstens');
    const idle = whenIdle(engine).then(() => null);
    // How many posts follow depends on the order, so the loop answers them until the queue is
    // idle. `idle` stands first in the race and wins if both are settled; the last `held.next()`
    // then stays open without harm.
    for (;;) {
      const next = await Promise.race([idle, held.next()]);
      if (!next) break;
      next.answer('Weiter');
    }
    const status = store.lastCycle(chatId)?.status;
    expect(status).not.toBe('running');
    if (stoppedAt === 3) expect(said().filter((line) => /Erstens|Weiter/.test(line))).toEqual([]);
    // A paused round still holds its planned wake-ups. Stopping it makes them report, without
    // which the count below would be too low.
    if (status === 'paused') engine.groups.stop(chatId);
    expect(wakeUps).toHaveLength(queued);
  });
});

describe('adding the first other person', () => {
  it('cancels a post that was made for the owner alone, also that of a replaced pass', async () => {
    const held = heldPosts();
    const { engine, store, chatId, agents, write, said, notes, prompts } = roundScene(held.say);
    const paula = agents.Paula?.id ?? '';
    write('@Paula fang an');
    (await held.next()).answer('Angefangen');
    await whenIdle(engine);
    // This makes sure that there is a session at all, since the check for null further down would
    // otherwise pass without anything having been reset.
    expect(store.groupSession(chatId, paula).sessionRef).not.toBeNull();

    write('@Paula weiter');
    await held.next();
    write('Moment');
    addPerson(engine, chatId, store.addUser('Mia'));
    expect(notes().at(-1)).toContain('Die laufende Antwort wurde angehalten.');
    // A cancelled harness may still report its session afterwards.
    store.setGroupSession(chatId, paula, { sessionRef: 'late' });
    // The held post is never answered, so this resolves only because the post was cancelled. The
    // session must be cleared once more after the late report above; otherwise Paula would
    // continue a conversation meant for the owner alone. With `readUntil` empty too, her next
    // prompt starts with the history again.
    await whenIdle(engine);
    expect(store.messages(chatId).findLast(({ agentId }) => agentId === paula)?.status).toBe('cancelled');
    expect(store.groupSession(chatId, paula)).toEqual({
      sessionRef: null,
      systemHash: null,
      readUntil: null,
    });

    write('@Paula und jetzt?');
    (await held.next()).answer('Da');
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Da');
    expect(prompts('Paula').at(-1)).toContain('(Verlauf bisher');
  });
});

it('an agent whose command line could not start gets the message with the next one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine, write, prompts, runtime } = roundScene();
  // Only the first start fails, later ones use the real fake. The agent has not read the message
  // in that case, so it must come again with the second prompt, and be gone from the third, after
  // a run that did begin.
  const start = vi.spyOn(runtime, 'start').mockReturnValueOnce(failedRun('CLI nicht gefunden'));
  write('@Paula denk an die Rechnung');
  await whenIdle(engine);
  expect(start).toHaveBeenCalled();
  write('@Paula und?');
  await whenIdle(engine);
  expect(prompts('Paula').at(-1)).toContain('denk an die Rechnung');
  write('@Paula danke');
  await whenIdle(engine);
  expect(prompts('Paula').at(-1)).not.toContain('denk an die Rechnung');
});

describe('the limits of a pass', () => {
  it('pause it with a card, and "Weiter" allows the same number of posts again', async () => {
    const other = { Paula: 'Emil', Emil: 'Paula' } as Record<string, string>;
    const { engine, chatId, write, said, notes } = roundScene((name) => `@${other[name]} du`);
    const posts = () => said().length - 1;
    write('@Paula los');
    await whenIdle(engine);
    // Paula, Emil, Paula, Emil, Paula are five posts with four changes, which the limit still
    // allows. Emil's next post would be the fifth change, and as limits are checked before a post,
    // it is not written.
    expect(posts()).toBe(5);
    expect(notes().at(-1)).toBe('[ping-pong open] Emil und Paula schreiben seit 4 Wechseln hin und her.');

    resumeRound(engine, chatId, 'continue', OWNER_ID);
    await whenIdle(engine);
    // Continuing moves the base of the count to 5 and waives the ping-pong limit. The pass then
    // stops at 13 because 13 − 5 = 8 new posts reach the limit, while the card names the total.
    // The old card is kept and changes its state from open to continued.
    expect(posts()).toBe(13);
    expect(notes().filter((note) => note.startsWith('['))).toEqual([
      '[ping-pong continued] Emil und Paula schreiben seit 4 Wechseln hin und her.',
      '[posts open] 13 Beiträge in diesem Durchgang.',
    ]);
    engine.groups.stop(chatId);
    expect(notes().at(-1)).toBe('[posts stopped] 13 Beiträge in diesem Durchgang.');
  });

  it('start no run when the monthly budget is used up', async () => {
    const { engine, store, chatId, write, notes, runtime } = roundScene();
    engine.norvRemaining = () => 0;
    // The message mentions nobody, so `choose` would need the moderator. It pauses before that,
    // because the moderator itself is a paid run; hence neither an agent nor a choice appears,
    // only the card.
    write('Wer kann helfen?');
    await whenIdle(engine);
    expect(notes()).toEqual([expect.stringMatching(/^\[budget open\] Die Kostengrenze ist erreicht/)]);
    expect(() => resumeRound(engine, chatId, 'continue', OWNER_ID)).toThrow('Die Kostengrenze ist erreicht');

    addPerson(engine, chatId, store.addUser('Mia'));
    write('Na gut');
    await whenIdle(engine);
    expect(notes().at(-1)).toMatch(/^Die Kostengrenze ist erreicht\. Olga kann/);
    expect(store.lastCycle(chatId)?.status).toBe('paused');
    expect(runtime.runs).toEqual([]);
  });

  it('go on by themselves when the monthly budget has been raised, unless the question is old', async () => {
    const { clock, engine, at, write, said, notes } = roundScene();
    const limit = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
    write(`${at('Paula')} wer lädt am Montag?`);
    await whenIdle(engine);
    engine.groups.resumeAfterCostLimit();
    expect(notes().at(-1)).toMatch(/^\[budget open\]/);

    // The budget is back, but the clock stands 25 hours later, so the question counts as old and
    // the card stays open. Setting the clock back shows that the age alone made the difference.
    limit.mockReturnValue(10);
    clock.now = new Date(Date.now() + 25 * 3_600_000);
    engine.groups.resumeAfterCostLimit();
    expect(notes().at(-1)).toMatch(/^\[budget open\]/);

    clock.now = new Date();
    engine.groups.resumeAfterCostLimit();
    await whenIdle(engine);
    expect(said().at(-1)).toBe('Paula: Paula hier');
    expect(notes()).toContainEqual(expect.stringMatching(/^\[budget continued\]/));
  });

  it('end a day later if people in a shared round have only written to each other', async () => {
    const { clock, engine, store, chatId, write, notes } = roundScene(undefined, { people: ['Mia'] });
    const limit = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
    write('Schönes Wochenende!');
    await whenIdle(engine);
    expect(notes().at(-1)).toMatch(/^\[budget open\]/);
    limit.mockReturnValue(10);
    // Same delay as in the test before, but here nobody mentioned an agent. The pause is then not
    // left open for people to decide; the cycle ends as stopped.
    clock.now = new Date(Date.now() + 25 * 3_600_000);
    engine.groups.resumeAfterCostLimit();
    expect(notes().at(-1)).toMatch(/^\[budget stopped\]/);
    expect(store.lastCycle(chatId)?.status).toBe('stopped');
  });

  it('that only people may lift still count when the monthly budget has been raised', async () => {
    let leftEur = 10;
    const { clock, engine, chatId, agents, write, notes } = roundScene(() => {
      // The budget runs out through Emil's post, so the pass pauses for the budget while the
      // deadline, a minute ahead, is not reached. An hour later the budget is free again, and the
      // next check of the limits has to stop at the deadline instead of letting the work go on.
      leftEur = 0;
      return 'Bin dran';
    });
    engine.norvRemaining = () => leftEur;
    const deadline = new Date(Date.now() + 60_000).toISOString();
    updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Emil?.id, deadline });
    write('Los');
    await whenIdle(engine);
    leftEur = 10;
    clock.now = new Date(Date.now() + 3_600_000);
    engine.groups.resumeAfterCostLimit();
    await whenIdle(engine);
    expect(notes().at(-1)).toMatch(/^\[time open\]/);
  });
});

it.each([
  ['rings, and the round waits for nobody, if it only tells them something', false, 'idle'],
  ['lets the round wait for them alone if the moderator takes it for a request', true, 'waiting'],
])('an answer that mentions somebody else %s', async (_does, isRequest, status) => {
  const { engine, store, chatId, people, picks, write } = roundScene(
    () => '@Tom, der Wagen steht in der Halle.',
    { people: ['Mia', 'Tom'] },
  );
  const rang = new Set<string>();
  engine.push = {
    notice: (message: Message) => store.addressees(message).forEach((person) => void rang.add(person)),
  } as never;
  // Paula's own turn comes from the mention and uses no entry. This one is for the decision after
  // her post: it names no speaker, and `ask_owner` alone decides whether the round rests or waits
  // for Tom. Mia wrote the request but must neither be rung nor waited for.
  picks.push({ next: [], ask_owner: isRequest });
  write('@Paula sag Tom, wo der Wagen steht', 'Mia');
  await whenIdle(engine);
  expect([...rang]).toEqual([people.Tom]);
  expect(engine.groups.info(chatId)).toMatchObject({
    status,
    ...(isRequest && { waitingFor: [people.Tom] }),
  });
});

it('the round waits only for the person whom an answer asks, and thanks for an answer need none', async () => {
  // The first post mentions two people but puts the question to Tom, so he alone is waited for. If
  // Mia's thanks gave anybody a turn, the default "Gern!" would be the last line and the final
  // check would fail.
  const answers = ['@Mia, das weiß ich nicht. @Tom, hast du den Schlüssel?', '@Mia, Tom hat ihn.'];
  const scene = roundScene(() => answers.shift() ?? 'Gern!', { people: ['Mia', 'Tom'] });
  const { engine, chatId, people, picks, write, said } = scene;
  write('@Paula wer hat den Schlüssel?', 'Mia');
  await whenIdle(engine);
  expect(engine.groups.info(chatId)).toMatchObject({ status: 'waiting', waitingFor: [people.Tom] });
  picks.push({ next: ['Paula'] });
  write('Ich', 'Tom');
  await whenIdle(engine);
  write('Danke!', 'Mia');
  await whenIdle(engine);
  expect(said().at(-1)).toBe('Mia: Danke!');
});

describe('a wake-up', () => {
  it('with nothing to say ends as a note, and its run is reported', async () => {
    const { engine, chatId, agents, notes, said } = roundScene((_name, prompt) =>
      prompt.endsWith('Antworte STILL') ? 'STILL.' : 'Hier',
    );
    const results: unknown[] = [];
    const started: string[] = [];
    const wake = (text: string) =>
      engine.groups.wake(chatId, agents.Emil?.id ?? '', text, (result) => results.push(result), {
        onStart: (runId) => started.push(runId),
      });
    expect(wake('Antworte STILL')).toBe('queued');
    await whenIdle(engine);
    expect(notes()).toContain('Emil passt');
    expect(said()).toEqual([]);
    // `passed` is an empty string and not null, because the agent gave no reason for passing. Code
    // such as `hasSaid` must compare with null; a test for truthiness would take this result for a
    // message.
    expect(results).toEqual([expect.objectContaining({ passed: '', ok: true, runId: started[0] })]);

    expect(engine.groups.wake(chatId, 'agt_left', 'Los', () => {})).toBe('gone');
  });

  it("of a live artifact shows the agent's activity there, notes its tasks at once and reports a stop", async () => {
    const { engine, store, chatId, agents } = roundScene(async (_name, _prompt, use) => {
      await use('create_task', { title: 'Zahlen', description: 'Prüfen' });
      expect(engine.rules.wokenBy(store.tasks(null)[0]?.id ?? '')).toBe('art_1');
      // The agent's own post stops the round, after the task has been created. The text returned
      // afterwards must not count as a success, and the artifact still has to be told "idle", or
      // it would show the agent as working for good.
      engine.groups.stop(chatId);
      return 'Fertig';
    });
    engine.tasks.start = () => {};
    store.artifact = () => ({ live: true }) as Artifact;
    const states: string[] = [];
    engine.live.activity = ({ artifactId, state }) => states.push(`${artifactId} ${state}`);
    const results: unknown[] = [];
    const emil = agents.Emil?.id ?? '';
    engine.groups.wake(chatId, emil, 'Klick', (result) => results.push(result), { artifactId: 'art_1' });
    await whenIdle(engine);
    expect(results).toMatchObject([{ ok: false, stopped: true }]);
    expect([states[0], states.at(-1)]).toEqual(['art_1 working', 'art_1 idle']);
  });

  it('makes the round wait for a person only with a question', async () => {
    const answers = [
      '@Mia, heute ist die Frist. @Dr. Ott weiß es.',
      'Heute ist Montag. Hast du Zeit, @Dr. Ott?',
    ];
    const { engine, store, chatId, agents, people, write, said } = roundScene(
      () => answers.shift() ?? 'STILL',
      { people: ['Mia', 'Dr. Ott'] },
    );
    const wake = () => engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Frist', () => {}, {});
    expect(wake()).toBe('queued');
    await whenIdle(engine);
    expect(engine.groups.info(chatId)?.status).toBe('idle');
    const reminder = store.messages(chatId).find(({ author }) => author === 'agent');
    expect(reminder && store.addressees(reminder)).toEqual([people.Mia, people['Dr. Ott']]);
    write('Ok', 'Mia');
    await whenIdle(engine);
    expect(said()).toHaveLength(2);
    expect(wake()).toBe('queued');
    await whenIdle(engine);
    expect(engine.groups.info(chatId)).toMatchObject({ status: 'waiting', waitingFor: [people['Dr. Ott']] });
  });

  it('in a stopped work round gets its answer, and the work stays stopped', async () => {
    const { engine, store, chatId, agents, prompts, said } = roundScene((name) => `${name}: @Paula, weiter`);
    // Work is kept from starting so that the stopped cycle created below is the state in which the
    // wake-up arrives. Emil's post mentions Paula, the lead, and a task ends as well; neither may
    // give her a turn.
    engine.groups.startWork = () => {};
    updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
    store.updateCycle(store.createCycle(chatId, null), { status: 'stopped' });
    const taskId = testTask(store, agents.Emil?.id ?? '', chatId, { status: 'done' });
    engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Frist', () => {}, {});
    engine.taskEnded(taskId);
    await whenIdle(engine);
    expect(said()).toHaveLength(1);
    expect(prompts('Paula')).toEqual([]);
    expect(store.lastCycle(chatId)?.status).toBe('stopped');
    const currentText = () => {
      // The wake-up now fails before it has a text. The failure must leave the cycle stopped as
      // well, not turn it into an idle one that a finished task could continue.
      throw new Error('Kaputt');
    };
    engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Frist', () => {}, { currentText });
    await whenIdle(engine);
    expect(store.lastCycle(chatId)?.status).toBe('stopped');
  });

  it('in a stopped work round lets people write to each other without the work going on', async () => {
    const held = heldPosts();
    const { engine, chatId, agents, write, picks, prompts } = roundScene(held.say, { people: ['Mia'] });
    updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
    await held.next();
    engine.groups.stop(chatId);
    await whenIdle(engine);
    // The first round of the loop names nobody, the second names Paula, so her prompts must number
    // 1 and then 2, counting the one from the start of the work. In the second round her post is
    // held open, so the test waits for it and not for the idle queue, which would not come before
    // the final `stop`.
    for (const next of [[], ['Paula']]) {
      engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Frist', () => {}, {});
      const reminder = await held.next();
      picks.push({ next });
      write('Bin gleich da', 'Mia');
      reminder.answer('Denkt an die Frist.');
      if (next.length > 0) await held.next();
      else await whenIdle(engine);
      expect(prompts('Paula')).toHaveLength(1 + next.length);
    }
    engine.groups.stop(chatId);
  });

  it('from outside causes one task, and takes nothing from people who have asked before it', async () => {
    const scene: RoundScene = roundScene(
      async (name, prompt, use) => {
        if (name === 'Paula') return callFromOutside();
        const guests =
          name === 'Emil' ? ['Carla', 'Dora'] : (/(\w+) kommt$/.exec(prompt.trim())?.slice(1) ?? []);
        const answers: string[] = [];
        for (const title of guests)
          answers.push(await use('create_task', { title, description: 'Bestätigen' }));
        return answers.join(' ') || 'STILL';
      },
      { agents: ['Paula', 'Emil', 'Ida'] },
    );
    const { engine, store, chatId, agents, write, said } = scene;
    // The callback above may refer to this constant although it is declared later, because it runs
    // only after `write`. It imitates a call during Paula's turn: a finished task marked as
    // external and two wake-ups for Ida arrive while Emil, asked by a person, still waits for his
    // turn.
    const callFromOutside = () => {
      const earlier = testTask(store, agents.Ida?.id ?? '', chatId, { status: 'done' });
      writeMarkers(store, earlier, { external: true }, undefined);
      engine.taskEnded(earlier);
      for (const guest of ['Anna', 'Bruno'])
        engine.groups.wake(chatId, agents.Ida?.id ?? '', `${guest} kommt`, () => {}, { external: true });
      return 'Gern';
    };
    write('@Paula ruf an. @Emil bestätige Carla und Dora');
    await whenIdle(engine);
    const created = said().flatMap((text) => text.match(/(?<=Auftrag „)\w+(?=“ angelegt)/g) ?? []);
    // Emil's two tasks come first and both are created, so the outside events neither overtake him
    // nor limit him. Ida then makes one for each wake-up, as the pattern takes the guest's name
    // from the end of her prompt.
    expect(created).toEqual(['Carla', 'Dora', 'Anna', 'Bruno']);
  });

  it("waits until a person's message to another agent is answered", async () => {
    const held = heldPosts();
    const { engine, chatId, agents, write } = roundScene(held.say);
    write('@Paula eins');
    const first = await held.next();
    write('@Paula zwei');
    // The wake-up is queued while Paula writes, after a second message to her. She has to answer
    // that one before Emil gets his turn.
    engine.groups.wake(chatId, agents.Emil?.id ?? '', 'Zeit', () => {});
    first.answer('Ja');
    for (const name of ['Paula', 'Emil']) {
      const post = await held.next();
      expect(post.name).toBe(name);
      post.answer('Gut');
    }
    await whenIdle(engine);
  });
});

describe('a finished task', () => {
  it('continues a resting round, but not a stopped one', async () => {
    const { engine, store, chatId, agents, write, prompts, notes } = roundScene();
    write('@Emil los');
    await whenIdle(engine);
    const taskId = testTask(store, agents.Emil?.id ?? '', chatId, { status: 'done' });
    engine.taskEnded(taskId);
    await whenIdle(engine);
    expect(notes()).toContain('Auftrag fertig → Emil ist dran');
    expect(prompts('Emil').at(-1)).toMatch(/Dein Auftrag „Auftrag“ ist fertig — ordne das Ergebnis/);

    write('@Emil nochmal');
    engine.groups.stop(chatId);
    engine.taskEnded(taskId);
    await whenIdle(engine);
    // The two prompts are "los" and the finished task. The round is stopped before "nochmal"
    // begins to run, and the task that ends after it must not bring Emil back.
    expect(prompts('Emil')).toHaveLength(2);
  });
});

it('continues after a storage outage that began during a post', async () => {
  const { engine, store, chatId, write, said } = roundScene((name) =>
    name === 'Paula' ? '@Emil du' : 'Gern',
  );
  const full = toStorageError(Object.assign(new Error('full'), { code: 'SQLITE_FULL' }));
  // Only the first update of the cycle fails, as if the disk were full for a moment. Emil must
  // still get his turn, and both posts must be counted in the end, so the failed write may not be
  // lost.
  vi.spyOn(store, 'updateCycle').mockImplementationOnce(() => {
    throw full;
  });
  write('@Paula los');
  await whenIdle(engine);
  expect(said().at(-1)).toBe('Emil: Gern');
  expect(store.lastCycle(chatId)).toMatchObject({ status: 'idle', posts: 2 });
});

it('rests when a step fails, and answers the next message', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const { engine, store, chatId, write, said } = roundScene();
  const groupLimits = vi.spyOn(store, 'groupLimits').mockImplementationOnce(() => {
    throw new Error('kaputt');
  });
  write('@Paula eins');
  await whenIdle(engine);
  // The check that the failing call was reached matters: without it the test would also pass if
  // the first message had simply been answered. After the failure the cycle must not stay
  // "running", or the second message would find a pass that does nothing.
  expect(groupLimits).toHaveBeenCalled();
  expect(store.lastCycle(chatId)).toMatchObject({ status: 'idle' });
  write('@Paula zwei');
  await whenIdle(engine);
  expect(said().at(-1)).toBe('Paula: Paula hier');
});

it.each([
  ['kein Netz', /^Paula konnte nicht antworten: /],
  ['Reached maximum budget ($0.25)', /^@Paula erwähnt/],
])('rings once when an agent fails with „%s“, and notes it unless the post does', async (error, note) => {
  const { engine, write, notes, said } = roundScene(() => Promise.reject(new Error(error)));
  const rang: string[] = [];
  engine.push = { notice: ({ text }: { text: string }) => rang.push(`Paula: ${text}`) } as never;
  write('@Paula los');
  await whenIdle(engine);
  expect(notes().at(-1)).toMatch(note);
  // Each ring is compared with the line of the failed post, so the push shows the same text that
  // people find in the round. For the exceeded budget the post explains itself, and the last note
  // remains the one about the mention.
  expect(rang).toEqual(said().slice(1));
  expect(rang).toHaveLength(1);
});

it('a person whom nobody can answer finds one line about it in the lists', async () => {
  const { engine, store, chatId, write } = roundScene();
  engine.runObstacle = () => 'Claude-Limit bis 12:30.';
  write('@Paula @Emil wann?');
  await whenIdle(engine);
  const text = 'Paula konnte nicht antworten: Claude-Limit bis 12:30.';
  expect(store.chat(chatId)).toMatchObject({ notices: [{ text }], lastMessage: { text, author: 'system' } });
  // Two agents were asked and neither can start, yet the history gets a single line, which names
  // the first. One line for each would repeat the same obstacle.
  expect(store.messages(chatId).filter(({ text }) => text.includes('konnte nicht'))).toHaveLength(1);
});

it('a person also reads which colleague could not begin after another one has answered', async () => {
  const { engine, store, chatId, write, said } = roundScene();
  engine.runObstacle = ({ name }) => (name === 'Emil' ? 'Claude-Limit bis 12:30.' : null);
  write('@Paula @Emil wann?');
  await whenIdle(engine);
  expect(said()).toContain('Paula: Paula hier');
  const text = 'Emil konnte nicht antworten: Claude-Limit bis 12:30.';
  expect(store.chat(chatId)?.notices).toMatchObject([{ text }]);
});

it('people read once that nobody answers a message that was stored right before a kill', async () => {
  const { engine, store, chatId, write } = roundScene();
  // Replacing `humanMessage` leaves the message stored but never taken up, which is the state
  // after a kill between the two steps. The second `init` below must find its own earlier notice
  // and not add another.
  const takeUp = vi.spyOn(engine.groups, 'humanMessage').mockImplementation(() => {});
  write('@Paula wann ziehen wir um?');
  takeUp.mockRestore();
  const notices = () =>
    store.messages(chatId).filter(({ text }) => text.includes('bevor jemand geantwortet'));
  engine.groups.init();
  engine.groups.init();
  expect(notices()).toHaveLength(1);

  write('@Paula wann denn?');
  await whenIdle(engine);
  engine.groups.init();
  expect(notices()).toHaveLength(1);
});

it('a conversation rests after a restart, and a work round asks whether to continue', async () => {
  const { engine, store, chatId, agents, write, notes, said } = roundScene();
  store.createCycle(chatId, null);
  engine.groups.init();
  expect(store.lastCycle(chatId)).toMatchObject({ status: 'idle', endReason: 'Neustart' });
  expect(notes()).toEqual([]);

  const question = store.addMessage({ chatId, author: 'human', text: 'Wann ziehen wir um?' });
  // People don't read that a reminder was cut off, because it comes again by itself.
  store.createCycle(chatId, null);
  engine.groups.init();
  expect(store.chat(chatId)?.notices).toBeUndefined();
  // This cycle has an opening message from a person, unlike the two before it, which have null.
  // That is what makes `init` leave a notice about the missing answer.
  store.createCycle(chatId, question.id);
  engine.groups.init();
  expect(store.chat(chatId)?.notices).toMatchObject([
    { text: expect.stringMatching(/^norvd wurde neu gestartet, bevor jemand geantwortet hat\./) },
  ]);

  updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
  store.createCycle(chatId, null);
  engine.groups.init();
  expect(notes()).toEqual(['[restart open] norvd wurde neu gestartet, während die Arbeitsrunde lief.']);
  write('@Paula weiter');
  await whenIdle(engine);
  expect(notes()[0]).toContain('[restart answered]');
  expect(said().at(-1)).toBe('Paula: Paula hier');
});

it.each([
  ['are told to ask again for an answer in a conversation', true, '@Paula wann?', {}],
  ['only get a card in a work round', false, '@Paula wann?', { mode: 'work', goal: 'Umziehen' }],
  ['only wait for a reminder, which comes again', false, null, {}],
])('after a restart, people %s', async (_case, isToldToAsk, question, changes) => {
  const held = heldPosts();
  const { engine, store, chatId, agents, write } = roundScene(held.say);
  const leadId = agents.Paula?.id ?? '';
  if (question) write(question);
  else engine.groups.wake(chatId, leadId, 'Erinnere an die Frist', () => {});
  await held.next();
  // The mode is changed while the post is running, so in the second case it is cut off in a work
  // round, whose card already asks people how to go on. The mark for asking again is therefore
  // expected only where a person's question in a conversation was cut off.
  updateRound(engine, chatId, { leadId, ...changes });
  store.recoverAfterRestart();
  engine.groups.init();
  const cutOff = store.messages(chatId).find(({ status }) => status === 'cancelled');
  expect([cutOff?.agentId, cutOff?.cutByRestart === true]).toEqual([leadId, isToldToAsk]);
});
