import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Classification } from '#services/approval/policy/record.ts';
import { missing, notFound } from './missing.ts';

/** Logins for websites that the daemon types into an agent's browser itself, so that no agent sees them. */
export interface WebLogins {
  /** What would show a login in plain text if it appeared anywhere: of one person, or of everybody. */
  basicAuthValues(userId: string | null): string[];
  /** Whether a login is being filled in on this computer. */
  busy(computerKey: string): boolean;
  /** Ends the browser sessions that are still to end there. */
  flushWipes(computerKey: string): Promise<void>;
  /** The run ended, or the person gave the screen back. */
  handedBack(computerKey: string): void;
  /** The tool `login`; returns the sentence for the agent. */
  login(call: LoginCall): Promise<string>;
  /** Takes all logins from an agent, except those of one person. */
  forgetAgent(agentId: string, keepFor?: string | null): void;
  /** Deletes all logins of a person. */
  removeOwner(userId: string): void;

  list(userId: string): WebLoginList;
  log(loginId: string, userId: string, limit?: number): WebLoginLogEntry[];
  /** The values come as they were sent. */
  create(userId: string, values: Record<string, unknown>): WebLogin;
  update(userId: string, loginId: string, patch: Record<string, unknown>): WebLogin;
  setPassword(userId: string, loginId: string, password: unknown): WebLogin;
  remove(userId: string, loginId: string): void;
}

export interface LoginCall {
  userId: string;
  agentId: string;
  agentName: string;
  site: string;
  runId: string | null;
  taskId: string | null;
  computerKey: string;
  /** Why this run may never log in. */
  blocked: string | null;
  signal: AbortSignal;
  /** Waits until the agent has its screen for itself. */
  waitForControl(): Promise<'ok' | 'timeout' | 'aborted'>;
  /** Asks the person with a card. */
  ask(
    card: Classification,
    site: string,
  ): Promise<
    | { kind: 'approved'; site: string }
    | { kind: 'rejected'; message: string }
    | { kind: 'other'; message: string }
  >;
  /** Adds a line to the task's timeline. */
  step(text: string, decision: 'auto' | 'approved' | 'blocked'): void;
}

export interface WebLogin {
  id: string;
  domain: string;
  extraHosts: string[];
  loginUrl: string | null;
  username: string;
  level: 'free' | 'approval';
  agentIds: string[];
  lastUsed: Timestamp | null;
  created: Timestamp;
  updated: Timestamp;
}

/** What the owner sees of other people's. */
export interface WebLoginMeta {
  id: string;
  domain: string;
  level: WebLogin['level'];
  agentCount: number;
  lastUsed: Timestamp | null;
  ownerUserId: string;
  ownerName: string | null;
}

export interface WebLoginList {
  mine: WebLogin[];
  others: WebLoginMeta[];
}

export interface WebLoginLogEntry {
  id: string;
  time: Timestamp;
  agentId: string;
  domain: string;
  result: 'ok' | 'error' | 'denied' | 'no-access' | '2fa';
  note: string | null;
}

/** The tool with which agents log in. */
export const LOGIN_TOOL = 'login';

export const LOGIN_DEF = {
  name: LOGIN_TOOL,
  description:
    'Meldet dich mit einem im Tresor hinterlegten Web-Login bei einer Webseite an (z. B. example.com). Norvd füllt Benutzername und Passwort selbst im Browser deines Computers ein — du siehst sie nie und brauchst sie nie. Frag NIE nach Passwörtern. Antwort: „angemeldet“, „fehlgeschlagen“ (mit festem Grund) oder „zweiter Faktor nötig“ — dann bitte den Nutzer mit request_takeover um den Bildschirm. Funktioniert nur für Seiten, für die der Nutzer dir ausdrücklich den Zugang gegeben hat. Ist der Eintrag „mit Freigabe“, fragt Norvd den Nutzer vor jeder Anmeldung.',
  inputSchema: {
    type: 'object',
    properties: { site: { type: 'string', description: 'Domain der Seite, z. B. „example.com“' } },
    required: ['site'],
  },
};

export const noWebLogins = (): WebLogins => ({
  basicAuthValues: () => [],
  busy: () => false,
  flushWipes: async () => {},
  handedBack: () => {},
  login: async ({ blocked }) => blocked ?? 'Web-Logins gibt es in diesem norvd noch nicht.',
  forgetAgent: () => {},
  removeOwner: () => {},

  list: () => ({ mine: [], others: [] }),
  log: () => notFound(NO_LOGIN),
  create: () => missing('Web-Logins'),
  update: () => notFound(NO_LOGIN),
  setPassword: () => notFound(NO_LOGIN),
  remove: () => notFound(NO_LOGIN),
});

const NO_LOGIN = 'Web-Login nicht gefunden';
