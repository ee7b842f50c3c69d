/**
 * Scrolls to a message if the list contains it, even if it isn't rendered yet. Returns whether the list contains it.
 */
type Show = (messageId: string) => boolean;

const lists = new Set<Show>();
let wanted: { id: string; until: number } | undefined;

/** How long `showMessage` waits for a message whose chat is still being opened. */
const WAIT_MS = 60_000;

/** Returns the id of the element that contains a message. */
export function messageElementId(messageId: string): string {
  return `m-${messageId}`;
}

/**
 * Scrolls to a message and highlights it for a moment. If its chat is still loading, this happens when the message
 * appears.
 */
export function showMessage(messageId: string): void {
  wanted = { id: messageId, until: Date.now() + WAIT_MS };
  showWanted();
}

/** Shows the requested message if it is there now. Message lists call this whenever their messages change. */
export function showWanted(): void {
  if (!wanted) return;
  const { id, until } = wanted;
  if (Date.now() > until || [...lists].some((show) => show(id))) wanted = undefined;
}

export function registerMessageList(show: Show): () => void {
  lists.add(show);
  return () => lists.delete(show);
}
