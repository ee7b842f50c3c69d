/** The side of a command line that speaks JSON-RPC 2.0 over its standard streams, one message per line. */
import { lines, logStart } from './scenario.mjs';

/** @typedef {Record<string, any>} Params */

/** @param {object} message */
function write(message) {
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
}

/**
 * @param {string} method
 * @param {Params} params
 */
export function notify(method, params) {
  write({ method, params });
}

/**
 * Answers requests until standard input closes. What a method throws becomes its error.
 * @param {Record<string, (params: Params) => unknown>} methods
 */
export async function serve(methods) {
  logStart('');
  for await (const line of lines(process.stdin)) {
    const { id, method, params } = JSON.parse(line);
    const answer = async () => {
      const run = methods[method];
      if (!run) throw new Error(`Method not found: ${method}`);
      return { result: (await run(params)) ?? {} };
    };
    // The next message must come through while a long turn runs.
    void answer()
      .catch(({ message }) => ({ error: { code: -32000, message } }))
      .then((reply) => id !== undefined && write({ id, ...reply }));
  }
}
