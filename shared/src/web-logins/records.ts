/**
 * The records and texts of web logins. The rules for domains are in `domains.ts`, and their data in `lists.ts`. The
 * daemon enforces the rules; clients use them only for early warnings.
 */

import type { Timestamp } from '../records/timestamp.ts';
import type { SecretAccessResult } from '../records/vault.ts';

/** At the level `free` an agent logs in without asking. At `approval`, each login needs a card. */
export const WEB_LOGIN_LEVELS = ['free', 'approval'] as const;
export type WebLoginLevel = (typeof WEB_LOGIN_LEVELS)[number];

export const WEB_LOGIN_LEVEL_LABEL: Record<WebLoginLevel, string> = {
  free: 'Frei',
  approval: 'Mit Freigabe',
};

export const WEB_LOGIN_LEVEL_HINT: Record<WebLoginLevel, string> = {
  free: 'Der Agent meldet sich ohne Rückfrage an.',
  approval: 'Vor jeder Anmeldung kommt eine Karte — nur einmal, kein „immer“.',
};

/** A web login as its own person sees it. No record ever contains the password. */
export interface WebLogin {
  id: string;
  domain: string;
  /** Further domains that the login page may have, such as a separate sign-in domain of the service. */
  extraHosts: string[];
  /** Null means `https://<domain>/`. */
  loginUrl: string | null;
  username: string;
  level: WebLoginLevel;
  /** The agents that may use this login, in the order in which they were allowed. */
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
  'Der Agent sieht das Passwort nie im Chat. Norvd tippt es in den Browser seines Computers — ein manipulierter Agent mit Zugriff auf diesen Computer könnte es dort abgreifen. Der Tresor schützt vor versehentlicher Weitergabe, nicht vor einem bösartigen Agenten. Nimm deshalb nur Konten, deren Verlust du verkraftest.';

/** Shorter values cannot be masked in texts reliably. */
export const WEB_LOGIN_PASSWORD_MIN = 8;

export const WEB_LOGIN_PASSWORD_SHORT = `Das Passwort ist zu kurz: Norvd braucht mindestens ${WEB_LOGIN_PASSWORD_MIN} Zeichen, sonst ließe es sich nicht zuverlässig aus Texten schwärzen.`;
