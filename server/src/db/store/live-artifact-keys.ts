/** The key for the last scheduled time at which a time trigger of a live artifact fired. */
export const triggerSlotKey = (artifact: string, trigger: string): string => `trigger:${artifact}:${trigger}`;

/** The key for the number of times that a live artifact's triggers woke an agent on a day. */
export const triggerDayKey = (artifact: string, agent: string): string =>
  `live-trigger-day:trigger:${artifact}:${agent}`;

/** The key for the number of times that a live artifact called an app's tool on a day. */
export const appDayKey = (artifact: string, connection: string, tool: string): string =>
  `app-day:${artifact}:${connection}:${tool}`;

/** The key for the times at which the artifact's page and its viewer woke agents within the last hour. */
export const userWakesKey = (artifact: string): string => `live-user-wakes:${artifact}`;

/** The prefixes of keys that are deleted together with an artifact. `artifactKeys` lists the remaining ones. */
export const artifactKeyPrefixes = (artifact: string): string[] => [
  triggerSlotKey(artifact, ''),
  triggerDayKey(artifact, ''),
  `app-day:${artifact}:`,
];

export const artifactKeys = (artifact: string): string[] => [userWakesKey(artifact)];
