import { type Fields, fields, textOf } from '@norv/shared/json';
import { EXIT_MS, type RuntimeProcess } from './adapter.ts';
import { collectStderr, exitText, logUnreadableLine, readCliLine, readLines } from './output.ts';

export type RpcReply = { result: unknown } | { error: { code: number; message: string } };

/** The reply to requests that the daemon does not support. */
export const UNSUPPORTED: RpcReply = { error: { code: -32601, message: 'Von Norvd nicht unterstützt' } };

/** The answer of the process. If the process has gone, the daemon creates an answer with an error instead. */
export interface RpcAnswer {
  result?: unknown;
  error?: unknown;
}

export interface RpcHandlers {
  /** The CLI's name in error messages. */
  label: 'Codex' | 'Grok';
  onNote(method: string, params: Fields): void;
  onRequest(method: string, params: Fields): RpcReply;
  /** Called when the process can't be reached any more, possibly twice. */
  onGone(reason: string): void;
}

export interface RpcChild {
  readonly open: boolean;
  /**
   * Sends a request and completes with the whole answer. Never rejects: if the request fails or the process has gone,
   * the answer contains an error.
   */
  request(method: string, params: object): Promise<RpcAnswer>;
  /** Sends a notification. With `withId`, it is sent as a request whose answer is ignored. */
  notify(method: string, params: object, withId?: boolean): void;
  /** Closes the process and completes when it is gone. */
  close(): Promise<void>;
}

/** Communicates with a process in JSON-RPC 2.0, with one message per line on its standard streams. */
export function jsonRpcChild(
  child: RuntimeProcess,
  { label, onNote, onRequest, onGone }: RpcHandlers,
): RpcChild {
  const pending = new Map<unknown, (answer: RpcAnswer) => void>();
  const stderrTail = collectStderr(child.stderr);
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
      // Always answer, or the CLI would wait for ever.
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
    // Process each line in a microtask of its own. Code that awaits an answer then continues before the notifications
    // that follow the answer.
    taken = taken.then(() => take(line)).catch(logUnreadableLine);
  });
  child.stdin.on('error', ({ message }) => gone(`${label} nicht mehr erreichbar: ${message}`));
  child.on('error', ({ message }) => gone(`${label}-CLI konnte nicht gestartet werden: ${message}`));
  const ended = new Promise<void>((resolve) => {
    child.on('close', (code, signal) => {
      closed = true;
      gone(`${label} beendet (${exitText(code, signal)}). ${stderrTail()}`.trim());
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
        }, EXIT_MS).unref();
      }
      return ended;
    },
  };
}

/** The error message of an answer, which may be empty. Null if the answer is not an error. */
export function rpcError({ error }: RpcAnswer): string | null {
  return error === undefined || error === null ? null : textOf(fields(error).message);
}
