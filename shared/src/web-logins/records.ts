/**
 * Web logins as the daemon and its clients know them: this file has the records and texts, `domains.ts` the rules
 * for domains, and `lists.ts` their data. The daemon enforces the rules; clients use them only to warn early.
 */

import type { Timestamp } from '../records/timestamp.ts';
import type { SecretAccessResult } from '../records/vault.ts';

/** At level `free` an agent logs in without asking; at `approval` a card comes before every login. */
export const WEB_LOGIN_LEVELS = ['free', 'approval'] as const;
export type WebLoginLevel = (typeof WEB_LOGIN_LEVELS)[number];

export const WEB_LOGIN_LEVEL_LABEL: Record<WebLoginLevel, string> = {
  free: 'Frei',
  approval: 'Mit Freigabe',
};

export const WEB_LOGIN_LEVEL_HINT: Record<WebLoginLevel, string> = {
  free: 'Dein Norvd meldet sich ohne Rückfrage an.',
  approval: 'Vor jeder Anmeldung kommt eine Karte — nur einmal, kein „immer“.',
};

/** An entry as its own person sees it. No record ever carries the password. */
export interface WebLogin {
  id: string;
  domain: string;
  /** Further domains on which the login page may lie, such as a separate sign-in domain of the service. */
  extraHosts: string[];
  /** Null means `https://<domain>/`. */
  loginUrl: string | null;
  username: string;
  level: WebLoginLevel;
  /** The agents that may log in with this entry, the oldest unlock first. */
  agentIds: string[];
  lastUsed: Timestamp | null;
  created: Timestamp;
  updated: Timestamp;
}

/** A member's entry as the owner sees it: without the user name and the agents. */
export interface WebLoginMeta {
  id: string;
  domain: string;
  level: WebLoginLevel;
  agentCount: number;
  lastUsed: Timestamp | null;
  ownerUserId: string;
  ownerName: string | null;
}

export interface WebLoginList {
  mine: WebLogin[];
  /** Empty for everybody but the owner. */
  others: WebLoginMeta[];
}

export interface WebLoginLogEntry {
  id: string;
  time: Timestamp;
  agentId: string | null;
  domain: string;
  /** `missing` is written by the vault when the password no longer exists. */
  result: SecretAccessResult;
  /** A fixed short description, never text from the page. */
  note: string | null;
}

/** The warning beside the form for a new entry. */
export const WEB_LOGIN_RISK =
  'Dein Norvd sieht das Passwort nie im Chat. Norvd tippt es in den Browser seines Computers — ein manipulierter Norvd mit Zugriff auf diesen Computer könnte es dort abgreifen. Der Tresor schützt vor versehentlicher Weitergabe, nicht vor einem bösartigen Norvd. Nimm deshalb nur Konten, deren Verlust du verkraftest.';

/** Shorter values cannot be masked in texts reliably. */
export const WEB_LOGIN_PASSWORD_MIN = 8;

export const WEB_LOGIN_PASSWORD_SHORT = `Das Passwort ist zu kurz: Norvd braucht mindestens ${WEB_LOGIN_PASSWORD_MIN} Zeichen, sonst ließe es sich nicht zuverlässig aus Texten schwärzen.`;
