import type { Timestamp } from '@norv/shared/records/timestamp';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import type { DB } from '#db/open.ts';
import type { Vault } from '#services/vault/index.ts';
import type { CatalogOAuthDef } from '../catalog/schema.ts';

/** The facts about one connection that a sign-in needs. */
export interface OAuthTarget {
  /** The connection's id. */
  vid: string;
  slug: string;
  name: string;
  /** The MCP URL. For a built-in server, the address of the provider's API. */
  url: string;
  def: CatalogOAuthDef | null;
  /** The connection's own OAuth app. */
  custom: { clientId: string; clientSecretId: string | null } | null;
  /** The member whose connection it is. Null for the owner's connections and for shared ones. */
  owner: string | null;
}

/** The endpoints of one authorization server for one resource. */
export interface Discovery {
  resource: string;
  issuer: string;
  /** In the device flow, the address where the person types the code. */
  authorizationEndpoint: string;
  tokenEndpoint: string;
  registrationEndpoint: string | null;
  revocationEndpoint: string | null;
  authMethods: string[];
  /** The `scope` parameter of the server's `WWW-Authenticate` header. */
  scopeHint: string | null;
  scopesSupported: string[];
  pkce: string[];
}

export type AuthMethod = 'none' | 'client_secret_basic' | 'client_secret_post';

export interface OAuthClient {
  clientId: string;
  /** In plain text. Keep it only in memory. */
  clientSecret: string | null;
  method: AuthMethod;
  /** The row in `oauth_clients` of a registered or built-in client. */
  rowId: string | null;
  /** The vault secret that holds an own app's client secret. */
  secretId: string | null;
}

export interface SessionInfo {
  signedIn: Timestamp;
  renewed: Timestamp | null;
  expiry: Timestamp | null;
  account: string | null;
  scope: string | null;
  /** The reason why a new sign-in is needed. */
  error: string | null;
  /** Whether a refresh token is stored. */
  refresh: boolean;
  ownApp: boolean;
}

/** The query with which the provider sends the browser back. */
export interface OAuthReturn {
  code?: string | null;
  state?: string | null;
  error?: string | null;
  error_description?: string | null;
  /** The person to whom the returning browser belongs; null if it is unknown. */
  person?: string | null;
}

/** The dependencies that the parts of the broker share. */
export interface BrokerContext {
  db: DB;
  workspaceId: string;
  vault: Vault;
  audit(actor: string, action: string, vid: string, data?: Record<string, unknown>): void;
  /** Gets the reason when a connection needs a new sign-in, and null after a successful one. */
  onState(vid: string, message: string | null): void;
  fetchFor(vid: string): GuardedFetch;
  /** Throws 404 for a removed connection. Call it after a request, before writing anything for the connection. */
  assertExists(vid: string): void;
}
