import type { Card } from '@norv/shared/records/cards';
import type { Attachment } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { ringForCutOff } from '#engine/turn/turn-end.ts';
import { finishWakeCall } from '#engine/wake/wake-calls.ts';
import { tellPeople } from '#services/announce.ts';
import { updateViewSettings } from '#services/people/view-settings.ts';
import { addPerson } from '#services/rounds/members.ts';
import { postAsAgent } from '#services/routines/announce.ts';
import { approval, pushScene } from './testing.ts';

/**
 * The cast hides that all other fields are missing. The id follows from the name, so
 * file('plan.pdf') has the id att_plan.pdf, and two files of the same name would share one id.
 */
const file = (name: string, kind: Attachment['kind'] = 'file') =>
  ({ id: `att_${name}`, name, kind }) as Attachment;

/**
 * Silences console.warn until the test ends. The returned function reads the calls anew each time,
 * so it also finds warnings that came after this setup, but it gives only the first argument of
 * each.
 */
function warnings() {
  const spy = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => spy.mockRestore());
  return () => spy.mock.calls.map(([line]) => line);
}

test('four approvals and two messages give three urgent notifications and one digest', async () => {
  const { phone, post, push, expo } = await pushScene();
  // Two minutes around noon: the third phone counts as asleep only if the scene's time falls
  // between them.
  const night = { from: '11:59', until: '12:01' };
  const [loud, discreet, asleep] = [
    phone(),
    phone(OWNER_ID, { content: 'hint' }),
    phone(OWNER_ID, { quietHours: night }),
  ];
  // Nothing is awaited between the six posts, so they are judged together. After a wait, the later
  // ones would ring on their own instead of joining the digest.
  for (const title of ['Eins', 'Zwei', 'Drei', 'Vier']) post({ card: approval(title) });
  post({ text: 'Fünf' });
  post({ text: 'Sechs' });
  await push.idle();
  const sentTo = ({ token }: { token: string }) => expo.notifications().filter(({ to }) => to === token);

  // Six news become four notifications: the first three approvals ring singly, and Vier, Fünf and
  // Sechs make up the digest with count 3. The digest keeps the urgent settings, as an approval is
  // among its news. The badge is 4 because it counts the open approvals and not the two messages.
  const urgent = { title: 'Ada', sound: 'default', interruptionLevel: 'time-sensitive', channelId: 'urgent' };
  expect(sentTo(loud)).toMatchObject([
    { ...urgent, body: 'Freigabe: Eins', categoryId: 'approval', badge: 4, priority: 'high' },
    { ...urgent, body: 'Freigabe: Zwei' },
    { ...urgent, body: 'Freigabe: Drei' },
    { ...urgent, body: '3 Neuigkeiten · Sechs', badge: 4, data: { norv: 1, kind: 'digest', count: 3 } },
  ]);
  // A phone with content 'hint' gets the same number of notifications, but no title of a card and
  // no quote in the digest.
  expect(sentTo(discreet).map(({ body }) => body)).toEqual([
    ...Array(3).fill('Ada braucht dich'),
    '3 Neuigkeiten',
  ]);
  // Quiet hours mute and drop nothing: all four still arrive, without sound and with the same
  // badge.
  const quiet = { sound: null, interruptionLevel: 'passive', priority: 'normal', badge: 4 };
  expect(sentTo(asleep)).toMatchObject(Array(4).fill(quiet));
});

// The three notices are not merged into a digest, although four news wait together. The greeting
// was posted first but goes out last, since notices go before plain messages.
test('reminders that wait and a task that fails at the same moment ring with their own words', async () => {
  const { engine, store, ada, chat, phone, post, shown } = await pushScene();
  phone();
  post({ text: 'Guten Morgen' });
  const taskId = testTask(store, ada.id, chat.id);
  tellPeople(engine, chat.id, '„Hotels“ ist hängen geblieben', { taskId });
  for (const what of ['Frist Krause', 'Tanken']) tellPeople(engine, chat.id, `Zusage wartet: „${what}“`);
  expect(await shown()).toEqual([
    'Ada | „Hotels“ ist hängen geblieben',
    'Ada | Zusage wartet: „Frist Krause“',
    'Ada | Zusage wartet: „Tanken“',
    'Ada | Guten Morgen',
  ]);
});

