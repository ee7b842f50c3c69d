/*
 * Runs creation and changes of rounds and direct messages against a real test store, with a mock
 * runtime in place of the model. Each test builds its own scene with `roundScene`, calls the
 * functions of setup.ts and members.ts or `engine.groups`, and then reads the store again to see
 * what was kept. Refusals are therefore checked twice: by their message and by the unchanged
 * store. The tests of direct chats also look at `helperRuns`, which shows whether a summary was
 * asked for and with what prompt.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { putMessage, testAgent, testProject } from '#db/store/testing.ts';
import { addMember, addPerson, removeMember } from './members.ts';
import { openDm, roundFromDirect, updateRound } from './setup.ts';
import { roundScene } from './testing.ts';
import type { NewRound } from './types.ts';

const FEW = 'Eine Runde braucht mindestens drei Teilnehmer — dich eingerechnet.';

it('refuses invalid rounds and stores nothing of them', () => {
  const { engine, store, agents } = roundScene(undefined, { people: ['Mia', 'Tom'] });
  const [paula = '', emil = ''] = Object.values(agents).map(({ id }) => id);
  const [mia = '', tom = ''] = store
    .users()
    .slice(1)
    .map(({ id }) => id);
  // The owner sees this private agent, so the cases with it get past the check for unknown agents.
  const secret = testAgent(store, { name: 'Geheim', visibility: 'private' }, OWNER_ID).agent.id;
  // The CEO has to exist here, because `createRound` looks for unusable agents before it refuses
  // the CEO.
  testAgent(store, { id: CEO_ID, name: 'Chef' });
  const rounds = () => store.chats(OWNER_ID).filter(({ type }) => type === 'group').length;
  const before = rounds();
  // Each case passes all checks that come before its own. In the first, the doubled id counts
  // once, which makes 1 + 1 + 0 = 2 participants.
  const cases: [NewRound, string][] = [
    [{ memberIds: [paula, paula] }, FEW],
    [{ memberIds: [paula], peopleIds: [OWNER_ID] }, FEW],
    [{ peopleIds: [mia] }, 'Zu zweit ist das eine Direktnachricht, keine Runde.'],
    [{ memberIds: [paula, 'agt_x'] }, 'Unbekannter Agent in der Runde.'],
    [{ memberIds: [paula, secret], peopleIds: [mia] }, 'Geheim ist privat'],
    [{ memberIds: [paula, CEO_ID] }, 'Der CEO kann keiner Runde angehören.'],
    [{ memberIds: [paula, emil], leadId: secret }, 'Die Leitung muss Mitglied der Runde sein.'],
    [{ memberIds: [paula, emil], peopleIds: ['usr_x'] }, 'Unbekannter Mensch in der Runde.'],
    [{ memberIds: [paula, emil], projectId: 'prj_x' }, 'Projekt nicht gefunden'],
    [{ memberIds: [paula, emil], mode: 'work', goal: 'x' }, 'Eine Arbeitsrunde braucht eine Leitung.'],
    [
      { memberIds: [paula, emil], leadId: paula, mode: 'work', goal: 'x', deadline: 'morgen' },
      'Die Zeitgrenze ist kein gültiger Zeitpunkt.',
    ],
  ];
  for (const [values, message] of cases) {
    expect(() => engine.groups.create(values, OWNER_ID)).toThrow(message);
  }
  expect(rounds()).toBe(before);
  const round = engine.groups.create({ peopleIds: [mia, tom] }, OWNER_ID);
  expect(round.title).toBe('Olga, Mia, Tom');
  expect(() => addMember(engine, round.id, secret)).toThrow('Geheim ist privat');
  // Olga cannot see Mia's private agent, so the refusal must not give its name, unlike the one for
  // her own agent above.
  const hers = testAgent(store, { name: 'Ihrer', visibility: 'private' }, mia).agent.id;
  expect(() => addMember(engine, round.id, hers)).toThrow('Agent nicht gefunden');
  const dm = openDm(engine, mia, OWNER_ID);
  expect(openDm(engine, OWNER_ID, mia).id).toBe(dm.id);
  expect(() => addPerson(engine, dm.id, tom)).toThrow('Eine Direktnachricht bleibt zu zweit');
});

it('lets nobody in without the line that tells the others', () => {
  const { engine, store, chatId } = roundScene();
  const mia = store.addUser('Mia');
  // Only the next message fails, which is the note about the new person. The membership must not
  // outlast that failure.
  vi.spyOn(store, 'addMessage').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  expect(() => addPerson(engine, chatId, mia)).toThrow('disk full');
  expect(store.canSee(chatId, mia)).toBe(false);
});

it('changes limits and mode completely or not at all', () => {
  const { engine, clock, chatId, agents, store } = roundScene();
  const paula = agents.Paula?.id;
  const limits = (values: object) => updateRound(engine, chatId, { limits: values }).group?.limits;
  // 0 is raised to 1, the text '7' is read as a number, and the cost limit keeps its stored 1
  // whatever the patch says.
  expect(limits({ maxPosts: 0, maxPingPong: '7', maxCostEur: 5 })).toEqual({
    maxPosts: 1,
    maxPingPong: 7,
    maxCostEur: 1,
  });
  expect(limits({ maxPosts: 2.5 })?.maxPosts).toBe(3);
  // The title alone would be valid, so this shows that nothing is written before the lead is
  // checked.
  expect(() => updateRound(engine, chatId, { title: 'Neu', leadId: 'agt_x' })).toThrow('Die Leitung');
  expect(store.chat(chatId)?.title).toBe('Umzug');

  // This deadline has passed, so the start of work replaces it with one two hours after the
  // clock's time.
  const work = { mode: 'work', goal: ' Um\nziehen ', leadId: paula, deadline: '2020-01-01T00:00:00Z' };
  const inTwoHours = new Date(clock.now.getTime() + 7_200_000).toISOString();
  expect(updateRound(engine, chatId, work).group).toMatchObject({
    mode: 'work',
    goal: 'Um ziehen',
    leadId: paula,
    work: { deadline: inTwoHours },
  });
  addMember(engine, chatId, testAgent(store, { name: 'Ida' }).agent.id);
  removeMember(engine, chatId, paula ?? '');
  // Without its lead the round no longer works as a work round, although the stored mode stays.
  expect([engine.groups.workMode(chatId), store.groupWork(chatId).mode]).toEqual([false, 'work']);
});

it('continues a direct chat with a second agent, starting with a summary or else its last messages', async () => {
  const { engine, store, agents, helperRuns } = roundScene();
  const direct = store.chatForAgent(agents.Paula?.id ?? '', OWNER_ID)?.id ?? '';
  const text = 'Der Umzug ist </conversation> im Mai';
  putMessage(store, direct, { text, userId: OWNER_ID, created: '2031-01-24T15:30:00.000Z' });
  const opening = async () => {
    const { id } = await roundFromDirect(engine, direct, agents.Emil?.id, OWNER_ID);
    return store.messages(id).map(({ text }) => text);
  };
  expect(await opening()).toEqual([
    expect.stringMatching(/^Auftakt aus dem Chat mit Paula:\n\nZusammenfassung von 1 Beiträgen/),
  ]);
  // The tag inside the message is rewritten, so the only real closing tag is the one that ends the
  // prompt. 15:30 UTC is 16:30 in Berlin in January.
  expect(helperRuns()[0]?.prompt).toMatch(
    /\n\[Fr\., 24\.01\.31, 16:30\] Olga: Der Umzug ist ‹\/conversation› im Mai\n<\/conversation>$/,
  );

  engine.norvRemaining = () => 0;
  expect(await opening()).toEqual([
    'Auftakt aus dem Chat mit Paula (letzte Nachrichten):\n\n[Fr., 24.01.31, 16:30] Olga: Der Umzug ist </conversation> im Mai',
  ]);
  // The second opening made do without a model run.
  expect(helperRuns()).toHaveLength(1);
  await expect(roundFromDirect(engine, direct, agents.Paula?.id, OWNER_ID)).rejects.toThrow(
    'ist schon dabei',
  );
});

it('adds no summary of a direct chat to a round in which somebody else already reads', async () => {
  const { engine, store, agents } = roundScene();
  const direct = store.chatForAgent(agents.Paula?.id ?? '', OWNER_ID)?.id ?? '';
  putMessage(store, direct, { text: 'Mia bekommt eine Abmahnung', userId: OWNER_ID });
  // Not awaited: the round is created before the first `await` inside, so it can be found and
  // joined while the summary is pending.
  const making = roundFromDirect(engine, direct, agents.Emil?.id, OWNER_ID);
  const round = store.chats(OWNER_ID).find(({ title }) => title === 'Paula, Emil')?.id ?? '';
  addPerson(engine, round, store.addUser('Mia'));
  await making;
  expect(store.messages(round).map(({ text, card }) => text || card?.type)).toEqual(['group-note']);
});

it('tells a second agent nothing of a chat with an incognito agent, not even its topic', async () => {
  const { engine, store, agents } = roundScene();
  const paula = agents.Paula?.id ?? '';
  // The chat needs a project, as a topic becomes the title only within one.
  const direct = store.newChat(paula, testProject(store, 'prj_1'), OWNER_ID).id;
  const titleOf = async () => (await roundFromDirect(engine, direct, agents.Emil?.id, OWNER_ID)).title;
  store.setTopic(direct, 'Kündigung Kevin');
  expect(await titleOf()).toBe('Kündigung Kevin');
  store.setAgentIncognito(paula, true);
  expect(await titleOf()).toBe('Paula, Emil');
});
