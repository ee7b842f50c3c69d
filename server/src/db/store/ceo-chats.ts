/** Conversations with the CEO. */
export const ceoChats = {};
