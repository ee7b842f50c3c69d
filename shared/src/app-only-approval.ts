// The phone app loads this file alone: it imports nothing.

/** Grants for operating an app with the person's own mouse and keyboard, and for restarting an app. */
export const APP_ONLY_GRANT_PREFIXES: readonly string[] = [
  'mcp__computer_use__open_app|visible:',
  'mcp__computer_use__open_app|relaunch:',
];

/** Whether a card may be decided only where its whole text is in view: no quick action, no spoken yes. */
export function isAppOnlyApproval(card: { type: string; grant?: { key: string } }): boolean {
  const key = card.type === 'approval' ? card.grant?.key : undefined;
  return key !== undefined && APP_ONLY_GRANT_PREFIXES.some((prefix) => key.startsWith(prefix));
}
