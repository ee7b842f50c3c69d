/** Messages, reactions and the open cards. */
export const messages = {};
