import { onTestFinished, vi } from 'vitest';
import { startGoogle } from '../../../../../test/fakes/services/google.ts';
import { McpClient } from '../client/index.ts';
import type { BuiltinServerId } from './ids.ts';

export const TOKEN = 'q7Zr2mXv9LpT4wKd8NbY3hFs';

/** Connects a client to a built-in server, which uses a fake provider. */
export async function connectBuiltin(server: BuiltinServerId) {
  const google = await startGoogle();
  vi.stubEnv('NORV_GOOGLE_API_BASE', ` ${google.url}// `);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await google.close();
  });
  const token = vi.fn(async (renew: boolean) => (renew ? `${TOKEN}-neu` : TOKEN));
  const client = new McpClient({ transport: 'internal', server, auth: { token } });
  await client.connect();
  google.requests.length = 0;

  /** The tool's JSON result, or `{ error }` with the text of a failed one. */
  async function call(name: string, args?: Record<string, unknown>) {
    const { content, isError } = await client.invoke(name, args);
    const text = String(content[0]?.text);
    return isError ? { error: text } : JSON.parse(text);
  }
  return { google, client, token, call };
}
