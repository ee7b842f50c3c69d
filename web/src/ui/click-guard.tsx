import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from 'react';

/** The longest usual gap between the two clicks of a double click. */
const GUARD_MS = 500;
/** A movement this soon after a turn of the wheel or a swipe comes from the person. */
const SCROLL_MS = 150;
const GUARDED = 'data-click-guarded';

export interface ClickGuardProps extends Omit<ComponentProps<'div'>, 'ref'> {
  ref?: RefObject<HTMLDivElement | null>;
  /** A selector of the guarded buttons; every `Button` by default. Leave out buttons whose label changes constantly. */
  buttons?: string;
  /**
   * Also blocks the buttons when they move by themselves, for example because a card above them has grown. This measures
   * them in each frame, so use it only where a wrong click is costly and nothing streams in.
   */
  holdsStill?: boolean;
}

/**
 * An area whose buttons ignore mouse and touch for half a second after one of them has appeared, disappeared, changed
 * its label or been moved by a click. The second click of a double click then cannot hit a button that the person has
 * not seen yet. The keyboard is not affected.
 *
 * Put it around the whole area in which buttons can take each other's place, such as a list of decisions.
 */
export function ClickGuard({ buttons = '.ui-button', holdsStill = false, ref, ...rest }: ClickGuardProps) {
  const ownRef = useRef<HTMLDivElement>(null);
  const area = ref ?? ownRef;
  useLayoutEffect(
    () => (area.current ? guardButtons(area.current, buttons, holdsStill) : undefined),
    [area, buttons, holdsStill],
  );
  return <div ref={area} {...rest} />;
}

/** Watches the area until the returned function is called. */
function guardButtons(area: HTMLElement, selector: string, holdsStill: boolean): () => void {
  let frame = 0;
  let scrolledAt = Number.NEGATIVE_INFINITY;
  let labels = new Map<Element, string | null>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function release(): void {
    clearTimeout(timer);
    for (const button of labels.keys()) button.removeAttribute(GUARDED);
  }

  function block(): void {
    clearTimeout(timer);
    for (const button of labels.keys()) button.setAttribute(GUARDED, '');
    timer = setTimeout(release, GUARD_MS);
  }

  function blockIfChanged(): void {
    const before = labels;
    labels = new Map(Array.from(area.querySelectorAll(selector), (button) => [button, labelOf(button)]));
    if (labels.size !== before.size || [...labels].some(([button, label]) => before.get(button) !== label))
      block();
  }

  const positions = () => Array.from(labels.keys(), (button) => button.getBoundingClientRect().top).join();

  /** Positions are usually compared only around a click: an answer that streams moves buttons all the time. */
  function blockIfMoved(): void {
    const before = positions();
    requestAnimationFrame(() => positions() !== before && block());
  }

  function watchPositions(before: string): void {
    const now = positions();
    if (now !== before && performance.now() - scrolledAt > SCROLL_MS) block();
    frame = requestAnimationFrame(() => watchPositions(now));
  }

  const noteScroll = () => {
    scrolledAt = performance.now();
  };
  if (holdsStill) {
    area.addEventListener('wheel', noteScroll, { passive: true });
    area.addEventListener('touchmove', noteScroll, { passive: true });
    frame = requestAnimationFrame(() => watchPositions(positions()));
  }

  const observer = new MutationObserver(blockIfChanged);
  observer.observe(area, { childList: true, characterData: true, subtree: true });
  area.addEventListener('click', blockIfMoved, true);
  blockIfChanged();
  return () => {
    cancelAnimationFrame(frame);
    area.removeEventListener('wheel', noteScroll);
    area.removeEventListener('touchmove', noteScroll);
    observer.disconnect();
    area.removeEventListener('click', blockIfMoved, true);
    release();
  };
}

/**
 * Buttons with only an icon have their label in an attribute. The thing after its colon may change with each letter that
 * the person types, so it doesn't count.
 */
function labelOf(button: Element): string | null {
  return button.getAttribute('aria-label')?.split(': ', 1)[0] ?? button.textContent;
}
