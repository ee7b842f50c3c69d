/*
 * Checks whom a task and a promise belong to when several people write in one round. Each case
 * plays a conversation between Olga, who is the owner, and Mia, while `posts` scripts what the
 * agents do in their turns. The shared test body then compares the stored requester and removes
 * Mia from the round, to see whether her orders are cancelled with her. A last test follows an
 * answer for two agents to the task of the second one.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { removePerson } from '#engine/agents/leave-round.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { decideRoutine } from '../routines/decide.ts';
import { type RoundScene, roundScene, type UseTool } from './testing.ts';

const NIGHTLY = { title: 'Mails', kind: 'agent', text: 'Schick Mia die Mails', schedule: 'täglich 23:00' };

/** The actions of agents in their next posts, in order. An agent without an entry only answers. */
type Posts = ((use: UseTool) => unknown)[];

/**
 * Creates a task and a promise with the same title, by which the test finds them again. The
 * promise is due in 86,400,000 ms, which is one day, so it does not fall due during the test.
 */
const order = async (use: UseTool, title = 'Mails') => {
  await use('create_task', { title, description: 'Schick sie an Mia' });
  await use('commit', { what: title, when: new Date(Date.now() + 86_400_000).toISOString() });
};

const byMia = { requester: 'Mia', ends: true };
const byOlga = { requester: 'Olga', ends: false };
/**
 * Olga wrote last and is stored as the requester, but Mia asked too, so the orders still end when
 * she leaves.
 */
const byBoth = { requester: 'Olga', ends: true };

type Case = [
  situation: string,
  expected: { requester: string; ends: boolean },
  play: (scene: RoundScene, posts: Posts) => unknown,
];

