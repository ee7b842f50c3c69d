/** Decides whether an agent may operate the apps that a script addresses. */

import { appAllowed, isBlockedApp, isTerminalApp, MAX_NAME_LENGTH } from '../computer-use/apps.ts';
import { APPLESCRIPT_TARGET_TEXT, type AppleScriptTargetCode } from './texts.ts';

export interface AppleScriptTargetProblem {
  code: AppleScriptTargetCode;
  /** The name as the script or the call wrote it. */
  name: string;
}

/** Returns the form of an app name that is used for comparisons. It is never displayed. */
export function appleScriptAppKey(name: string): string {
  return (name.length > MAX_NAME_LENGTH ? name : name.normalize('NFKC')).toLowerCase();
}

/** Whether a text can be the name of an app. Bundle ids, paths and names that end in ".app" are not. */
function isAppleScriptAppName(text: string): boolean {
  return !/[^\p{L}\p{N}\p{M} _&'+()!,-]/u.test(text);
}

/**
 * Returns the most serious problem of a script's targets and the call's `app`, or null. An access card can solve
 * "not-allowed"; every other code is a refusal.
 */
export function appleScriptTargetProblem(
  targets: readonly string[],
  app: string,
  allowed: readonly string[],
): AppleScriptTargetProblem | null {
  const allowedKeys = allowed.map(appleScriptAppKey);
  const names = [...new Set([...targets, app])];
  const checks: [AppleScriptTargetCode, (name: string) => boolean][] = [
    ['unstable', (name) => !isStable(name)],
    ['not-name', (name) => !isAppleScriptAppName(name)],
    ['blocked', (name) => isBlockedApp(appleScriptAppKey(name))],
    ['terminal', (name) => isTerminalApp(appleScriptAppKey(name))],
    ['not-allowed', (name) => !appAllowed(appleScriptAppKey(name), allowedKeys)],
  ];
  for (const [code, applies] of checks) {
    const name = names.find(applies);
    if (name !== undefined) return { code, name };
  }
  return null;
}

export function appleScriptTargetText({ code, name }: AppleScriptTargetProblem): string {
  // With a function as the replacement, "$&" in a name isn't expanded.
  return APPLESCRIPT_TARGET_TEXT[code].replace('{name}', () => name);
}

function isStable(name: string): boolean {
  if (name === '' || name.length > MAX_NAME_LENGTH) return false;
  return name.normalize('NFKC') === name && !/^\p{White_Space}|\p{White_Space}$| {2}/u.test(name);
}
