/** Shows a message if the list has it, whether it is drawn already or not, and answers that. */
type Show = (messageId: string) => boolean;

const lists = new Set<Show>();
let wanted: { id: string; until: number } | undefined;

/** How long a message is waited for whose chat is only being opened. */
const WAIT_MS = 60_000;

/** The id of the element in which a message stands. */
export function messageElementId(messageId: string): string {
  return `m-${messageId}`;
}

/** Scrolls to a message and marks it for a moment; in a chat that is still loading, as soon as it is there. */
export function showMessage(messageId: string): void {
  wanted = { id: messageId, until: Date.now() + WAIT_MS };
  showWanted();
}

/** For lists of messages, whenever they have other ones than before. */
export function showWanted(): void {
  if (!wanted) return;
  const { id, until } = wanted;
  if (Date.now() > until || [...lists].some((show) => show(id))) wanted = undefined;
}

export function registerMessageList(show: Show): () => void {
  lists.add(show);
  return () => lists.delete(show);
}
