import { scrollBehavior } from '../ui/motion.ts';

/** Draws a message that a list has left out so far, and answers whether the list has it at all. */
type Draw = (messageId: string) => boolean;

const lists = new Set<Draw>();
let wanted: { id: string; until: number } | undefined;

/** How long a message is waited for whose chat is only being opened. */
const WAIT_MS = 10_000;
const MARK_MS = 1600;

/** The id of the element in which a message stands, on any screen that shows it. */
export function messageElementId(messageId: string): string {
  return `m-${messageId}`;
}

/** Scrolls to a message and marks it for a moment; in a chat that is still loading, as soon as it is there. */
export function showMessage(messageId: string): void {
  wanted = { id: messageId, until: Date.now() + WAIT_MS };
  showWanted();
}

/** For lists, whenever they have other messages than before. */
export function showWanted(): void {
  if (!wanted) return;
  const { id, until } = wanted;
  const isThere = () => document.getElementById(messageElementId(id)) !== null;
  if (Date.now() > until) wanted = undefined;
  else if (isThere() || [...lists].some((draw) => draw(id))) {
    wanted = undefined;
    goTo(messageElementId(id));
  }
}

export function registerMessageList(draw: Draw): () => void {
  lists.add(draw);
  return () => lists.delete(draw);
}

function goTo(elementId: string): void {
  const element = document.getElementById(elementId);
  if (!element) return;
  const isFar = Math.abs(element.getBoundingClientRect().top) > 3 * innerHeight;
  element.scrollIntoView({ block: 'center', behavior: isFar ? 'instant' : scrollBehavior() });
  // Rows that were never in sight have an assumed height, which is put right only now.
  if (isFar) requestAnimationFrame(() => element.scrollIntoView({ block: 'center', behavior: 'instant' }));
  element.animate([{ backgroundColor: 'var(--accent-ground)' }, { backgroundColor: 'transparent' }], {
    duration: MARK_MS,
    easing: 'ease-in',
  });
}
