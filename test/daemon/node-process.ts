import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { addRoot } from '../../server/src/services/node/project-folders/index.ts';
import type { NodeOptions } from '../../server/src/services/node/service/index.ts';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from './environment.ts';
import { machineOptions } from './machine-options.ts';
import { testProcess } from './start.ts';

/** A person's machine as a node. The real node service runs on it in a separate process. */
export class TestMachine {
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-machine-')));
  readonly home = join(this.folder, 'home');
  /** A folder that is released for projects. */
  readonly code = join(this.home, 'Code');
  readonly mirror = join(this.folder, 'mirror');

  constructor() {
    mkdirSync(this.code, { recursive: true });
    addRoot(join(this.folder, 'roots.json'), this.code);
    onTestFinished(() => rmSync(this.folder, { recursive: true, force: true, maxRetries: 10 }));
  }

  /** Starts the service with `machineOptions`, and others of the test's own. */
  async startNode(
    url: string,
    { token, env, ...options }: Partial<NodeOptions> & { token?: string; env?: Record<string, string> } = {},
  ) {
    const { port: mcpPort, release } = await reservePort();
    const given = { ...machineOptions(this.folder, url, token), mcpPort, ...options };
    const child = spawn(process.execPath, [testProcess('node')], {
      env: { ...isolatedEnv(this.home), TEST_NODE: JSON.stringify(given), ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let log = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        log += text;
      });
    }
    const exited = once(child, 'exit');
    const node = {
      log: () => log,
      /** Ends the process, and returns its exit code. */
      async kill(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
        child.kill(signal);
        await exited;
        return child.exitCode;
      },
      /** Waits for a process that ends by itself. */
      async ended(): Promise<number | null> {
        await exited;
        return child.exitCode;
      },
      logged: (line: string) => expect.poll(() => log).toContain(line),
    };
    onTestFinished(async () => {
      await node.kill('SIGKILL');
      release();
    });
    return node;
  }
}
