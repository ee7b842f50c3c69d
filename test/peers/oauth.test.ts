/** Agents' tool calls through the gateway of an engine, signed in at a real authorization server. */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { testEngine } from '../../server/src/engine/testing.ts';
import {
  oauthCallback,
  oauthStart,
  signOutOauth,
} from '../../server/src/services/apps/connections/sign-in.ts';
import { setAgentConnection } from '../../server/src/services/apps/gateway/enablements.ts';
import { checkConnection } from '../../server/src/services/apps/tools/check.ts';
import { startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';

test('ten calls with a due token share one renewal, and the next renewal works too', async () => {
  const { oauth, call, signIn, makeDue } = await scene();
  await signIn();
  // The second round works only if the first renewal stored a refresh token that is still valid.
  // The count must rise by one for ten parallel calls: 1 after the first round, 2 after the
  // second.
  for (const renewals of [1, 2]) {
    makeDue();
    oauth.isFormEncoded = renewals === 2;
    expect(await Promise.all(Array.from({ length: 10 }, call))).toEqual(Array(10).fill('Drei Seiten'));
    expect(oauth.count('/token', 'refresh_token')).toBe(renewals);
  }
});

test.each(['succeeds', 'is refused'])('a new sign-in outlives a held renewal that %s', async (outcome) => {
  const { apps, id, oauth, tools, call, signIn, makeDue, signInCards } = await scene();
  await signIn('anna');
  // Holds the answer to the renewal for Anna while Berta signs in, so the old result arrives after
  // the new session exists.
  const held = oauth.holdNext('/token');
  if (outcome === 'is refused') oauth.failNext('/token', 400, { error: 'invalid_grant' });
  const renewal = apps.oauth.accessToken(id, true);
  // Waits until the renewal has reached the provider. Otherwise the request of the new sign-in
  // could be the one that is held.
  await held.arrived;
  await signIn('berta');
  held.release();
  // The renewal began for Anna but must yield Berta's token, whether the provider granted or
  // refused it.
  expect(await oauth.accountOf(await renewal)).toBe('berta');

  // Emptied so that only the accounts of the following calls are counted.
  tools.accounts.length = 0;
  await call();
  // Forces one more renewal, which shows that Berta's refresh token was not overwritten by the
  // late answer.
  makeDue();
  expect(await call()).toBe('Drei Seiten');
  expect(new Set(tools.accounts)).toEqual(new Set(['berta']));
  expect([apps.connection(id).oauth?.account, signInCards()]).toEqual(['berta@firma.example', []]);
});

test('only a real refusal brings the sign-in card, and a forgotten client is registered again', async () => {
  const { oauth, call, signIn, makeDue, signInCards } = await scene();
  await signIn();
  makeDue();
  // An HTTP 500 says nothing about the session. The agent reads the error, no card appears, and
  // the next call succeeds without a new sign-in.
  oauth.failNext('/token', 500);
  expect(await call()).toBe('Fehler bei 1Password: Token abgelehnt: HTTP 500');
  expect(signInCards()).toEqual([]);
  expect(await call()).toBe('Drei Seiten');

  // Now the provider answers the renewal with `invalid_client`, which no retry can mend, so the
  // user gets a card.
  oauth.forgetClients();
  makeDue();
  expect(await call()).toContain('Die Anmeldung ist abgelaufen');
  expect(signInCards()).toMatchObject([
    { reason: 'Anmeldung abgelaufen (invalid_client) — bitte neu anmelden.' },
  ]);
  await signIn();
  // Two registrations: one from the first sign-in and one after the client was forgotten. The new
  // sign-in also removes the card.
  expect([await call(), oauth.count('/reg'), signInCards()]).toEqual(['Drei Seiten', 2, []]);
});

test('a client that is forgotten before the code is exchanged is registered again', async () => {
  const { apps, oauth, approve, signIn, call } = await scene();
  const query = await approve();
  // The code was issued to a client that the provider no longer knows, so the exchange is refused.
  // The next sign-in succeeds only if the daemon does not use that client again.
  oauth.forgetClients();
  await expect(oauthCallback(apps, query)).rejects.toThrow('Token abgelehnt: invalid_client');
  await signIn();
  expect(await call()).toBe('Drei Seiten');
});

test('a token that the tool server refuses early is renewed within the call', async () => {
  const { oauth, tools, call, signIn } = await scene();
  await signIn();
  const refused = oauth.secrets();
  // The tool server now refuses what was issued so far, although the token is not yet due. The
  // call has to renew once and repeat its request, and the agent sees only the result.
  tools.token = (token) => !refused.includes(token);
  expect([await call(), oauth.count('/token', 'refresh_token')]).toEqual(['Drei Seiten', 1]);
});

test('signing out revokes the refresh token, and ends although the provider never answers', async () => {
  const { engine, apps, id, oauth, signIn } = await scene();
  await signIn();
  // The latest token request holds both halves needed below: the client id in its form and the
  // refresh token in its answer.
  const { form, answer } = oauth.requests.findLast(({ path }) => path === '/token') ?? {};
  await signOutOauth(apps, id);
  const body = new URLSearchParams({
    grant_type: 'refresh_token',
    refresh_token: String(answer?.refresh_token),
    client_id: String(form?.client_id),
  });
  // Asks the provider directly, past the engine, because deleting the token locally would not
  // prove that it was revoked.
  const refreshed = await fetch(`${oauth.issuer}/token`, { method: 'POST', body });
  expect(await refreshed.json()).toMatchObject({ error: 'invalid_grant' });

  await signIn();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  // This hold is never released, so signing out can end only through its own time limit.
  oauth.holdNext('/token/revocation');
  expect((await signOutOauth(apps, id)).oauth?.signedIn).toBe(false);
  expect(warn).toHaveBeenCalledWith('[norvd] Widerruf beim Abmelden', id, expect.stringContaining('timeout'));
  // Session and vault entries are gone even though the provider did not confirm the revocation.
  expect([apps.oauth.session(id), engine.vault.list(OWNER_ID)]).toEqual([null, []]);
});

/**
 * Builds an engine with one agent and one connection, plus servers that belong to this test alone,
 * so the counters start at zero. The connection is not signed in yet: a test calls `signIn` first,
 * then `call`, with `makeDue` in between where it wants a renewal.
 */
async function scene() {
  const oauth = await startOAuthServer();
  const tools = await startOAuthToolServer(oauth, {
    tools: [{ name: 'list_pages', run: () => 'Drei Seiten' }],
  });
  const { engine } = testEngine();
  const { apps, store } = engine;
  // The apps are closed first, while the servers that they talk to are still there.
  onTestFinished(async () => {
    await apps.close();
    await Promise.all([tools.close(), oauth.close()]);
  });
  const { agent } = testAgent(store);
  const { id } = apps.create({
    appId: null,
    name: '1Password',
    url: tools.url,
    auth: 'oauth',
    options: undefined,
    secrets: undefined,
    authHeader: undefined,
    oauthClient: null,
    command: null,
  });

  /** Starts a sign-in and agrees at the provider. Returns the query of the callback. */
  async function approve(login?: string) {
    // A start can also have a form without `url`. The callback address is not requested over HTTP:
    // its query goes straight to `oauthCallback`.
    const start = await oauthStart(apps, id, 'http://127.0.0.1:4317');
    return Object.fromEntries((await oauth.approve('url' in start ? start.url : '', login)).searchParams);
  }

  return {
    engine,
    apps,
    id,
    oauth,
    tools,
    approve,
    // The order matters: the callback completes the sign-in, the check then reaches the tool
    // server with it, and the agent gets the connection last.
    async signIn(login?: string) {
      await oauthCallback(apps, await approve(login));
      await checkConnection(apps, id);
      setAgentConnection(apps, agent.id, id, 'all');
    },
    /** Calls the tool as the agent, and returns the text that the agent reads. */
    async call() {
      const run = { agentId: agent.id, runId: 'run_1', taskId: null, principal: OWNER_ID };
      // The tool server offers a single tool, so the first entry is the one to call. If the agent
      // has none, the result is undefined and the comparison fails.
      const [tool] = apps.gatewayTools(run, async () => ({ allowed: true }));
      const result = await tool?.handler({}, { signal: new AbortController().signal });
      return typeof result === 'string' ? result : result?.content[0]?.text;
    },
    // Sets the expiry to the present moment, so the stored token is due at the next use without
    // any waiting.
    makeDue: () => store.db.prepare('UPDATE oauth_sessions SET expires = ?').run(new Date().toISOString()),
    // `flatMap` filters and narrows in one step, so the tests get only sign-in cards, with their
    // own type.
    signInCards: () => store.openCards(null).flatMap(({ card }) => (card?.type === 'sign-in' ? [card] : [])),
  };
}
