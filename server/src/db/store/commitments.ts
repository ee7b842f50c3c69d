/** Promises of agents to report back. */
export const commitments = {};
