import type { SecretAccess, SecretInfo } from '@norv/shared/records/vault';
import type {
  WebLogin,
  WebLoginLevel,
  WebLoginList,
  WebLoginLogEntry,
} from '@norv/shared/web-logins/records';
import { type Done, get, patch, post, put, remove } from './untyped-requests.ts';

/** The person's secrets, and the origin of the key that encrypts them. */
export interface VaultListing {
  secrets: SecretInfo[];
  key: { source: 'env' | 'file'; path: string | null };
}

export interface NewSecret {
  key: string;
  value: string;
  name?: string;
  description?: string | null;
}

/** The fields of a web login that can be changed. The daemon validates all of them. */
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

export const vault = {
  vault: () => get<VaultListing>('/api/vault'),
  createSecret: (secret: NewSecret) => post<SecretInfo>('/api/vault', secret),
  setSecretValue: (secretId: string, value: string) =>
    put<SecretInfo>(`/api/vault/${secretId}/value`, { value }),
  updateSecret: (secretId: string, changes: { name?: string; description?: string | null }) =>
    patch<SecretInfo>(`/api/vault/${secretId}`, changes),
  deleteSecret: (secretId: string) => remove<Done>(`/api/vault/${secretId}`),
  secretAccesses: (secretId: string) => get<SecretAccess[]>(`/api/vault/${secretId}/accesses`),

  webLogins: () => get<WebLoginList>('/api/web-logins'),
  createWebLogin: (login: NewWebLogin) => post<WebLogin>('/api/web-logins', login),
  updateWebLogin: (loginId: string, changes: WebLoginFields) =>
    patch<WebLogin>(`/api/web-logins/${loginId}`, changes),
  setWebLoginPassword: (loginId: string, password: string) =>
    put<WebLogin>(`/api/web-logins/${loginId}/password`, { password }),
  deleteWebLogin: (loginId: string) => remove<Done>(`/api/web-logins/${loginId}`),
  webLoginLog: (loginId: string) => get<{ entries: WebLoginLogEntry[] }>(`/api/web-logins/${loginId}/log`),
};
