/** The definition of the tool `login`, and the data that chats and tasks pass on with each call. */

import type { CardOf } from '@norv/shared/records/cards';
import type { Classification } from '#services/approval/policy/record.ts';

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

export interface LoginCall {
  /** The person whose entries may be used. */
  userId: string;
  agentId: string;
  agentName: string;
  site: string;
  runId: string | null;
  taskId: string | null;
  computerKey: string;
  /** The reason why this run may not log in at all, or null. */
  blocked: string | null;
  signal: AbortSignal;
  /** Waits until no person controls the agent's screen. */
  waitForControl(): Promise<'ok' | 'timeout' | 'aborted'>;
  /** Asks the person with an approval card. */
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

/**
 * The title of an approval card for prompts. The original title of a login card contains the user name, which agents
 * must not see.
 */
export function titleForAgent({ tool, title, input }: CardOf<'approval'>): string {
  if (tool !== `mcp__norv__${LOGIN_TOOL}`) return title;
  return typeof input.site === 'string' ? `Anmeldung bei ${input.site}` : 'Anmeldung';
}
