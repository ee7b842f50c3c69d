/** The passes of rounds. */
export const cycles = {};
