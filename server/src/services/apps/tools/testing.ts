/*
 * Builds a scene for tests of connected apps: a test engine, one agent, a running fake tool server
 * and a connection to it. A test passes in its fake tools, to which the three annotation presets
 * can be added, and then works with the returned engine parts and helpers. The scene registers its
 * own cleanup with the test, so it has to be created while a test runs.
 */
import type { Tool } from '@norv/shared/records/apps';
import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished } from 'vitest';
import { createAgent } from '#engine/agents/agents.ts';
import type { Engine } from '#engine/index.ts';
import { testEngine } from '#engine/testing.ts';
import { type FakeTool, startToolServer } from '../../../../../test/fakes/services/tool-server.ts';
import { listConnectionTools } from '../connections/records.ts';

export const READING = { annotations: { readOnlyHint: true } };
export const WRITING = { annotations: { readOnlyHint: false } };
export const DESTRUCTIVE = { annotations: { destructiveHint: true } };

/** Creates an engine with one agent, a tool server on loopback, and the owner's untested connection "Lager" to it. */
export async function appScene(tools: FakeTool[]) {
  const scene = testEngine();
  const { apps, store } = scene.engine;
  const server = await startToolServer({ tools });
  // The apps close first, while the server they are connected to still runs. This also happens
  // when the test fails.
  onTestFinished(async () => {
    await apps.close();
    await server.close();
  });
  const { agent, chat } = createAgent(scene.engine, { name: 'Ben', role: 'Hilft' });
  // `values` is spread last, so it can replace the app, name or address set here. The result is
  // only the id of the new connection.
  const connect = (name: string, values: object = {}, person = OWNER_ID) =>
    apps.create({ appId: null, name, url: server.url, ...values }, person).id;
  const connectionId = connect('Lager');
  return {
    ...scene,
    apps,
    server,
    agent,
    chat,
    connectionId,
    connect,
    // Looks the tool up again on each call, and only in the connection "Lager". A wrong name
    // throws here, so a test does not go on with undefined.
    tool(name: string): Tool {
      const found = listConnectionTools(apps, connectionId).find((tool) => tool.name === name);
      if (!found) throw new Error(`The connection has no tool ${name}`);
      return found;
    },
    /** The data of all audit entries with this action, oldest first. */
    audited: (action: string): unknown[] =>
      store.db
        .prepare<[string], string>('SELECT data FROM audit WHERE action = ? ORDER BY rowid')
        .pluck()
        .all(action)
        .map((data) => JSON.parse(data)),
  };
}

/** Stores a session without tokens, as if somebody had signed in with this account. */
export function signInAs({ store, workspaceId }: Engine, connectionId: string, account: string | null): void {
  store.db
    .prepare(
      `INSERT INTO oauth_sessions (connection_id, workspace_id, issuer, token_endpoint, client_id, account, signed_in)
       VALUES (?, ?, 'https://login.example', 'http://127.0.0.1:1', 'client', ?, '2026-01-01T00:00:00Z')`,
    )
    .run(connectionId, workspaceId, account);
}
