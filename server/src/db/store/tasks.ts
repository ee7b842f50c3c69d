/** Background work. */
export const tasks = {};