test('the reminder of an open card also rings on phones that want only decisions', async () => {
  const { engine, store, ada, chat, phone, shown } = await pushScene();
  phone(OWNER_ID, { level: 'decisions' });
  // Both notices belong to the same task, so apart from the wording only isReminder sets them
  // apart. The first one is no decision and stays silent at this level.
  const taskId = testTask(store, ada.id, chat.id);
  tellPeople(engine, chat.id, '„Hotels“ ist hängen geblieben', { taskId });
  tellPeople(engine, chat.id, 'Erinnerung: Freigabe', { taskId, isReminder: true });
  expect(await shown()).toEqual(['Ada | Erinnerung: Freigabe']);
});

test('a digest of more news than it quotes says how many there are', async () => {
  const { engine, phone, post, push, expo } = await pushScene();
  phone();
  // Ben's chat is a second one, so the digest has to name the sender of each quote. Of 1 + 3 = 4
  // news it quotes the last three, and the count stands for the one from Ada that is left out.
  const ben = testAgent(engine.store, { name: 'Ben' });
  post({ text: 'Frist Krause' });
  for (const text of ['Post', 'Wasser', 'Tanken']) post({ text, chatId: ben.chat.id, agentId: ben.agent.id });
  await push.idle();
  expect(expo.notifications().map(({ body }) => body)).toEqual([
    '4 Neuigkeiten, zuletzt: Ben: Post Ben: Wasser Ben: Tanken',
  ]);
});

test('a reply rings where the person wrote, and elsewhere unless an open page has it', async () => {
  // Only the performance clock is faked. Advancing it makes a reply look as if it took 59 or 61
  // seconds, while the real setTimeout goes on running.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const { engine, phone, post, change, push, expo } = await pushScene();
  const [mine, other] = [phone(), phone()];
  // Plays one turn: the person acts at `source`, a reply starts, takes `afterMs` and ends with
  // `status`. Gives the tokens of the phones that rang for it.
  const reply = async (
    source: string,
    afterMs: number,
    { page = true, viaRelay = false, status = 'done' as 'done' | 'error' | 'cancelled' } = {},
  ) => {
    expo.requests.length = 0;
    // The page answers only for the device on which the person wrote, and only for the owner. With
    // page: false nobody has the reply open.
    engine.openPages = { ask: (device, person) => () => page && device === source && person === OWNER_ID };
    push.action(OWNER_ID, { source, viaRelay });
    const { id } = post({ status: 'streaming' });
    vi.advanceTimersByTime(afterMs);
    change(id, { text: 'Fertig.', status });
    // The same final state comes twice on purpose. A second ring would show up as a repeated token
    // in the result.
    change(id, { text: 'Fertig.', status });
    await push.idle();
    // Sorted, because the order among phones does not matter here. The list `both` is compared as
    // it stands, so the tokens of the two phones have to be in ascending order.
    return expo
      .notifications()
      .map(({ to }) => to)
      .sort();
  };
  const both = [mine.token, other.token];
  expect(await reply(mine.device.id, 59_000)).toEqual([mine.token]);
  // The open page has the reply, and it took less than a minute, so no phone rings. The case with
  // 61 seconds below differs only in time and rings on both, so the limit lies between the two.
  expect(await reply('local', 59_000)).toEqual([]);
  // Without an open page even a short reply of 12 seconds rings on both phones.
  expect(await reply('local', 12_000, { page: false })).toEqual(both);
  // The source is none of the two phones and came via the relay. Even with no page open, neither
  // phone rings in its place.
  expect(await reply('dev_hidden', 59_000, { page: false, viaRelay: true })).toEqual([]);
  expect(await reply('local', 61_000)).toEqual(both);
  expect(await reply('local', 61_000, { status: 'error' }), 'a reply that has failed').toEqual(both);
  // A cancelled reply stays silent even after the time at which a finished or failed one rings.
  expect(await reply('local', 61_000, { status: 'cancelled' })).toEqual([]);
});

test('a message that its person has seen meanwhile rings nowhere, but notices and cards do', async () => {
  const { store, chat, phone, post, shown } = await pushScene();
  phone();
  post({ text: 'Guten Morgen' });
  post({ author: 'system', text: 'Zusage wartet', taskId: 'tsk_1' });
  const { created } = post({ card: approval('Mail an Meyer') });
  // The marker is set to the time of the card, the last of the three, so all of them count as seen
  // before anything has gone out. Only the plain greeting is dropped for that.
  store.moveSeenMarkers(OWNER_ID, { [chat.id]: created });
  // The seen marker covers its whole millisecond.
  await vi.waitUntil(() => Date.now() > Date.parse(created), { interval: 1 });
  // Created after the marker, so it rings like any unseen message.
  post({ text: 'Die Post ist da' });
  expect(await shown()).toEqual([
    'Ada | Freigabe: Mail an Meyer',
    'Ada | Zusage wartet',
    'Ada | Die Post ist da',
  ]);
});

