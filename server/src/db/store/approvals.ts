/** Asked and decided approvals. */
export const approvals = {};
