/** Rules by sentence and remembered grants. */
export const rules = {};
