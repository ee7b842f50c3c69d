/** Runs shell scripts on a computer's desktop. Variable parts travel only as positional arguments. */

import type { Readable } from 'node:stream';
import { containerName } from '../keys.ts';
import type { ComputerManager } from '../manager/index.ts';
import { daemonEnv } from '../run/client.ts';

/** The most bytes that are retained of each output of a stream command. */
const OUTPUT_MAX_BYTES = 16_384;

export interface StreamCommand {
  script: string;
  args?: string[];
  input: Readable;
  timeoutMs: number;
  /** The error message when the time limit passes. */
  timeoutText: string;
}

export interface StreamResult {
  status: number | null;
  stdout: string;
  stderr: string;
}

/** Runs a script and returns its output. Rejects with docker's error. */
export function shortCommand(
  manager: ComputerManager,
  key: string,
  script: string,
  timeoutMs: number,
): Promise<string> {
  return manager.docker(['exec', ...shellArgs(manager, key, script)], timeoutMs);
}

/**
 * Streams `input` into a script, with back pressure. A time-out, a start error or an error of `input` kills the docker
 * client and rejects. That does not end the script, which only sees the end of its input.
 */
export function streamCommand(
  manager: ComputerManager,
  key: string,
  { script, args = [], input, timeoutMs, timeoutText }: StreamCommand,
): Promise<StreamResult> {
  return new Promise((resolve, reject) => {
    const client = manager.target.start(
      ['exec', '-i', ...shellArgs(manager, key, script), 'sh', ...args],
      daemonEnv(['PATH', 'HOME', 'DOCKER_HOST', 'DOCKER_CONTEXT']),
    );
    const stdout = collectHead(client.stdout);
    const stderr = collectHead(client.stderr);
    let hasEnded = false;
    const end = () => {
      hasEnded = true;
      clearTimeout(timer);
      input.destroy();
    };
    const fail = (error: Error) => {
      if (hasEnded) return;
      end();
      client.kill('SIGKILL');
      reject(error);
    };
    const timer = setTimeout(() => fail(new Error(timeoutText)), timeoutMs);
    client.on('error', fail);
    client.on('close', (status) => {
      end();
      resolve({ status, stdout: stdout(), stderr: stderr() });
    });
    // A script that ends early closes its input, and its exit status says why.
    client.stdin.on('error', () => {});
    input.on('error', fail).pipe(client.stdin);
  });
}

function shellArgs(manager: ComputerManager, key: string, script: string): string[] {
  return ['-e', 'DISPLAY=:1', containerName(key, manager.instance), 'sh', '-c', script];
}

function collectHead(output: NodeJS.ReadableStream): () => string {
  let head = Buffer.alloc(0);
  output.on('data', (chunk: Buffer) => {
    if (head.length < OUTPUT_MAX_BYTES) head = Buffer.concat([head, chunk]).subarray(0, OUTPUT_MAX_BYTES);
  });
  return () => head.toString();
}
