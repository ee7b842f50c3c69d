import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { rootPath } from '../root.ts';
import type { RunEnd, RunEvent, RunHandle, RunInput } from './adapter.ts';
import { ClaudeCliAdapter, type ClaudeCliOptions } from './claude-cli.ts';

/** One start of a stand-in, as it notes it itself. */
export interface Start {
  args: string[];
  env: Record<string, string>;
  cwd: string;
  stdin: string;
  /** Every file that the arguments name, by path. */
  files: Record<string, string>;
}

/**
 * An adapter over the stand-in, which keeps its sessions and notes its starts in a folder of this test. In its place
 * the lines of a shell script can do what it never does.
 */
export function testClaude({ script, ...options }: ClaudeCliOptions & { script?: string[] } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'norv-claude-'));
  const at = (...names: string[]) => join(folder, ...names);
  for (const name of ['tmp', 'config']) mkdirSync(at(name));
  vi.stubEnv('FAKE_LOG', at('log'));
  vi.stubEnv('FAKE_HOME', at('sessions'));
  vi.stubEnv('CLAUDE_CONFIG_DIR', at('config'));
  vi.stubEnv('CLAUDE_CODE_OAUTH_TOKEN', undefined);
  vi.stubEnv('TMPDIR', at('tmp'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  if (script) writeFileSync(at('cli.sh'), ['#!/bin/sh', ...script, ''].join('\n'), { mode: 0o755 });
  const adapter = new ClaudeCliAdapter({
    bin: script ? at('cli.sh') : rootPath('test', 'fakes', 'claude.mjs'),
    keychainLogin: false,
    ...options,
  });
  return {
    adapter,
    at,
    input: (prompt: string, more: Partial<RunInput> = {}): RunInput => ({
      prompt,
      system: 'Du bist Ada.',
      model: 'sonnet',
      cwd: at('run'),
      ...more,
    }),
    starts: (): Start[] =>
      existsSync(at('log'))
        ? readFileSync(at('log'), 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line))
        : [],
    /** The folders of secret files that are there now. */
    secrets: () => readdirSync(at('tmp')),
    logIn: () => writeFileSync(at('config', '.credentials.json'), '{}'),
  };
}

export async function eventsOf({ events }: RunHandle): Promise<RunEvent[]> {
  const all: RunEvent[] = [];
  for await (const event of events) all.push(event);
  return all;
}

/** Reads up to the first event of a type and leaves the rest in the stream. */
export async function reached({ events }: RunHandle, type: RunEvent['type']): Promise<void> {
  const stream = events[Symbol.asyncIterator]();
  for (let next = await stream.next(); !next.done && next.value.type !== type; next = await stream.next());
}

/** The end, after making sure that it is the last event and the only one. */
export function endOf(events: RunEvent[]): RunEnd {
  const ends = events.filter((event) => event.type === 'done' || event.type === 'error');
  const [end] = ends;
  if (!end || ends.length > 1 || end !== events.at(-1)) throw new Error(`Ends: ${JSON.stringify(ends)}`);
  return end;
}
