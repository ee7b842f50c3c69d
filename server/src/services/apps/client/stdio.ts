import { type ChildProcess, spawn } from 'node:child_process';
import { errorText } from '@norv/shared/errors';
import { type Fields, isRecord, parseJson } from '@norv/shared/json';
import { childEnv } from '#base/processes/child-env.ts';
import { signalGroup } from '#base/processes/group.ts';
import { lastError } from '#base/processes/last-error.ts';
import { noteProcess } from '#runtime/leftovers.ts';
import { readLines } from '#runtime/output.ts';
import { scrubHead, scrubText } from '../access-values.ts';
import { withDeadline } from './deadline.ts';
import { abortedError, ConnectionLost, McpError, timeoutError, tooLargeError } from './errors.ts';
import { isResponse, readResponse } from './messages.ts';
import type { RequestLimits, StdioTarget, Transport } from './types.ts';

/** The only variables of the daemon that a local server gets. */
const INHERITED_VARIABLES = [
  'PATH',
  'HOME',
  'USER',
  'LANG',
  'TMPDIR',
  'SHELL',
  'NODE_EXTRA_CA_CERTS',
  'HTTPS_PROXY',
  'HTTP_PROXY',
  'NO_PROXY',
  'npm_config_cache',
];

/** How many of the last characters of the error output are kept. */
const STDERR_KEEP = 8000;
/** The most characters of the error output that go into a message. */
const STDERR_MAX = 3000;
const KILL_GRACE_MS = 2000;
/**
 * Above this number of unread bytes the client stops answering pings. Otherwise a server that sends pings without
 * reading the answers would fill the memory.
 */
const INPUT_BACKLOG_MAX = 4 * 1024 * 1024;

/** The process groups that got SIGTERM and will get SIGKILL after the grace period. */
const groupsInGrace = new Set<number>();
process.on('exit', killGroupsAfterExit);

interface PendingRequest {
  resolve(answer: { response: Fields; bytes: number }): void;
  reject(error: McpError): void;
}

/**
 * A local server as a child process, with one JSON-RPC message per line. The server runs in a process group of its
 * own, because launchers such as `npx` do not pass signals on to the program that they start.
 */
export class StdioTransport implements Transport {
  readonly #secrets: string[];
  readonly #child: ChildProcess;
  readonly #removeNote: () => void;
  readonly #pending = new Map<number, PendingRequest>();
  #lastId = 0;
  #stderr = '';
  #stderrOverflowed = false;
  #ended = false;
  #terminating = false;

