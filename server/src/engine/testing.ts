import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf, ServerEventType } from '@norv/shared/events';
import { onTestFinished, vi } from 'vitest';
import { Git } from '#base/git/index.ts';
import { testStore } from '#db/store/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock.ts';
import type { EngineConfig } from './config.ts';
import { Engine } from './index.ts';

export interface TestEngineOptions {
  runtime?: RuntimeAdapter;
  cfg?: Partial<EngineConfig>;
  /** Versions the data folder, as the daemon does. It takes a while and hardly a test needs it. */
  git?: boolean;
  /** Fields in place of those that the engine made: a service with a stand-in, or `computer`. */
  with?: Partial<Engine>;
}

export interface TestEngine {
  engine: Engine;
  /** Every event so far, in order. */
  events: ServerEvent[];
  eventsOf<T extends ServerEventType>(type: T): ServerEventOf<T>[];
  /** The clock; changing it changes the engine's time. */
  clock: { now: Date };
}

/** Commits nothing. */
const NO_VERSIONS = { changed: () => [], commit: () => null };

/** An engine with a store in memory, the mock runtime, a data folder of its own and a clock that stands still. */
export function testEngine(options: TestEngineOptions = {}): TestEngine {
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-engine-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const store = testStore();
  const clock = { now: new Date('2026-09-23T10:00:00Z') };
  const withoutGit = options.git ? null : vi.spyOn(Git, 'open').mockReturnValue(NO_VERSIONS as never);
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
      ...options.cfg,
    },
    store.workspaces()[0]?.id ?? '',
    () => clock.now,
  );
  withoutGit?.mockRestore();
  Object.assign(engine, options.with);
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
