import { CLAUDE_TOKEN, CLAUDE_TOKEN_PREFIX } from '@norv/shared/claude-token';
import { HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { checkClaudeRun } from '#engine/place/login.ts';
import { ownerOnly } from '../access/index.ts';
import { picked, text } from '../body.ts';
import type { HttpContext } from '../context.ts';
import { runtimeNow } from '../realtime/snapshot.ts';
import type { Route } from '../router.ts';

const CLAUDE_LOGIN = ['claude-login', 'CLAUDE_CODE_OAUTH_TOKEN'] as const;

/** The limit for a provider's API key, which is stored in the vault. */
export const API_KEY = { max: 16_000, message: 'Wert ist zu lang (max. 16 000 Zeichen)' };

/** The logins of the harnesses. Everybody may see whether a login works. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  registerClaudeLogin(route, engine, http);
  registerHarnesses(route, engine);
}

/** Claude's login, which is a token that its command line prints. */
function registerClaudeLogin(route: Route, engine: Engine, { options }: HttpContext): void {
  const { store, vault } = engine;

  route('POST', '/api/setup/claude-token', ({ body, user }) => {
    ownerOnly(user);
    const token = text(body, 'token').trim();
    if (!CLAUDE_TOKEN.test(token)) {
      throw new HttpError(
        400,
        `Das sieht nicht nach einem Token aus \`claude setup-token\` aus — es beginnt mit „${CLAUDE_TOKEN_PREFIX}“.`,
      );
    }
    vault.setSystem(...CLAUDE_LOGIN, token, 'Claude-Login (Abo)');
    engine.harnessOrder.clear('claude');
    store.audit('human', 'setup.claude_token', null, {});
    engine.emit({ type: 'harness.updated' });
    return runtimeNow(engine, options.runtimeStatus());
  });

  route('GET', '/api/setup/claude', () => runtimeNow(engine, options.runtimeStatus()));

  route('POST', '/api/setup/claude-check', ({ user }) => {
    ownerOnly(user);
    return checkClaudeRun(engine);
  });

  route('DELETE', '/api/setup/claude-token', ({ user }) => {
    ownerOnly(user);
    vault.setSystem(...CLAUDE_LOGIN, null);
    store.audit('human', 'setup.claude_token_removed', null, {});
    engine.emit({ type: 'harness.updated' });
    return runtimeNow(engine, options.runtimeStatus());
  });
}

function registerHarnesses(route: Route, engine: Engine): void {
  const { store, harness, harnessOrder } = engine;

  route('GET', '/api/harness', async ({ query, user }) => {
    const statuses = await harness.status(query.get('new') === '1');
    // Hide link and code of a sign-in from members, because they could sign in with an account of their own.
    return isOwner(user) ? statuses : statuses.map((status) => ({ ...status, signIn: null }));
  });

  route('GET', '/api/harness/order', ({ user }) => harnessOrder.state(isOwner(user)));

  route('PUT', '/api/harness/order', ({ body, user }) => {
    ownerOnly(user);
    return harnessOrder.update(picked(body, 'order', 'disabled'));
  });

  route('POST', '/api/harness/:h/retry', ({ params, user }) => {
    ownerOnly(user);
    harnessOrder.clear(harnessId(params.h));
    return harnessOrder.state(true);
  });

  route('POST', '/api/harness/:h/sign-in', ({ params, user }) => {
    ownerOnly(user);
    const id = harnessId(params.h);
    store.audit('human', 'harness.sign_in', id, {});
    return harness.signIn(id);
  });

  route('DELETE', '/api/harness/:h/sign-in', ({ params, user }) => {
    ownerOnly(user);
    harness.cancelSignIn(harnessId(params.h));
    return harness.status();
  });

  route('PUT', '/api/harness/:h/api-key', ({ params, body, user }) => {
    ownerOnly(user);
    const id = harnessId(params.h);
    const key = text(body, 'key', API_KEY).trim() || null;
    harness.setApiKey(id, key);
    store.audit('human', key ? 'harness.api_key' : 'harness.api_key_removed', id, {});
    engine.emit({ type: 'harness.updated' });
    return harness.status();
  });

  route('POST', '/api/harness/:h/sign-out', async ({ params, user }) => {
    ownerOnly(user);
    const id = harnessId(params.h);
    store.audit('human', 'harness.sign_out', id, {});
    const statuses = await harness.signOut(id);
    engine.emit({ type: 'harness.updated' });
    return statuses;
  });
}

function harnessId(name: string): Harness {
  const id = HARNESS_IDS.find((known) => known === name);
  if (!id) throw new HttpError(404, 'Unbekanntes KI-Programm');
  return id;
}
