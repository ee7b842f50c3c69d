/** The last appointment at which a time trigger of a live artifact fired. */
export const triggerSlotKey = (artifact: string, trigger: string): string => `trigger:${artifact}:${trigger}`;

/** How often triggers of a live artifact woke an agent on a day. */
export const triggerDayKey = (artifact: string, agent: string): string =>
  `live-trigger-day:trigger:${artifact}:${agent}`;

/** How often a live artifact queried a tool of an app on a day. */
export const appDayKey = (artifact: string, connection: string, tool: string): string =>
  `app-day:${artifact}:${connection}:${tool}`;

/** When the page and the viewer woke agents within the last hour. */
export const userWakesKey = (artifact: string): string => `live-user-wakes:${artifact}`;

/** A deleted artifact loses its entries in the key-value table: those with these prefixes, and `artifactKeys`. */
export const artifactKeyPrefixes = (artifact: string): string[] => [
  triggerSlotKey(artifact, ''),
  triggerDayKey(artifact, ''),
  `app-day:${artifact}:`,
];

export const artifactKeys = (artifact: string): string[] => [userWakesKey(artifact)];
