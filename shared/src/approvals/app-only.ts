// This file must not import anything, because the phone app loads it on its own.

/**
 * Prefixes of the grant keys for operating an app with the person's own mouse and keyboard, and for restarting an app.
 */
export const APP_ONLY_GRANT_PREFIXES: readonly string[] = [
  'mcp__computer_use__open_app|visible:',
  'mcp__computer_use__open_app|relaunch:',
];

/**
 * Whether a card may only be decided where its whole text is visible, and therefore neither by a quick action of a
 * notification nor by voice.
 */
export function isAppOnlyApproval(card: { type: string; grant?: { key: string } }): boolean {
  const key = card.type === 'approval' ? card.grant?.key : undefined;
  return key !== undefined && APP_ONLY_GRANT_PREFIXES.some((prefix) => key.startsWith(prefix));
}
