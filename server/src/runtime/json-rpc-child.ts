import { type Fields, fields } from '@norv/shared/json';
import type { RuntimeProcess } from './adapter.ts';
import { exitText, lastWords, notUnderstood, readCliLine, readLines, textOf } from './output.ts';

/** How long a process may take to end by itself. */
const LEAVE_MS = 2000;

export type RpcReply = { result: unknown } | { error: { code: number; message: string } };

/** For requests that the daemon offers nothing for. */
export const UNSUPPORTED: RpcReply = { error: { code: -32601, message: 'Von Norvd nicht unterstützt' } };

/** As it came, or what the daemon puts in place of an answer that can't come any more. */
export interface RpcAnswer {
  result?: unknown;
  error?: unknown;
}

export interface RpcHandlers {
  /** The CLI's name in messages. */
  label: 'Codex' | 'Grok';
  onNote(method: string, params: Fields): void;
  onRequest(method: string, params: Fields): RpcReply;
  /** May come twice for one process. */
  onGone(reason: string): void;
}

export interface RpcChild {
  readonly open: boolean;
  /** Completes with the whole answer, also when that is an error or the process has gone. Never rejects. */
  request(method: string, params: object): Promise<RpcAnswer>;
  /** With an id the CLI takes it for a request, to whose answer nobody listens. */
  notify(method: string, params: object, withId?: boolean): void;
  /** Completes when the process is really gone. */
  close(): Promise<void>;
}

/** Speaks JSON-RPC 2.0 with a process: one message per line, over its standard streams. */
export function jsonRpcChild(
  child: RuntimeProcess,
  { label, onNote, onRequest, onGone }: RpcHandlers,
): RpcChild {
  const pending = new Map<unknown, (answer: RpcAnswer) => void>();
  const said = lastWords(child.stderr);
  let sequence = 0;
  let open = true;
  let closed = false;

  const write = (message: object) => {
    if (open) child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  };
  const reply = (method: string, params: Fields): RpcReply => {
    try {
      return onRequest(method, params);
    } catch (error) {
      // Without an answer the CLI would wait for ever.
      return { error: { code: -32603, message: error instanceof Error ? error.message : 'Fehler' } };
    }
  };
  const gone = (reason: string) => {
    open = false;
    for (const complete of pending.values()) complete({ error: { message: reason } });
    pending.clear();
    onGone(reason);
  };

  const take = (line: string) => {
    const { id, method, params, ...answer } = readCliLine(line);
    const hasId = id !== undefined && id !== null;
    if (typeof method === 'string') {
      if (hasId) write({ id, ...reply(method, fields(params)) });
      else onNote(method, fields(params));
    } else if (hasId) {
      pending.get(id)?.(answer);
      pending.delete(id);
    }
  };
  let taken = Promise.resolve();
  readLines(child.stdout, (line) => {
    // One after the other: whoever waits for an answer has read it before the news that follow it.
    taken = taken.then(() => take(line)).catch(notUnderstood);
  });
  child.stdin.on('error', ({ message }) => gone(`${label} nicht mehr erreichbar: ${message}`));
  child.on('error', ({ message }) => gone(`${label}-CLI konnte nicht gestartet werden: ${message}`));
  const ended = new Promise<void>((resolve) => {
    child.on('close', (code, signal) => {
      closed = true;
      gone(`${label} beendet (${exitText(code, signal)}). ${said()}`.trim());
      resolve();
    });
  });

  return {
    get open() {
      return open;
    },
    request: (method, params) =>
      new Promise((resolve) => {
        if (!open) return resolve({ error: { message: `${label}: Sitzung beendet` } });
        sequence += 1;
        pending.set(sequence, resolve);
        write({ id: sequence, method, params });
      }),
    notify: (method, params, withId = false) => {
      if (withId) sequence += 1;
      write({ ...(withId && { id: sequence }), method, params });
    },
    close: () => {
      if (open) child.stdin.end();
      open = false;
      if (!closed) {
        setTimeout(() => {
          if (!closed) child.cancel();
        }, LEAVE_MS).unref();
      }
      return ended;
    },
  };
}

/** The message of an error answer, which may be empty; null when the answer is none. */
export function rpcError({ error }: RpcAnswer): string | null {
  return error === undefined || error === null ? null : textOf(fields(error).message);
}
