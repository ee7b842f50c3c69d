import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import { Engine } from '#engine/index.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { NewAgentFolder } from './lifecycle.ts';

/** An engine whose agents can be edited like those of a person. */
export function testFolders(options: TestEngineOptions = {}) {
  const test = testEngine(options);
  const { engine } = test;
  const path = (...names: string[]) => join(engine.config.root, ...names);
  return {
    ...test,
    config: engine.config,
    store: engine.store,
    path,
    read: (...names: string[]) => readFileSync(path(...names), 'utf8'),
    /** Changes a file behind the daemon's back. */
    edit(file: string, change: (text: string) => string) {
      writeFileSync(path(file), change(readFileSync(path(file), 'utf8')));
    },
    agent: (name: string, values: Partial<NewAgentFolder> = {}, person: string | null = null): Agent =>
      engine.config.create(
        { name, role: 'Rechnet', description: 'Prüft Rechnungen.', level: 'L1', model: 'sonnet', ...values },
        'human',
        person,
      ).agent,
    /** The engine of the next start, on the same data. */
    restarted: () => new Engine(engine.store, engine.runtime, engine.cfg, engine.workspaceId, engine.now),
  };
}
