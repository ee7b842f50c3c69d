/** Projects, their tree and their counts. */
export const projects = {};
