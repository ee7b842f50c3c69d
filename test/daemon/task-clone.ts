import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { TestDaemon } from './start.ts';

/** Waits until a task works in a clone of a device project, and returns the clone's folder. */
export async function cloneOfTask({ dataDir }: TestDaemon, projectId: string): Promise<string> {
  const tasks = join(dataDir, 'device-projects', projectId, 'tasks');
  const clones = () => readdirSync(tasks).filter((id) => readdirSync(join(tasks, id)).includes('repo'));
  await expect.poll(clones, { timeout: 60_000 }).toHaveLength(1);
  return join(tasks, clones()[0] ?? '', 'repo');
}
