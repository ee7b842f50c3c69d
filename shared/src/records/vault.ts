import type { Timestamp } from './timestamp.ts';

/** A secret of the vault, without its value. */
export interface SecretInfo {
  id: string;
  /** The key, such as "GITHUB_TOKEN". It is unique within its scope. */
  key: string;
  name: string;
  description: string | null;
  /** Whether the secret belongs to the whole workspace or to one person. */
  scope: 'workspace' | 'user';
  /** The version, which increases with each new value. */
  version: number;
  /** "…" and at most the last four characters of the value. */
  hint: string;
  lastUsed: Timestamp | null;
  rotated: Timestamp | null;
  created: Timestamp;
  updated: Timestamp;
  /** The places in which the secret is used. */
  usages: SecretUsage[];
}

export interface SecretUsage {
  targetType: 'connection' | 'system';
  targetId: string;
  targetName: string;
  /** The place within the target that receives the value. */
  path: string;
}

const SECRET_CONSUMER_TYPES = ['connection', 'system', 'test'] as const;
/** A web login is a "system" consumer with the id "web-login:" and its own id. */
export type SecretConsumerType = (typeof SECRET_CONSUMER_TYPES)[number];

const SECRET_ACCESS_RESULTS = ['ok', 'missing', 'error', 'denied', 'no-access', '2fa'] as const;
/** The outcomes of an access. The last three occur only for web logins. */
export type SecretAccessResult = (typeof SECRET_ACCESS_RESULTS)[number];

/** One access to a secret. */
export interface SecretAccess {
  id: string;
  /** The secret, or null if none was found. */
  secretId: string | null;
  version: number | null;
  consumerType: SecretConsumerType;
  consumerId: string;
  /** The place that received the value. */
  path: string | null;
  agentId: string | null;
  taskId: string | null;
  result: SecretAccessResult;
  error: string | null;
  time: Timestamp;
  /** Only for web logins: the person for whom the login ran. */
  userId?: string | null;
}
