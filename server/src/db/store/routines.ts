/** Routines with their due slots and incoming calls. */
export const routines = {};
