/** The index of the agents' folders and what only the daemon knows about them. */
export const agents = {};
