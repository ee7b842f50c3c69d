/** The queries of the table `oauth_sessions`. */
import { cut } from '@norv/shared/text';
import type { DB } from '#db/open.ts';
import { statement } from '#db/statements.ts';
import { now } from '#db/store/core.ts';
import type { AuthMethod, SessionInfo } from './types.ts';

const ACCOUNT_MAX = 120;

/**
 * The account that is signed in to the connection of the tool `t`. Until its name is known, the time of the sign-in
 * stands for it. Null without a sign-in.
 */
export const TOOL_ACCOUNT =
  '(SELECT coalesce(account, signed_in) FROM oauth_sessions WHERE connection_id = t.connection_id)';

export interface SessionRow {
  vid: string;
  issuer: string;
  tokenEndpoint: string;
  revocationEndpoint: string | null;
  resource: string | null;
  scope: string | null;
  clientId: string;
  clientRowId: string | null;
  clientSecretId: string | null;
  method: AuthMethod;
  /** The encrypted access token. Null once `error` is set. */
  access: string | null;
  expires: string | null;
  refreshSecretId: string | null;
  account: string | null;
  error: string | null;
  signedIn: string;
  renewed: string | null;
}

const SELECT = `
  SELECT connection_id AS vid, issuer, token_endpoint AS tokenEndpoint, revocation_endpoint AS revocationEndpoint,
         resource, scope, client_id AS clientId, client_row_id AS clientRowId, client_secret_id AS clientSecretId,
         auth_method AS method, access, expires, refresh_secret_id AS refreshSecretId, account, error,
         signed_in AS signedIn, renewed
  FROM oauth_sessions WHERE workspace_id = ?`;

export class SessionRows {
  readonly #db: DB;
  readonly #workspaceId: string;

  constructor(db: DB, workspaceId: string) {
    this.#db = db;
    this.#workspaceId = workspaceId;
  }

  get(vid: string): SessionRow | undefined {
    return statement<SessionRow>(this.#db, `${SELECT} AND connection_id = ?`).get(this.#workspaceId, vid);
  }

  all(): SessionRow[] {
    return statement<SessionRow>(this.#db, SELECT).all(this.#workspaceId);
  }

  /** Stores a new sign-in. The client's row may have been deleted since the sign-in started, so it is looked up. */
  replace(row: Omit<SessionRow, 'error' | 'signedIn' | 'renewed'>): void {
    statement(
      this.#db,
      `INSERT OR REPLACE INTO oauth_sessions (connection_id, workspace_id, issuer, token_endpoint, revocation_endpoint,
         resource, scope, client_id, client_row_id, client_secret_id, auth_method, access, expires, refresh_secret_id,
         account, signed_in)
       VALUES (@vid, @workspaceId, @issuer, @tokenEndpoint, @revocationEndpoint, @resource, @scope, @clientId,
         (SELECT id FROM oauth_clients WHERE id = @clientRowId), @clientSecretId, @method, @access, @expires,
         @refreshSecretId, @account, @time)`,
    ).run({
      ...row,
      account: row.account && cut(row.account, ACCOUNT_MAX),
      workspaceId: this.#workspaceId,
      time: now(),
    });
  }

  /** Stores a renewed access token. A null scope keeps the stored scope. */
  setRenewed(vid: string, values: Pick<SessionRow, 'access' | 'expires' | 'scope'>): void {
    statement(
      this.#db,
      `UPDATE oauth_sessions SET access = @access, expires = @expires, scope = coalesce(@scope, scope),
         renewed = @time, error = NULL WHERE connection_id = @vid`,
    ).run({ ...values, vid, time: now() });
  }

  setError(vid: string, error: string): void {
    statement(this.#db, 'UPDATE oauth_sessions SET error = ?, access = NULL WHERE connection_id = ?').run(
      error,
      vid,
    );
  }

  /** Names the account of the present sign-in. Tools that may always run for it keep this under its new name. */
  setAccount(vid: string, account: string): void {
    const values = { vid, account: cut(account, ACCOUNT_MAX) };
    statement(
      this.#db,
      `UPDATE tools AS t SET rule_account = @account
       WHERE connection_id = @vid AND rule_account = ${TOOL_ACCOUNT}`,
    ).run(values);
    statement(this.#db, 'UPDATE oauth_sessions SET account = @account WHERE connection_id = @vid').run(
      values,
    );
  }

  delete(vid: string): void {
    statement(this.#db, 'DELETE FROM oauth_sessions WHERE connection_id = ?').run(vid);
  }
}

export function sessionInfo(row: SessionRow): SessionInfo {
  return {
    signedIn: row.signedIn,
    renewed: row.renewed,
    expiry: row.expires,
    account: row.account,
    scope: row.scope,
    error: row.error,
    refresh: row.refreshSecretId !== null,
    ownApp: row.clientSecretId !== null || row.clientRowId === null,
  };
}