test('reminders and posts of routines also ring if a page has shown them meanwhile', async () => {
  const { engine, store, chat, ada, phone, shown } = await pushScene();
  phone();
  const { workspaceId } = chat;
  const place = { workspaceId, agentId: ada.id, chatId: chat.id };
  const { id: commitmentId } = store.createCommitment({
    ...place,
    ...{ text: 'Steuer', trigger: 'time', due: new Date().toISOString() },
  });
  // The reminder is posted through the end of a wake call, which needs a run and a commitment that
  // exist in the store.
  const runId = store.startRun({ agentId: ada.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const reason = { kind: 'commitment', commitmentId } as const;
  const wakeUp = { runId, agent: ada, chat, reason, begun: 0, comesAgain: false };
  const usage = { tokensIn: 1, tokensOut: 1, usd: 0, model: 'sonnet' };
  const end = { type: 'done', text: '', usage, sessionRef: 'ses_1' } as const;
  finishWakeCall(engine, wakeUp, 'Denk an die Steuer.', end, () => {});
  const routine = store.createRoutine({
    ...place,
    ...{ title: 'Tablette', kind: 'message', text: 'Nimm die Tablette.', schedule: 'täglich 08:00' },
    ...{ alsoAtNight: false, messageId: null },
  });
  postAsAgent(engine, routine, routine.text);
  // The newest message is the routine's post, so the marker covers the reminder as well. A plain
  // message would now be dropped, as in the test before.
  store.moveSeenMarkers(OWNER_ID, { [chat.id]: store.messages(chat.id).at(-1)!.created });
  expect(await shown()).toEqual(['Ada | Denk an die Steuer.', 'Ada | Nimm die Tablette.']);
});

test('notifications ring later if Expo was out of reach, as far as they are still needed', async () => {
  // The pauses between attempts last minutes, so the timers are faked and `minutes` moves them on.
  // This has to happen before pushScene, so that the service starts with the faked timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  warnings();
  const { store, chat, phone, post, change, expo, shown } = await pushScene();
  const minutes = (count: number) => vi.advanceTimersByTime(count * 60_000);
  phone();
  const { created } = post({ text: 'Guten Morgen' });
  const { id } = post({ card: approval('Mail an Meyer') });
  post({ author: 'system', text: 'Zusage wartet', taskId: 'tsk_1' });
  // This fault makes Expo answer with status 502, which ExpoClient throws as ExpoUnavailable, the
  // kind of error after which a later attempt makes sense.
  expo.fault = 'html';
  // Failed attempts are recorded too, so the lists in this test count attempts and not deliveries.
  expect(await shown()).toHaveLength(3);

  // The marker covers only the greeting, and the approval is then closed. Both have lost their
  // purpose before the next attempt, so only the notice is tried again.
  store.moveSeenMarkers(OWNER_ID, { [chat.id]: created });
  change(id, { card: approval('Mail an Meyer', { status: 'approved' }) });
  minutes(1);
  expect(await shown()).toEqual(['Ada | Zusage wartet']);
  // The attempt after one minute has failed as well. The next one, within five more minutes, gets
  // through.
  expo.fault = null;
  minutes(5);
  expect(await shown()).toEqual(['Ada | Zusage wartet']);

  // A refusal is final and gives one attempt. With Expo out of reach there are four: the first one
  // and three repeats. The pauses add up to 81 minutes, which leaves room for a fifth attempt that
  // must not come.
  for (const [fault, attempts] of [
    ['refuse', 1],
    ['html', 4],
  ] as const) {
    expo.fault = fault;
    post({ text: 'Hallo' });
    // `shown` empties the record, so the attempts of each pause are collected here.
    const sent = await shown();
    for (const pause of [1, 5, 15, 60]) {
      minutes(pause);
      sent.push(...(await shown()));
    }
    expect(sent).toEqual(Array(attempts).fill('Ada | Hallo'));
  }
});

test('an answer that a restart has cut off rings, unless another one follows', async () => {
  const { engine, store, ada, chat, phone, shown } = await pushScene();
  phone();
  const ben = testAgent(store, { name: 'Ben' });
  // Both agents get a run and a half-written answer. These go straight into the store, so nothing
  // rings for them before the restart is played.
  for (const [agent, { id: chatId }] of [[ada, chat] as const, [ben.agent, ben.chat] as const]) {
    const runId = store.startRun({ agentId: agent.id, chatId, kind: 'short', runtime: 'mock' });
    const answer = { chatId, agentId: agent.id, author: 'agent', status: 'streaming', runId } as const;
    store.addMessage({ ...answer, text: 'Das Angebot ist' });
  }
  // A turn still waits in Ben's chat and will bring another answer, so his cut-off one needs no
  // notification. Ada has none waiting, and hers rings.
  const waiting = { cause: 'message', ref: 'msg_1', agentId: ben.agent.id, chatId: ben.chat.id } as const;
  store.addWaitingTurn({ ...waiting, created: '2026-05-04' });
  // The recovery comes first, since ringForCutOff deals with the answers that the restart has cut
  // off.
  store.recoverAfterRestart();
  ringForCutOff(engine);
  expect(await shown()).toEqual([
    'Ada | Antwort abgebrochen, weil norvd neu gestartet wurde. Wenn dir etwas fehlt, frag noch einmal.',
  ]);
});

test('pages have the whole time to answer, also when another notification goes out before', async () => {
  const batchMs = 200;
  const { engine, phone, post, change, push, expo } = await pushScene({ batchMs });
  phone();
  const asked: number[] = [];
  // Array.push returns the new length, so the comparison is always true: the page notes when it
  // was asked and says that it has the reply.
  engine.openPages = { ask: () => () => asked.push(performance.now()) > 0 };
  push.action(OWNER_ID, { source: 'local', viaRelay: false });
  const { id } = post({ status: 'streaming' });
  post({ card: approval('Mail an Meyer') });
  // The approval starts a batch at 0 ms, and the reply ends at about 100 ms. If it simply joined
  // that batch, the page would be asked at 200 ms, only 100 ms after the reply.
  await new Promise((resolve) => setTimeout(resolve, batchMs / 2));
  const replied = performance.now();
  change(id, { text: 'Fertig.', status: 'done' });
  await vi.waitFor(() => expect(asked).toHaveLength(1), 5000);
  // The page must be asked a full 200 ms after the reply. The 10 ms allow for timers that fire
  // slightly early.
  expect(asked[0]! - replied).toBeGreaterThan(batchMs - 10);
  await push.idle();
  // The approval alone rings, because the page has claimed the reply.
  expect(expo.notifications().map(({ body }) => body)).toEqual(['Freigabe: Mail an Meyer']);
});

test('no part of a secret of the team or of the writer goes out, but nobody can test guesses', async () => {
  const { engine, store, ada, phone, post, push, expo } = await pushScene();
  const mia = store.addUser('Mia');
  phone();
  // A secret without an owner belongs to the team. Spreading an undefined owner adds no field.
  const secret = (key: string, value: string, owner?: string) =>
    engine.vault.create({ key, value, ...(owner && { owner }) });
  // The underscores and asterisks in the values are also markup, which notifications lose. They
  // check that a secret is still found whole and leaves no rest.
  secret('TEAM', '_ab*cd_Geheim_42_');
  secret('MIAS', '__mias__Wort__', mia);
  secret('OLGAS', 'olgas.Wort.7', OWNER_ID);
  const chatId = testRound(store, OWNER_ID, [mia], [ada.id]);
  store.setChatTitle(chatId, 'Code _ab*cd_Geheim_42_');
  const said = { chatId, author: 'human', agentId: null, userId: mia } as const;
  // With the space and the 17 characters of the secret, the text has 165 + 1 + 17 = 183. If it
  // were shortened before the secret is replaced, a part could remain that no longer matches the
  // stored value.
  const padding = 'x'.repeat(165);
  post({ ...said, text: 'Es ist _ab*cd_Geheim_42_ und __mias__Wort__' });
  // Waiting after each message keeps the four apart. Together they would end up in a digest.
  await push.idle();
  post({ ...said, text: `${padding} _ab*cd_Geheim_42_` });
  await push.idle();
  // The spoken text of a memo is quoted as well, so it has to be masked like written text. The
  // attachment exists only in the emitted event, not in the store.
  const memo = { ...file('memo', 'voice'), transcript: 'Tür: _ab*cd_Geheim_42_' };
  const sent = store.addMessage({ ...said, text: '' });
  engine.emit({ type: 'message.new', message: { ...sent, attachments: [memo] } });
  await push.idle();
  // This secret belongs to the owner and not to Mia, who writes. Replacing it would tell the
  // people who see the message that the guess was right, so it goes out as it is.
  post({ ...said, text: 'Rate ich olgas.Wort.7?' });
  await push.idle();
  const shown = expo.notifications().map(({ title, body }) => `${title} | ${body}`);
  expect(shown).toEqual([
    'Code ••• | Mia: Es ist ••• und •••',
    `Code ••• | Mia: ${padding} •••`,
    'Code ••• | Mia: Sprachmemo: Tür: •••',
    'Code ••• | Mia: Rate ich olgas.Wort.7?',
  ]);
});

test('people hear of a memo and of a round they were added to, and without content only where it is', async () => {
  const { engine, store, ada, phone, post, push, expo } = await pushScene();
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  const loud = phone(mia);
  const discreet = phone(mia, { content: 'hint' });
  const toms = phone(tom);
  const shown = async ({ token }: { token: string }) => {
    await push.idle();
    // Gives the lines of one phone only. The empty array makes flatMap leave out those of the
    // others.
    return expo.notifications().flatMap(({ to, title, body }) => (to === token ? `${title} | ${body}` : []));
  };
  const { id: chatId } = engine.groups.create(
    { title: 'Abmahnung Tom', memberIds: [ada.id], peopleIds: [tom] },
    OWNER_ID,
  );
  expect(await shown(toms)).toEqual(['Abmahnung Tom | Nutzer hat dich dazugeholt']);
  expo.requests.length = 0;
  addPerson(engine, chatId, mia);
  expect(await shown(loud)).toEqual(['Abmahnung Tom | Nutzer hat dich dazugeholt']);
  // The title of a round can give away its subject, so a phone without content gets the general
  // word Runde instead.
  expect(await shown(discreet)).toEqual(['Runde | Hier gibt es Neues']);
  // Tom is already in the round and hears nothing when Mia is added.
  expect(await shown(toms)).toEqual([]);
  expo.requests.length = 0;

  const message = store.addMessage({ chatId, author: 'human', userId: tom });
  engine.emit({ type: 'message.new', message: { ...message, attachments: [file('memo', 'voice')] } });
  // The waits keep memo, live page and card as separate notifications in a known order.
  await push.idle();
  push.artifact(mia, { artifactId: 'art_1', title: 'Schulden', text: 'Neu: 5 €' });
  await push.idle();
  post({ chatId, card: { type: 'group-paused', text: '', status: 'open' } as Card });
  // The card has an empty text, so its wording comes from the service, and only the title is
  // checked.
  expect(await shown(loud)).toEqual([
    'Abmahnung Tom | Tom: Sprachmemo',
    'Schulden | Neu: 5 €',
    expect.stringContaining('Abmahnung Tom | '),
  ]);
  // An open card has other words than mere news, even where the content is left out.
  expect(await shown(discreet)).toEqual([
    'Runde | Hier gibt es Neues',
    'Live-Seite | Hier gibt es Neues',
    'Runde | Hier wartet etwas auf dich',
  ]);
});

test('in rounds people are notified only of each other’s messages and of those addressed to them', async () => {
  const { store, phone, post, push, ada, shown, expo } = await pushScene();
  const mia = store.addUser('Mia');
  const [owners, mias] = [phone(), phone(mia)];
  // This chat is the owner's own. Mia's phone is registered too, so the single line below also
  // shows that hers stays silent.
  post({ text: 'Nur für den Besitzer' });
  expect(await shown()).toEqual(['Ada | Nur für den Besitzer']);

  const round = { chatId: testRound(store, OWNER_ID, [mia], [ada.id]) };
  const byMia = { ...round, author: 'human', agentId: null, userId: mia } as const;
  // The mention keeps its name without the id, the link keeps its label without the address, and
  // the emphasis goes. Only the owner's phone rings, as Mia wrote this herself.
  post({ ...byMia, text: `@[Ada](${ada.id}) *wann* kommt [der Plan](https://example.org)?` });
  await push.idle();
  expect(expo.notifications()).toMatchObject([
    { to: owners.token, title: 'Runde', body: 'Mia: @Ada wann kommt der Plan?', categoryId: 'message' },
  ]);
  expo.requests.length = 0;

  // Posting an agent's message in a round rings nowhere at first. The copy with `mentions` is what
  // makes it Mia's, once it is handed to push.notice.
  const question = { ...post({ ...round, text: `@[Mia](${mia}) Reicht Freitag?` }), mentions: [mia] };
  expect(await shown()).toEqual([]);
  push.notice(question);
  // The same notice twice must give one notification.
  push.notice(question);
  await push.idle();
  expect(expo.notifications()).toMatchObject([{ to: mias.token, body: 'Ada: @Mia Reicht Freitag?' }]);
});

test('a message loses its markup and nothing else', async () => {
  const { phone, post, shown } = await pushScene();
  phone();
  // The heading, quote and list marks go, and the lines are joined by spaces. What only looks like
  // markup stays: the underscores in the file name, #12, the > between words, the asterisks in 3 *
  // 4 and in Kolleg*innen.
  const text =
    '## Stand\n> **Fertig:** `rechnung_2026_05.pdf` zu _Rechnung #12_\n* Soll > Haben, also 3 * 4 ***Euro*** mehr für Kolleg*innen';
  post({ text });
  expect(await shown()).toEqual([
    'Ada | Stand Fertig: rechnung_2026_05.pdf zu Rechnung #12 Soll > Haben, also 3 * 4 Euro mehr für Kolleg*innen',
  ]);
  post({ card: { type: 'question', question: '**Giro** oder Spar?', status: 'open' } as Card });
  // The single asterisk is part of the command. Without it the person would approve something
  // other than what is shown.
  post({ card: approval('Befehl: rm *.log') });
  expect(await shown()).toEqual(['Ada | Fragt: Giro oder Spar?', 'Ada | Freigabe: Befehl: rm *.log']);
});

test('no notification is sent for a chat that was deleted meanwhile', async () => {
  const { engine, store, ada, phone, post, shown } = await pushScene();
  phone();
  const chatId = testRound(store, OWNER_ID, [], [ada.id]);
  post({ chatId, card: approval('Mail an Meyer') });
  post({ text: 'Bleibt' });
  // The deletion comes while the approval still waits to go out. News of the other chat must not
  // be lost with it.
  deleteChat(engine, chatId);
  expect(await shown()).toEqual(['Ada | Bleibt']);
});

test('a finished task is one notification, with the files that its run adds while it waits', async () => {
  const { store, ada, chat, phone, post, push, expo, shown } = await pushScene();
  phone();
  phone();
  const taskId = testTask(store, ada.id, chat.id);
  const links = { content: '', files: [], links: [] };
  // The closing words and the result card share the taskId, so they become one notification, which
  // takes the kind of the card.
  const closing = post({ taskId, text: 'Der Plan liegt bei.' });
  post({ taskId, card: { type: 'result', taskId, title: 'Reiseplan', ...links, status: 'new' } });
  // Comes before the wait, so the file still gets into the same notification. Only the PDF is
  // named and linked; the voice memo is left out.
  push.files(closing, [file('plan.pdf'), file('memo.m4a', 'voice')]);
  await push.idle();
  expect(expo.notifications()).toMatchObject(
    Array(2).fill({
      title: 'Ada',
      body: 'Ergebnis: Reiseplan · Der Plan liegt bei. · „plan.pdf“',
      data: { kind: 'result', cardType: 'result', taskId, attachmentId: 'att_plan.pdf' },
    }),
  );
  expo.requests.length = 0;

  // The result has already gone out, so these files need a notification of their own. The two
  // calls are added up to 2 + 1 = 3 files, once for each phone.
  push.files(closing, [file('a.pdf'), file('b.pdf')]);
  push.files(closing, [file('c.pdf')]);
  expect(await shown()).toEqual(Array(2).fill('Ada | Ada hat dir 3 Dateien geschickt'));
});

test('the files of a task in a round ring only for the person who has asked for it, like its last words', async () => {
  const { store, ada, phone, post, push, expo } = await pushScene();
  const mia = store.addUser('Mia');
  phone();
  const mias = phone(mia);
  const chatId = testRound(store, OWNER_ID, [mia], [ada.id]);
  const taskId = testTask(store, ada.id, chatId, { requestedBy: mia });
  // The task was requested by Mia, so its last words go to her and not to the owner, though both
  // are in the round.
  const closing = post({ chatId, taskId, text: 'Der Plan liegt bei.' });
  await push.idle();
  push.files(closing, [file('plan.pdf')]);
  await push.idle();
  // Two entries for one phone: the closing words, and the files that came after they were sent.
  expect(expo.notifications().map(({ to }) => to)).toEqual([mias.token, mias.token]);
});

test('cards that need their whole text get no buttons, and the topic of a chat counts as content', async () => {
  const { store, phone, post, push, expo } = await pushScene();
  phone(OWNER_ID, { content: 'hint' });
  const key = 'mcp__computer_use__open_app|visible:com.example.app';
  post({ card: approval('Sichtbar bedienen', { grant: { key, label: '', scopes: [] } }) });
  post({ card: approval('App holen', { confirmLabel: 'Ist da' }) });
  await push.idle();
  // The card with this grant key gets no category at all, and the one with its own confirmLabel
  // gets a different category from the usual 'approval'.
  expect(expo.notifications().map(({ categoryId }) => categoryId)).toEqual([undefined, 'approval-here']);
  expo.requests.length = 0;

  const { chat } = testAgent(store, { name: 'Kim' });
  // Sets the topic directly in the database. It must not appear on the phone that shows no
  // content, which therefore gets the agent's name as the title.
  statement(store.db, "UPDATE chats SET type = 'norv', topic = 'Kündigung Meyer' WHERE id = ?").run(chat.id);
  post({ chatId: chat.id, agentId: chat.agentId, text: 'Der Brief ist fertig.' });
  await push.idle();
  expect(expo.notifications()).toMatchObject([{ title: 'Kim', body: 'Kim hat sich gemeldet' }]);
});

test('closed cards give one silent badge update with the number of the inbox', async () => {
  const { store, phone, post, change, push, expo } = await pushScene();
  const [first, second] = [phone(), phone()];
  // With notifications off, this phone also gets no badge update, so it is missing from the
  // request below.
  phone(OWNER_ID, { level: 'off' });
  const cards = ['Eins', 'Zwei', 'Drei', 'Vier'].map((title) => post({ card: approval(title) }));
  const links = { content: '', files: [], links: [] };
  const result = { type: 'result', taskId: null, title: 'Plan', ...links, status: 'new' } as const;
  post({ card: result });
  await push.idle();
  expo.requests.length = 0;

  // Closes three of the four approvals at once, which must give one update and not three. One
  // approval stays open, and the result does not count yet, so the badge is 1.
  for (const { id } of cards.slice(1)) change(id, { card: approval('', { status: 'approved' }) });
  await push.idle();
  const data = { norv: 1, kind: 'badge' };
  const update = { badge: 1, _contentAvailable: true, data };
  // toEqual allows no further fields, so this also proves that the update has neither text nor
  // sound.
  expect(expo.requests).toEqual([[first, second].map(({ token }) => ({ to: token, ...update }))]);

  // With the tasks view, the inbox shows results as well.
  updateViewSettings(store, OWNER_ID, { tasks: true });
  const warned = warnings();
  // The first update with the number 2 (one approval and one result) is refused, so the next
  // change sends it again. After that the phones have the number, and the third round sends
  // nothing, hence two requests for three changes.
  for (const fault of ['refuse', null, null] as const) {
    expo.fault = fault;
    change(cards[1]!.id, { card: approval('', { status: 'approved' }) });
    await push.idle();
  }
  expect(warned()).toEqual(['[norvd] Push: Nicht so.']);
  expect(expo.requests.slice(1).map((request) => request.map(({ badge }) => badge))).toEqual([
    [2, 2],
    [2, 2],
  ]);
});

test('a token that Expo calls dead is removed, and a late receipt spares the one that came after it', async () => {
  const { engine, store, phone, push, expo, post } = await pushScene();
  const { devices } = engine;
  const signedOut = () =>
    statement(store.db, "SELECT object, data FROM audit WHERE actor = 'norv' AND action = ?").all(
      'device.push.signed_out',
    );
  const [gone, renewed, stale] = [phone(), phone(), phone()];
  // Refused at sending, so this token is removed at once, without waiting for a receipt.
  expo.refusedTokens.set(gone.token, 'DeviceNotRegistered');
  post({ text: 'Hallo' });
  await push.idle();
  const audited = ({ device }: typeof gone) => ({
    object: device.id,
    data: '{"reason":"DeviceNotRegistered"}',
  });
  expect(signedOut()).toEqual([audited(gone)]);

  // A plain call this soon after sending asks for nothing. The argument in the calls below makes
  // it ask at once.
  await push.checkReceipts();
  expect(expo.receiptRequests).toEqual([]);
  for (const { token } of [renewed, stale]) expo.failedReceipts.set(token, 'DeviceNotRegistered');
  // The token changes between sending and receipt. The bad receipt concerns the old token, so the
  // new one must stay.
  devices.update(renewed.device.id, { pushToken: 'ExponentPushToken[fresh-token]' });
  await push.checkReceipts(true);
  // The second call finds no receipts left to ask for, so only one request is recorded.
  await push.checkReceipts(true);
  expect(expo.receiptRequests.map((ids) => ids.sort())).toEqual([['ticket-1', 'ticket-2']]);
  expect(devices.withPush().map(({ token }) => token)).toEqual(['ExponentPushToken[fresh-token]']);
  expect(signedOut()).toEqual([audited(gone), audited(stale)]);
});

test('a failure reaches neither the turn nor the log with a token in it', async () => {
  const accessToken = 'very-secret';
  const { engine, phone, post, push, expo } = await pushScene({ accessToken });
  const warned = warnings();
  const { device, token } = phone();
  // This code has no hint of its own in ExpoClient, so Expo's message is used, and that quotes the
  // token. Only the part in brackets is replaced, which leaves ExponentPushToken[…].
  expo.refusedTokens.set(token, 'DeveloperError');
  expect(await push.test(device.id)).toEqual({ ok: false, hint: '"ExponentPushToken[…]" failed' });
  expect(expo.headers[0]).toMatchObject({ authorization: `Bearer ${accessToken}` });

  expo.refusedTokens.clear();
  // Three ways to a hint: the text of Expo's error, the status if the answer has no such text, and
  // also the status 200 if the list of outcomes is missing.
  for (const [fault, hint] of [
    ['refuse', 'Nicht so.'],
    ['html', 'Expo antwortet 502'],
    ['empty', 'Expo antwortet 200'],
  ] as const) {
    expo.fault = fault;
    expect(await push.test(device.id)).toEqual({ ok: false, hint });
    expect(push.last()).toMatchObject({ ok: false, hint });
  }
  // From here on no connection comes about. The system's own error text differs, so the pattern
  // allows for several.
  expo.close();
  expect((await push.test(device.id)).hint).toMatch(/^Expo nicht erreichbar: .*(ECONN|SOCKET)/);

  // The devices are looked up only after post has returned, so the error thrown there ends up in
  // the log and not in the turn that posted.
  post({ text: 'Hallo' });
  vi.spyOn(engine.devices, 'withPush').mockImplementation(() => {
    throw new Error('database is locked');
  });
  await push.idle();
  expect(warned().at(-1)).toBe('[norvd] Push: database is locked');
  expect(warned().join()).not.toMatch(/very-secret|phone-number/);
});

test('messages go out in parts of 100, and each stays within what Expo takes', async () => {
  const { store, chat, phone, push, expo, post } = await pushScene();
  const phones = Array.from({ length: 130 }, () => phone());
  await push.hint('Neues Gerät', '„Handy“ zulassen?', { kind: 'device-request' }, OWNER_ID);
  expect(expo.requests.map(({ length }) => length)).toEqual([100, 30]);
  expect(push.last()).toMatchObject({ ok: true, hint: null });

  // Leaves one of the 130 phones, so that the sendings below are no longer split into parts.
  for (const { device } of phones.slice(1))
    store.db.prepare('DELETE FROM devices WHERE id = ?').run(device.id);
  // The euro sign takes three bytes in UTF-8, so this is 15,000 bytes with only 5000 characters. A
  // limit that counted characters would let too much through.
  const long = '€'.repeat(5000);
  const message = store.message(putMessage(store, chat.id, { author: 'agent', text: long }))!;
  // Four ways by which a long text can get into a notification: a message, a file name, the title
  // and text of a live page, and a card.
  push.notice(message);
  push.files(message, [{ ...file(long), id: 'att_1' }]);
  push.artifact(OWNER_ID, { artifactId: 'art_1', title: long, text: long });
  post({ card: approval(long) });
  await push.idle();
  expect(push.last()).toMatchObject({ ok: true });
});
