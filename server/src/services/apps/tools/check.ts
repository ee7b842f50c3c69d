/** The connection check ("Testen"), and the lookup of the account with which a built-in server is signed in. */
import type { ConnectionCheck, ListingCounts } from '@norv/shared/api/apps';
import { errorText } from '@norv/shared/errors';
import type { ConnectionHealth } from '@norv/shared/records/apps';
import { memberOf } from '@norv/shared/team/people';
import { counted, cut } from '@norv/shared/text';
import { memberSlots } from '#base/net-guard/index.ts';
import { builtinServerOf, toolContext } from '../builtin/index.ts';
import { withDeadline } from '../client/deadline.ts';
import { timeoutError } from '../client/errors.ts';
import type { McpTool } from '../client/index.ts';
import type { Apps } from '../index.ts';
import { SignInRequired } from '../oauth/errors.ts';
import { tryKey } from './key-check.ts';
import { syncCatalog } from './listing.ts';

interface Failure {
  health: ConnectionHealth;
  message: string;
}

/**
 * Applies to the account lookup alone, not to the listing of the tools.
 */
const ACCOUNT_TIMEOUT_MS = 8000;

/** Connects to the server and reads its tools anew. A failure is stored as the connection's health, not thrown. */
export async function checkConnection(apps: Apps, connectionId: string): Promise<ConnectionCheck> {
  const { rows, latestChecks } = apps;
  // The check runs in a slot of the member to whom the connection belongs, whoever started it.
  const counts = await memberSlots.run(memberOf(rows.get(connectionId).userId), () => {
    // The callback refers to `own` before it is assigned. That works because `runCheck` calls it
    // only after its first `await`, when `own` is set and registered in `latestChecks`. An earlier
    // call would throw.
    const own: Promise<ListingCounts> = runCheck(apps, connectionId, () => {
      const latest = latestChecks.get(connectionId);
      return latest === own ? undefined : latest;
    });
    latestChecks.set(connectionId, own);
    return own;
  });
  // The connection is read again after the check, so the result contains the health and status
  // just stored.
  return { connection: apps.connection(connectionId), ...counts };
}

/**
 * Finds the account by a request to the built-in server. The account is only extra information, so
 * a failure is logged and does not fail the check that called this.
 */
export async function resolveAccount(apps: Apps, connectionId: string): Promise<void> {
  try {
    // Remembered before the request, so that a sign-in made meanwhile can be noticed afterwards.
    const signedIn = apps.oauth.session(connectionId)?.signedIn;
    const server = builtinServerOf(apps.rows.find(connectionId)?.appId);
    if (!server?.account || !signedIn) return;

    const { path, pick } = server.account;
    const errors = { timeout: () => timeoutError(ACCOUNT_TIMEOUT_MS, 'Kontokennung') };
    const answer = await withDeadline({ timeoutMs: ACCOUNT_TIMEOUT_MS }, errors, (signal) =>
      toolContext(server, apps.tokenSource(connectionId), signal).request(path),
    );
    const account = pick(answer);
    // A newer sign-in may be with another account.
    const isSameSignIn = apps.oauth.session(connectionId)?.signedIn === signedIn;
    if (typeof account !== 'string' || !account.trim() || !isSameSignIn) return;
    apps.oauth.setAccount(connectionId, account.trim());
  } catch (error) {
    console.warn('[norvd] Kontokennung', connectionId, cut(errorText(error), 200));
  }
}

/**
 * Lists the tools, stores them, tries the key and finally sets the health. After both the listing
 * and the key test it looks for a newer check and, if there is one, returns that check's counts
 * and leaves the health to it.
 */
async function runCheck(
  apps: Apps,
  connectionId: string,
  newerCheck: () => Promise<ListingCounts> | undefined,
): Promise<ListingCounts> {
  const { store, rows } = apps;
  const wasDraft = rows.get(connectionId).status === 'draft';
  // If access is missing, the failure is used directly and `listTools` is never called.
  const listed = await (missingAccess(apps, connectionId) ?? listTools(apps, connectionId));
  // The newer check may have other settings, and its result must not be replaced by an older one.
  const newer = newerCheck();
  if (newer) return newer;
  // An array is a listing, even an empty one, and anything else is a failure. The stored tools are
  // not touched after a failure.
  if (!Array.isArray(listed)) {
    apps.health(connectionId, listed.health, listed.message);
    return { new: 0, quarantine: 0, removed: 0 };
  }

  // The tools are stored before the key is tried, so a refused key gives the health `error`
  // together with the real counts.
  const counts = syncCatalog(apps, connectionId, listed);
  const refusal = await tryKey(apps, connectionId, listed);
  const newest = newerCheck();
  if (newest) return newest;
  if (refusal) {
    apps.health(connectionId, 'error', refusal);
    return counts;
  }
  // Looked up only while no account is known, and before the transaction, because the request has
  // to be awaited.
  if (!apps.oauth.session(connectionId)?.account) await apps.resolveAccount(connectionId);
  const quarantined = counts.quarantine > 0 ? `, ${counts.quarantine} in Quarantäne` : '';
  // The health and the activation are stored together. With 4 listed tools and 1 newly
  // quarantined, the message is "4 Werkzeuge, 1 in Quarantäne".
  store.transaction(() => {
    apps.health(connectionId, 'ok', `${counted(listed.length, 'Werkzeug', 'Werkzeuge')}${quarantined}`);
    // The person may have disabled the draft while the check was running.
    if (!wasDraft || rows.get(connectionId).status !== 'draft') return;
    rows.update(connectionId, { status: 'active' });
    store.audit('human', 'app.activated', connectionId);
  });
  return counts;
}

/** The sign-in or secrets without which the server is not contacted at all. */
function missingAccess(apps: Apps, connectionId: string): Failure | null {
  const { oauth, secrets } = apps.connection(connectionId);
  if (oauth && !oauth.since) return { health: 'sign_in_required', message: 'Noch nicht angemeldet' };
  // Optional secrets never block a check. The labels of all the others without a `secretId` are
  // joined, so the person sees everything that is missing at once.
  const missing = secrets
    .filter(({ optional, secretId }) => !optional && !secretId)
    .map(({ label }) => label);
  return missing.length > 0 ? { health: 'secret_missing', message: `Es fehlt: ${missing.join(', ')}` } : null;
}

async function listTools({ pool }: Apps, connectionId: string): Promise<McpTool[] | Failure> {
  try {
    return await pool.listTools(connectionId);
  } catch (error) {
    // An expired or absent sign-in gets its own health, apart from other errors, because the
    // person can resolve it by signing in.
    return {
      health: error instanceof SignInRequired ? 'sign_in_required' : 'error',
      message: errorText(error),
    };
  }
}
