import type { Timestamp } from './timestamp.ts';

/** A secret of the vault, without its value. */
export interface SecretInfo {
  id: string;
  /** Such as "GITHUB_TOKEN"; unique per scope. */
  key: string;
  name: string;
  description: string | null;
  /** The workforce's, or a person's own. */
  scope: 'workspace' | 'user';
  /** A new value is a new version. */
  version: number;
  /** "…" and at most the last four characters of the value. */
  hint: string;
  lastUsed: Timestamp | null;
  rotated: Timestamp | null;
  created: Timestamp;
  updated: Timestamp;
  /** Where it is bound. */
  usages: SecretUsage[];
}

export interface SecretUsage {
  targetType: 'connection' | 'system';
  targetId: string;
  targetName: string;
  /** Where in the target the value goes. */
  path: string;
}

export const SECRET_CONSUMER_TYPES = ['connection', 'system', 'test'] as const;
/** A web login is a "system" consumer with the id "web-login:" and its own id. */
export type SecretConsumerType = (typeof SECRET_CONSUMER_TYPES)[number];

export const SECRET_ACCESS_RESULTS = ['ok', 'missing', 'error', 'denied', 'no-access', '2fa'] as const;
/** The last three only for sign-ins with web logins. */
export type SecretAccessResult = (typeof SECRET_ACCESS_RESULTS)[number];

/** One access to a secret. */
export interface SecretAccess {
  id: string;
  /** Null when no secret was found. */
  secretId: string | null;
  version: number | null;
  consumerType: SecretConsumerType;
  consumerId: string;
  /** Where the value went. */
  path: string | null;
  agentId: string | null;
  taskId: string | null;
  result: SecretAccessResult;
  error: string | null;
  time: Timestamp;
  /** Only for web logins: the person it ran for. */
  userId?: string | null;
}
