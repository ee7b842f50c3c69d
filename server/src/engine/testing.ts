import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf, ServerEventType } from '@norv/shared/events';
import { onTestFinished, vi } from 'vitest';
import { Git } from '#base/git/index.ts';
import { testStore } from '#db/store/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { Memory } from '#services/memory/index.ts';
import type { Learning } from '#services/memory/learning/index.ts';
import type { DaemonOptions } from './config.ts';
import { Engine } from './index.ts';

export interface TestEngineOptions {
  runtime?: RuntimeAdapter;
  daemonOptions?: Partial<DaemonOptions>;
  /** Put the data folder under git, as the daemon does. Off by default because it is slow. */
  git?: boolean;
  /** Engine fields to override after construction, such as a fake service or `computer`. */
  with?: Partial<Engine>;
  /** Methods of the memory and of learning to override. */
  memory?: Partial<Memory>;
  learning?: Partial<Learning>;
}

export interface TestEngine {
  engine: Engine;
  /** All events emitted so far, in order. */
  events: ServerEvent[];
  eventsOf<T extends ServerEventType>(type: T): ServerEventOf<T>[];
  /** The engine's clock. Assign `now` to change the time. */
  clock: { now: Date };
}

/** A fake `Git` that commits nothing. */
const FAKE_GIT = { changed: () => [], commit: () => null };

/** Creates an engine with an in-memory store, the mock runtime, a temporary data folder and a frozen clock. */
export function testEngine(options: TestEngineOptions = {}): TestEngine {
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-engine-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const store = testStore();
  const clock = { now: new Date('2026-09-23T10:00:00Z') };
  const gitSpy = options.git ? null : vi.spyOn(Git, 'open').mockReturnValue(FAKE_GIT as never);
  const engine = new Engine(
    store,
    options.runtime ?? new MockAdapter(0),
    {
      dataDir,
      usdEur: 0.86,
      conciergeModel: 'haiku',
      defaultModel: 'sonnet',
      selfUrl: 'http://127.0.0.1:4317',
      waitMs: 60_000,
      claudeSkillsDir: join(dataDir, 'claude-skills'),
      ...options.daemonOptions,
      // With another runtime than the mock, both would start model runs, and the memory look for an embedding service.
      learning: { enabled: false, ...options.daemonOptions?.learning },
      memory: {
        harvest: false,
        ...(options.daemonOptions?.memory ??
          (options.runtime && options.runtime.name !== 'mock' && { embedder: null })),
      },
    },
    store.workspaces()[0]?.id ?? '',
    () => clock.now,
  );
  gitSpy?.mockRestore();
  // A timer that goes on would keep the whole engine in the memory of a process that runs many test files.
  const { apps } = engine;
  onTestFinished(() => {
    engine.memory.stop();
    engine.learning.stop();
    return apps.close();
  });
  Object.assign(engine, options.with);
  Object.assign(engine.memory, options.memory);
  Object.assign(engine.learning, options.learning);
  const events: ServerEvent[] = [];
  engine.bus.on('event', (event) => events.push(event));
  return {
    engine,
    events,
    clock,
    eventsOf: <T extends ServerEventType>(type: T) =>
      events.filter((event): event is ServerEventOf<T> & ServerEvent => event.type === type),
  };
}
