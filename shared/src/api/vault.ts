import type { SecretAccess, SecretInfo } from '../records/vault.ts';
import type { WebLogin, WebLoginLevel, WebLoginList, WebLoginLogEntry } from '../web-logins/records.ts';
import type { Done } from './answers.ts';

/** The vault's secrets, and logins for websites. No answer contains the value of a secret or a password. */
export interface VaultRoutes {
  'GET /api/vault': { answer: VaultListing };
  'POST /api/vault': { body: NewSecret; answer: SecretInfo };
  'PATCH /api/vault/:id': { body: { name?: string; description?: string | null }; answer: SecretInfo };
  'PUT /api/vault/:id/value': { body: { value: string }; answer: SecretInfo };
  'DELETE /api/vault/:id': { answer: Done };
  'GET /api/vault/:id/accesses': { answer: SecretAccess[] };

  'GET /api/web-logins': { answer: WebLoginList };
  'POST /api/web-logins': { body: NewWebLogin; answer: WebLogin };
  'PATCH /api/web-logins/:id': { body: Partial<WebLoginFields>; answer: WebLogin };
  'PUT /api/web-logins/:id/password': { body: { password: string }; answer: WebLogin };
  'DELETE /api/web-logins/:id': { answer: Done };
  'GET /api/web-logins/:id/log': { answer: { entries: WebLoginLogEntry[] } };
}

/** The person's secrets, and the origin of the key that encrypts them. */
export interface VaultListing {
  secrets: SecretInfo[];
  /** The path of the key file is null for members, and for a key from the environment. */
  key: { source: 'env' | 'file'; path: string | null };
}

export interface NewSecret {
  key: string;
  value: string;
  name?: string;
  description?: string | null;
}

/** The fields of a web login that can be changed. */
export interface WebLoginFields {
  username: string;
  level: WebLoginLevel;
  /** The address of the login page. If it is missing or empty, the domain's start page is used. */
  loginUrl?: string;
  extraHosts: string[];
  agentIds: string[];
}

export interface NewWebLogin extends WebLoginFields {
  domain: string;
  password: string;
}
