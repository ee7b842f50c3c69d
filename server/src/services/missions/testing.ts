import type { CardOf } from '@norv/shared/records/cards';
import type { Mission } from '@norv/shared/records/mission';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { vi } from 'vitest';
import type { TestEngineOptions } from '#engine/testing.ts';
import { talkingChat } from '#engine/turn/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { ScriptRun } from '#runtime/mock/script.ts';
import { ensureCeo } from '../ceo/index.ts';
import { decideCheck, decidePlan } from './decide.ts';
import { Missions } from './index.ts';
import { readMission } from './rows.ts';

/** Returns the result text of a step's task. With null, the run ends without a result, which blocks the task. */
type Work = (title: string, run: ScriptRun) => string | null | Promise<string | null>;

/** An engine with the CEO and the agents Ada and Ben. `work` returns the results of their tasks. */
export async function missionScene(
  work: Work = (title) => `Ergebnis: ${title}`,
  options: TestEngineOptions = {},
  lastWords = 'Fertig.',
) {
  const runtime = new MockAdapter(0, async (run) => {
    const title = /^Auftrag \(vom .*?\): (.*)$/m.exec(run.input.system)?.[1];
    if (!title) return 'Gut.';
    const content = await work(title, run);
    if (content !== null) await run.norv('report_result', { title: `${title}: fertig`, content });
    return lastWords;
  });
  const test = await talkingChat({ runtime, ...options }, { name: 'Otto' });
  const { engine } = test;
  const { store } = engine;
  const ceo = ensureCeo(engine);
  const [ada, ben] = ['Ada', 'Ben'].map((name) => {
    const values = { name, role: 'Plant', description: '', level: 'L1', model: 'sonnet' } as const;
    return engine.config.create(values, 'human', null).agent;
  });
  if (!ada || !ben) throw new Error('unreachable');
  const chat = store.norvChat(CEO_ID, OWNER_ID);
  if (!chat) throw new Error('unreachable');

  const messages = () => store.messages(chat.id);
  const mission = (): Mission => {
    const [newest] = engine.missions.list(OWNER_ID, 1);
    const found = newest && readMission(store, newest.id);
    if (!found) throw new Error('There is no mission');
    return found;
  };
  const propose = async (plan: object, wake = false) => {
    const tool = engine.missions.proposeTool(ceo, chat, { wake: () => wake });
    return String(await tool.handler({ ...plan }, { signal: new AbortController().signal }));
  };
  return {
    ...test,
    store,
    runtime,
    ada,
    ben,
    ceo,
    chat,
    mission,
    propose,
    /** Proposes the steps and accepts them. A step is "title", "title < key key" or "title! < key" with a checkpoint. */
    begin: async (...steps: string[]) => {
      const answer = await propose({ goal: 'Umzug', criteria: ['Alles steht'], steps: steps.map(stepOf) });
      const { messageId } = mission();
      if (!messageId) throw new Error(answer);
      decidePlan(engine, messageId, { decision: 'apply' }, OWNER_ID);
    },
    /** "title status" of each step, without those that were replaced. */
    steps: () =>
      mission().steps.flatMap(({ title, status }) => (status === 'dropped' ? [] : `${title} ${status}`)),
    notes: () => messages().flatMap(({ author, text }) => (author === 'system' ? text : [])),
    /** The questions of the mission with their messages. */
    checks: (status: CardOf<'mission-check'>['status'] = 'open') =>
      messages().flatMap(({ id, card }) =>
        card?.type === 'mission-check' && card.status === status ? { ...card, messageId: id } : [],
      ),
    decide(decision: 'continue' | 'change' | 'retry' | 'stop', text?: string) {
      const [check] = this.checks();
      if (!check) throw new Error('There is no question');
      decideCheck(engine, check.messageId, { decision, text }, OWNER_ID);
    },
    /** Makes all helper runs hang until `restart`. */
    hangHelperRuns: () => {
      vi.spyOn(engine.harnessOrder, 'helperRun').mockReturnValue(new Promise(() => {}));
    },
    /** Drops the in-memory state of the missions, as a restart does. */
    restart: () => {
      vi.restoreAllMocks();
      Object.assign(engine, { missions: new Missions(engine) });
      engine.missions.resume();
    },
  };
}

function stepOf(step: string): object {
  const [name = '', after = ''] = step.split(' < ');
  const title = name.replace('!', '');
  return {
    key: title,
    title,
    brief: `${title} erledigen`,
    agent: title < 'M' ? 'Ada' : 'Ben',
    after: after.split(' ').filter(Boolean),
    checkpoint: name.endsWith('!'),
  };
}
