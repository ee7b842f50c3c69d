/** Begins a conversation: what the chats show beside their list while none is open. */
export function CeoStart(): null {
  return null;
}
