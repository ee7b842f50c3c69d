/** The parts of the tools `announce`, `request_takeover` and `login` that task runs and chat turns share. */

import type { CardOf } from '@norv/shared/records/cards';
import { cut } from '@norv/shared/text';
import { actionKey, displayText, fieldsOf } from '#services/approval/policy/text.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { LOGIN_TOOL, type LoginCall } from '#services/web-logins/tool.ts';
import { ASK_AGAIN, insteadResult } from './cards/texts.ts';
import type { CheckPreset, Verdict } from './types.ts';

/** The fields that the results of the task check and the chat check have in common. */
type CheckAnswer =
  { behavior: 'allow'; updatedInput: unknown } | { behavior: 'deny'; message: string; rejected?: boolean };

/** The tool name that the approval check gets for an announcement. */
export const ANNOUNCE_TOOL = 'mcp__norv__announce';

export const NO_LOGIN_IN_ROUNDS =
  'In Runden meldet sich niemand an — Web-Logins gelten nur im eigenen Chat des Menschen. Sag in der Runde, dass dieser Schritt einen Login braucht.';

const LOGIN_REJECTED =
  'Der Nutzer hat die Anmeldung abgelehnt. Melde dich nicht an und versuch es nicht auf anderem Weg.';
const SCREEN_STILL_TAKEN =
  ' Der Nutzer steuert deinen Bildschirm gerade noch — Browser-Aktionen warten, bis er zurückgibt.';

/**
 * Part of the prompt about an announcement that was approved late. Without another announcement, the approval would
 * stay unused, and the agent would get it again for its next order. The page still shows what the agent typed before the
 * person changed it on the card.
 */
export const ANNOUNCE_AGAIN =
  '\n\nRuf zuerst `announce` noch einmal auf, und klick erst nach der Antwort „freigegeben“. Sieh vorher nach, ob auf der Seite genau die freigegebene Fassung steht, und berichtige sie sonst.';

/**
 * Part of the prompt about an action in the browser that was approved late. A new run has not seen the page, so the call
 * with the old numbers would fail, use up the approval, and ask the person once more.
 */
export const LOOK_AGAIN =
  '\n\nSieh zuerst mit einem Snapshot nach. Die Nummern der Elemente (z. B. „target“) nimmst du von dort, alles andere genau wie freigegeben.';

/**
 * Returns the answer to an allowed announcement, and notes it in `news`. The answer names the approved version if that
 * differs from the agent's.
 */
export function announced(news: UnreadNews, asked: unknown, approved: unknown): string {
  news.announced();
  if (actionKey(ANNOUNCE_TOOL, asked) === actionKey(ANNOUNCE_TOOL, approved)) {
    return 'freigegeben — führe genau das jetzt aus.';
  }
  const { title, wording } = fieldsOf(approved);
  return `Freigegeben ist nur diese Fassung: „${displayText(title)}“ — ${displayText(wording)}. Führe genau die aus, falls du das noch nicht getan hast; alles andere kündigst du neu an.`;
}

export function takeoverCard(agentId: string, taskId: string | null, reason: string): CardOf<'takeover'> {
  return { type: 'takeover', taskId, agentId, reason: cut(reason, 300), status: 'open' };
}

/** The answer of `request_takeover` when its card was closed. */
export function takeoverAnswer(verdict: Verdict, personHasScreen: boolean): string {
  switch (verdict.kind) {
    case 'answer':
      return `${screenReturnedText(verdict.text)} Prüfe mit einem Snapshot, wo du stehst.`;
    case 'instead':
      return `${insteadResult(verdict)} ${ASK_AGAIN}${personHasScreen ? SCREEN_STILL_TAKEN : ''}`;
    case 'approved':
    case 'rejected':
      return 'Zurückgegeben.';
  }
}

export function screenReturnedText(note: string): string {
  return `Der Nutzer hat den Bildschirm zurückgegeben.${note && ` Notiz: ${note}`}`;
}

/** Returns the function with which a web login asks for approval, through the check of the task or the chat. */
export function loginAsker(
  check: (tool: string, input: { site: string }, preset: CheckPreset) => Promise<CheckAnswer>,
): LoginCall['ask'] {
  return async (classification, site) => {
    const answer = await check(`mcp__norv__${LOGIN_TOOL}`, { site }, { classification, rule: 'default' });
    if (answer.behavior === 'allow') {
      return { kind: 'approved', site: displayText(fieldsOf(answer.updatedInput).site) || site };
    }
    return answer.rejected
      ? { kind: 'rejected', message: LOGIN_REJECTED }
      : { kind: 'other', message: answer.message };
  };
}
