/** Files and voice memos uploaded into chats. */
export const attachments = {};
