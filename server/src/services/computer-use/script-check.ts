/**
 * Checks an AppleScript before any card is shown, using the same rules as the helper. Otherwise a person might
 * confirm a card whose script the helper then refuses. Both functions expect a normalised script.
 */

import { checkAppleScript, rejectAppleScript } from '@norv/shared/applescript/guard';
import { appleScriptTargetProblem, appleScriptTargetText } from '@norv/shared/applescript/targets';
import { APPLESCRIPT_REJECT_TEXT, type AppleScriptReject } from '@norv/shared/applescript/texts';
import type { AccessNeed } from '@norv/shared/computer-use/settings';
import type { Fields } from '@norv/shared/json';

/**
 * Returns the reason for refusing a script, or null. In the background, a script may not bring any app to the
 * foreground.
 */
export function appleScriptProblem(script: string, background: boolean): string | null {
  const reject = rejectAppleScript(script, { background });
  return reject && refusal(reject);
}

/**
 * The reason why a script may not run. `error` is final, while `need` names an app for which the person can be asked.
 */
export type ScriptAccess = { error: string; need?: undefined } | { need: AccessNeed; error?: undefined };

/** Checks the input of an `automation` call. Null if it contains no script or the script may run. */
export function appleScriptAccess(
  { applescript, app }: Fields,
  apps: readonly string[],
  background: boolean,
): ScriptAccess | null {
  if (typeof applescript !== 'string') return null;
  if (typeof app !== 'string' || app === '') return { error: 'shortcut oder applescript + app fehlt.' };
  const verdict = checkAppleScript(applescript, { background });
  if (verdict.reject !== undefined) return { error: refusal(verdict.reject) };
  const problem = appleScriptTargetProblem(verdict.targets, app, apps);
  if (!problem) return null;
  if (problem.code === 'not-allowed') return { need: { kind: 'app', value: problem.name } };
  return { error: appleScriptTargetText(problem) };
}

function refusal(reject: AppleScriptReject): string {
  return `Das Skript ist hier nicht erlaubt: ${APPLESCRIPT_REJECT_TEXT[reject]}`;
}
