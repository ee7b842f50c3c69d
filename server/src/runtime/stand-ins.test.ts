import { mkdirSync } from 'node:fs';
import { expect, it } from 'vitest';
import { workSystem } from '#prompts/task.ts';
import { endOf, eventsOf, testClaude, testCodex, testGrok } from './testing.ts';

it.each([
  ['Claude', testClaude],
  ['Codex', testCodex],
  ['Grok', testGrok],
])("the stand-in for %s executes one block of a task's details per run", async (_name, standIn) => {
  const { adapter, at } = standIn();
  const agent = { name: 'Ada', role: 'Hilft', description: '', incognito: false };
  const system = workSystem(
    agent,
    { title: 'Hotels', description: '#say eins\n#next\n#say zwei', created: '2031-01-24T15:30:00.000Z' },
    '/work',
    [],
  );
  mkdirSync(at('run'), { recursive: true });
  let sessionRef: string | null | undefined;
  for (const text of ['eins', 'zwei', 'drei']) {
    const input = { prompt: '#say drei', system, model: 'model', cwd: at('run'), sessionRef };
    const end = endOf(await eventsOf(adapter.start(input)));
    expect(end).toMatchObject({ type: 'done', text });
    // The session reference is the only input that differs between the runs, so progress through
    // the blocks depends on passing it on.
    sessionRef = end.sessionRef;
  }
});
