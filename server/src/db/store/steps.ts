/** The tool calls and screenshots of tasks. */
export const steps = {};
