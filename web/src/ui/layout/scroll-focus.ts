/**
 * A `ref` for an element that may scroll but contain no control, such as wide code. The keyboard can only scroll
 * elements that take the focus, so this makes the element a tab stop for as long as its content overflows.
 */
export function focusableWhileScrolling(element: HTMLElement | null): (() => void) | undefined {
  if (!element) return undefined;
  const update = () => {
    const overflows =
      element.scrollWidth > element.clientWidth || element.scrollHeight > element.clientHeight;
    if (overflows) element.tabIndex = 0;
    else element.removeAttribute('tabindex');
  };
  const sizes = new ResizeObserver(update);
  // Content can grow while the element keeps its size, so each child is observed as well.
  const observe = () => {
    for (const observed of [element, ...element.children]) sizes.observe(observed);
  };
  observe();
  const children = new MutationObserver(observe);
  children.observe(element, { childList: true });
  return () => {
    sizes.disconnect();
    children.disconnect();
  };
}