it.each<Case>([
  [
    'Olga writes while the agent answers Mia',
    byMia,
    ({ write }, posts) => {
      // Olga's message arrives inside the agent's turn for Mia, before the orders are placed, and
      // must not change their requester.
      posts.push((use) => {
        write('Gute Idee!');
        return order(use);
      });
      write('@Paula schick mir die Mails', 'Mia');
    },
  ],
  [
    'Olga writes before an agent has been chosen for Mia',
    byBoth,
    ({ write, picks }, posts) => {
      // Neither message mentions an agent, so the choice of the next speaker is scripted, once for
      // each message.
      picks.push({ next: ['Paula'] }, { next: ['Paula'] });
      posts.push(order);
      write('Schickt mir die Mails', 'Mia');
      write('Hallo Mia!');
    },
  ],
  [
    'both ask the same agent before it begins',
    byBoth,
    ({ write }, posts) => {
      posts.push(order);
      write('@Paula schick mir die Mails', 'Mia');
      write('@Paula und such den Vertrag');
    },
  ],
  [
    'Mia asks after Olga, and the cost limit holds up both',
    byMia,
    async ({ engine, write, picks }, posts) => {
      // With nothing remaining, both messages stay unanswered. Raising the value is not enough, so
      // the case also calls `resumeAfterCostLimit`. Mia wrote last and becomes the requester.
      const limit = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
      write('Hallo Mia!');
      await whenIdle(engine);
      write('Schickt mir die Mails', 'Mia');
      await whenIdle(engine);
      limit.mockReturnValue(10);
      picks.push({ next: ['Paula'] });
      posts.push(order);
      engine.groups.resumeAfterCostLimit();
    },
  ],
  [
    'Olga asks after Mia has got her answer',
    byOlga,
    async ({ engine, write }, posts) => {
      // No action is scripted yet, so Paula only answers. Mia's request is over before Olga's
      // begins.
      write('@Paula wie geht es dir?', 'Mia');
      await whenIdle(engine);
      posts.push(order);
      write('@Paula such den Vertrag');
    },
  ],
  [
    "Mia's reminder wakes the agent after Olga has written",
    byMia,
    async ({ engine, store, write }, posts) => {
      // The title 'Später' keeps this first pair apart from the 'Mails' pair that is checked at
      // the end.
      posts.push((use) => order(use, 'Später'));
      write('@Paula erinnere mich', 'Mia');
      await whenIdle(engine);
      write('@Emil was macht der Umzug?');
      await whenIdle(engine);
      posts.push(order);
      // The reminder has to carry Mia as its requester, since Olga's message is the newest one
      // from a person by now.
      engine.fulfillCommitment(store.commitments({ status: 'open' })[0]?.id ?? '');
    },
  ],
  [
    "Mia's task ends after Olga has written",
    byMia,
    async ({ engine, store, chatId, write }, posts) => {
      posts.push((use) => order(use, 'Suche'));
      write('@Paula such die Mails', 'Mia');
      await whenIdle(engine);
      write('@Emil was macht der Umzug?');
      await whenIdle(engine);
      posts.push(order);
      // `tasks.start` is mocked, so the task does not end by itself and the case reports the end.
      engine.groups.taskEnded({ ...store.tasksForChat(chatId)[0]!, status: 'done' });
    },
  ],
  [
    'Mia asks an agent, who hands it to a colleague',
    byMia,
    ({ write }, posts) => {
      const request = { to: 'Emil', title: 'Mails', description: 'An Mia', reason: '' };
      // The first entry is Paula's turn, the second is Emil's, who places the orders without a
      // message of Mia to him.
      posts.push((use) => use('request_task', request), order);
      write('@Paula schick mir die Mails', 'Mia');
    },
  ],
  [
    'a routine runs that Mia has asked for and Olga has set up',
    byMia,
    async ({ engine, store, chatId, agents, write }, posts) => {
      posts.push((use) => use('propose_routine', NIGHTLY));
      write('@Paula schick mir jede Nacht die Mails', 'Mia');
      await whenIdle(engine);
      const [card] = store.openCards(null, 'routine');
      // Olga's decision creates the routine, yet its later run must count as asked for by Mia.
      decideRoutine(engine.routines.engine, card?.id ?? '', { decision: 'create' });
      write('@Emil was macht der Umzug?');
      await whenIdle(engine);
      const [routine] = store.routines();
      expect(routine?.chatId).toBe(chatId);
      posts.push(order);
      engine.wake(agents.Paula?.id ?? '', { kind: 'routine', routineId: routine?.id ?? '' });
    },
  ],
])('%s: a task and a promise belong to who has asked for them', async (_situation, expected, play) => {
  const posts: Posts = [];
  const scene = roundScene(
    async (_name, _prompt, use) => {
      // Entries are used up in the order of the turns, whichever agent is speaking. An empty list
      // means a plain answer.
      await posts.shift()?.(use);
      return 'Gut';
    },
    { people: ['Mia'] },
  );
  const { engine, store, chatId, people } = scene;
  // Tasks are stored but not run, so they keep the status 'new' until Mia is removed.
  vi.spyOn(engine.tasks, 'start').mockReturnValue();
  await play(scene, posts);
  await whenIdle(engine);

  // Reads the store on each call, because the statuses are compared again after the removal.
  const orders = () => [
    store.tasksForChat(chatId).find(({ title }) => title === 'Mails'),
    store.commitments().find(({ text }) => text === 'Mails'),
  ];
  const requester = expected.requester === 'Olga' ? OWNER_ID : people.Mia;
  expect(orders().map((one) => one?.requestedBy)).toEqual([requester, requester]);
  removePerson(engine, chatId, people.Mia ?? '');
  expect(orders().map((one) => one?.status)).toEqual(
    expected.ends ? ['cancelled', 'cancelled'] : ['new', 'open'],
  );
});

it('passes an answer to two agents on to the task of the second one', async () => {
  const posts: Posts = [];
  const { engine, store, chatId, write } = roundScene(async (_name, _prompt, use) => {
    await posts.shift()?.(use);
    return 'Gut';
  });
  vi.spyOn(engine.tasks, 'start').mockReturnValue();
  posts.push((use) => order(use));
  write('@Emil such die Mails');
  await whenIdle(engine);

  let answer = '';
  const onlyAnswer = () => {};
  // Paula is mentioned first and takes the empty action, which leaves `continue_task` to Emil. His
  // turn must still count as an answer to Olga, although Paula has posted in between.
  posts.push(onlyAnswer, async (use) => {
    answer = await use('continue_task', { task_id: store.tasksForChat(chatId)[0]?.id });
  });
  write('@Paula @Emil es geht um die von Mai');
  await whenIdle(engine);
  expect(answer).toMatch(/^Weitergegeben/);
});
