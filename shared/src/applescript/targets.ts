/** Decides whether an agent may operate the apps that a script addresses. */

import { appAllowed, isBlockedApp, isTerminalApp, MAX_NAME_LENGTH } from '../computer-use/apps.ts';
import { APPLESCRIPT_TARGET_TEXT, type AppleScriptTargetCode } from './texts.ts';

export interface AppleScriptTargetProblem {
  code: AppleScriptTargetCode;
  /** The name as the script or the call wrote it. */
  name: string;
}

/** The form in which app names are compared; never shown. */
export function appleScriptAppKey(name: string): string {
  return (name.length > MAX_NAME_LENGTH ? name : name.normalize('NFKC')).toLowerCase();
}

/** False for bundle ids, paths and names that end in ".app". */
export function isAppleScriptAppName(text: string): boolean {
  return !/[^\p{L}\p{N}\p{M} _&'+()!,-]/u.test(text);
}

/**
 * The gravest problem among a script's targets and the call's `app`, or null. "not-allowed" can be solved by an access
 * card; every other code is a refusal.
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
  // A function as the replacement keeps "$&" in the name from being expanded.
  return APPLESCRIPT_TARGET_TEXT[code].replace('{name}', () => name);
}

function isStable(name: string): boolean {
  if (name === '' || name.length > MAX_NAME_LENGTH) return false;
  return name.normalize('NFKC') === name && !/^\p{White_Space}|\p{White_Space}$| {2}/u.test(name);
}
