import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import { Engine } from '#engine/index.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { NewAgentFolder } from './lifecycle.ts';

/** An engine with a data folder in which tests can edit agents' files as a person would. */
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
    /** Edits a file directly, as another program would. */
    edit(file: string, change: (text: string) => string) {
      writeFileSync(path(file), change(readFileSync(path(file), 'utf8')));
    },
    agent: (name: string, values: Partial<NewAgentFolder> = {}, person: string | null = null): Agent =>
      engine.config.create(
        { name, role: 'Rechnet', description: 'Prüft Rechnungen.', level: 'L1', model: 'sonnet', ...values },
        'human',
        person,
      ).agent,
    /** A new engine on the same data, as after a restart of the daemon. */
    restarted: () =>
      new Engine(engine.store, engine.runtime, engine.daemonOptions, engine.workspaceId, engine.now),
  };
}
