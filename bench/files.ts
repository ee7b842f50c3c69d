/**
 * Measures how long work on many files blocks the event loop. That cannot be seen from outside, so the engine runs in
 * this process.
 */

import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Benchmark, Reading } from './benchmark.ts';
import { scratchFolder } from './daemons.ts';
import { closeEngine, openEngine } from './engine.ts';

const TASK_FOLDERS = 5000;
const OUTPUT_FILES = 2000;
const TIMES = 3;

export const files: Benchmark = {
  name: 'files',
  async measure() {
    const dataDir = scratchFolder();
    const engine = openEngine(dataDir);
    const { store, workspaceId } = engine;
    const values = {
      name: 'Ada',
      role: 'Rechnet',
      description: '',
      level: 'L1',
      monthlyBudgetEur: 0,
    } as const;
    const { agent, chat } = store.createAgent(workspaceId, values, 'human', null);
    const place = { agentId: agent.id, chatId: chat.id };
    const workDir = engine.config.keyWorkDir(agent.id);

    const taskIds = store.transaction(() =>
      Array.from({ length: TASK_FOLDERS }, (_, n) => {
        const { id } = store.createTask({ workspaceId, title: `Auftrag ${n}`, description: '', ...place });
        if (n % 100 > 0) store.updateTask(id, { status: 'done' });
        mkdirSync(join(workDir, 'tasks', id, 'outputs'), { recursive: true });
        return id;
      }),
    );
    const dir = join(workDir, 'chat', 'outputs');
    mkdirSync(dir, { recursive: true });
    for (let n = 0; n < OUTPUT_FILES; n++) {
      writeFileSync(join(dir, `${n}.bin`), String(n));
      truncateSync(join(dir, `${n}.bin`), 1_000_000);
    }

    const readings = [
      await longestBlocks(`listing ${TASK_FOLDERS} task folders`, () =>
        engine.files.list(`work/${agent.id}/tasks`, OWNER_ID),
      ),
      await longestBlocks(`end of a run with ${OUTPUT_FILES} files of 1 MB`, async () => {
        const change = await engine.media.changedOutputs(dir, workDir, new Map());
        // Use a new task each time. Otherwise the files would count as already shown.
        await engine.media.outputs({ ...place, taskId: taskIds.pop() ?? null }, null, dir, workDir, change);
      }),
    ];
    closeEngine(engine);
    return readings;
  },
};

/** Measures the longest time between two turns of the event loop, for each of several runs of the work. */
export async function longestBlocks(
  name: string,
  work: () => Promise<unknown>,
  maxMs = 25,
): Promise<Reading> {
  const values: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    let longest = 0;
    let lastTurn = performance.now();
    const noteTurn = () => {
      longest = Math.max(longest, performance.now() - lastTurn);
      lastTurn = performance.now();
    };
    const timer = setInterval(noteTurn, 1);
    await work().finally(() => clearInterval(timer));
    noteTurn();
    values.push(longest);
  }
  return { name: `${name}, longest hold`, unit: 'ms', values, under: { max: maxMs } };
}
