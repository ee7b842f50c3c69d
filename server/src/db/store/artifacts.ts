/** Documents and pages with their versions. */
export const artifacts = {};