  /** Starts the process. Throws `McpError` if the system refuses the command at once. */
  constructor(target: StdioTarget) {
    this.#secrets = target.secrets ?? [];
    try {
      this.#child = spawn(target.command, target.args, {
        cwd: target.cwd,
        env: serverEnv(target.env),
        detached: true,
      });
    } catch (error) {
      throw this.#startError(error);
    }
    // Some servers outlive the end of their pipes, and with them a daemon that was killed.
    this.#removeNote = noteProcess(this.#child.pid, { isGroup: true });
    this.#child.on('error', (error) => this.#end(this.#startError(error)));
    // The pipes close only when the server's own children are gone too.
    this.#child.on('exit', () => this.#terminate());
    this.#child.on('close', (code) =>
      this.#end(new ConnectionLost(`Server beendet (Code ${code}). ${this.#stderrTail()}`.trim())),
    );

    // The streams are missing when the daemon has run out of file descriptors.
    const { stdin, stdout, stderr } = this.#child;
    stdin?.on('error', () => this.#terminate());
    stderr?.setEncoding('utf8').on('data', (piece: string) => this.#retainStderr(piece));
    stderr?.on('error', () => {});
    if (stdout) {
      readLines(stdout, (text) => {
        for (const line of text.split('\r')) this.#receive(line);
      });
    }
  }

  get open(): boolean {
    return !this.#ended && !this.#terminating;
  }

  async request(method: string, params: Record<string, unknown>, limits: RequestLimits): Promise<unknown> {
    const id = ++this.#lastId;
    const errors = { timeout: () => timeoutError(limits.timeoutMs, method), abort: abortedError };
    try {
      const { response, bytes } = await withDeadline(limits, errors, () =>
        this.#exchange(id, method, params),
      );
      if (limits.maxBytes !== undefined && bytes > limits.maxBytes) throw tooLargeError(limits.maxBytes);
      return readResponse(response, this.#secrets);
    } finally {
      if (this.#pending.delete(id) && limits.signal?.aborted) {
        this.#write({ method: 'notifications/cancelled', params: { requestId: id, reason: 'abgebrochen' } });
      }
    }
  }

  async notify(method: string, params?: Record<string, unknown>): Promise<void> {
    this.#write({ method, params });
  }

  /** Sends SIGTERM synchronously, because the daemon's shutdown does not wait for this promise. */
  async close(): Promise<void> {
    if (this.#ended) return;
    this.#end(new McpError('geschlossen'));
    this.#child.stdin?.end();
    this.#terminate();
  }

  known(): string[] {
    return this.#secrets;
  }

  #exchange(id: number, method: string, params: Fields): Promise<{ response: Fields; bytes: number }> {
    return new Promise((resolve, reject) => {
      if (this.#write({ id, method, params })) this.#pending.set(id, { resolve, reject });
      else reject(new McpError('Server läuft nicht'));
    });
  }

  /** Returns false if the server's input is no longer writable. */
  #write(message: Fields): boolean {
    const { stdin } = this.#child;
    if (this.#ended || !stdin?.writable) return false;
    stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
    return true;
  }

  #receive(line: string): void {
    // Many servers also log to standard output, and a failed parse is slow.
    if (!line.trimStart().startsWith('{')) return;
    const message = parseJson(line);
    if (!isRecord(message)) return;
    const { id, method } = message;
    if (typeof id === 'number' && isResponse(message)) {
      this.#pending.get(id)?.resolve({ response: message, bytes: Buffer.byteLength(line) });
      this.#pending.delete(id);
    } else if (method === 'ping' && id !== undefined) {
      if ((this.#child.stdin?.writableLength ?? 0) <= INPUT_BACKLOG_MAX) this.#write({ id, result: {} });
    }
  }

  #retainStderr(piece: string): void {
    const text = this.#stderr + piece;
    this.#stderrOverflowed ||= text.length > STDERR_KEEP;
    this.#stderr = text.slice(-STDERR_KEEP);
  }

  /**
   * Why the server has ended, from its error output. Scrubbing comes before cutting, so no half of a value survives.
   */
  #stderrTail(): string {
    // After an overflow the first word may be the rest of an access value.
    const text = this.#stderrOverflowed ? this.#stderr.replace(/^\S*\s?/, '') : this.#stderr;
    return lastError(scrubText(text, this.#secrets).trim()).slice(0, STDERR_MAX);
  }

  #startError(error: unknown): McpError {
    // Node quotes an invalid argument escaped and shortened, so scrubbing would not recognise it.
    const [reason = ''] = errorText(error).split(' Received ');
    return new McpError(`Server konnte nicht gestartet werden: ${scrubHead(reason, this.#secrets)}`);
  }

  #end(error: McpError): void {
    this.#ended = true;
    for (const request of this.#pending.values()) request.reject(error);
    this.#pending.clear();
  }

  /** Ends the whole process group, with SIGTERM now and with SIGKILL after the grace period. */
  #terminate(): void {
    if (this.#terminating) return;
    this.#terminating = true;
    const { pid = 0 } = this.#child;
    if (this.#signalGroup('SIGTERM')) groupsInGrace.add(pid);
    setTimeout(() => {
      if (groupsInGrace.delete(pid)) this.#signalGroup('SIGKILL');
      this.#removeNote();
      // A process that has left the group may still hold the pipes, which would keep the requests waiting.
      for (const pipe of this.#child.stdio ?? []) pipe?.destroy();
    }, KILL_GRACE_MS).unref();
  }

  /** Returns false if no process of the group is left. */
  #signalGroup(signal: NodeJS.Signals): boolean {
    const { pid } = this.#child;
    return pid !== undefined && signalGroup(pid, signal);
  }
}

/** The daemon exits without waiting for the grace period, so a shell that outlives it sends the pending SIGKILLs. */
function killGroupsAfterExit(): void {
  if (groupsInGrace.size === 0) return;
  const groups = [...groupsInGrace].map((pid) => `-${pid}`).join(' ');
  const script = `sleep ${KILL_GRACE_MS / 1000}; kill -s KILL -- ${groups}`;
  spawn('/bin/sh', ['-c', script], { env: serverEnv({}), detached: true, stdio: 'ignore' });
}

function serverEnv(own: Record<string, string>): NodeJS.ProcessEnv {
  const base = childEnv();
  const inherited = INHERITED_VARIABLES.filter((name) => base[name]);
  return { ...Object.fromEntries(inherited.map((name) => [name, base[name]])), ...own };
}
