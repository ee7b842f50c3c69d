import { scrollBehavior } from '../theme/motion.ts';

/** The list counts as scrolled to its end within this distance in pixels, because browsers round scroll positions. */
const END_PX = 1;
/** The distance from the end, in pixels, from which the button "Zum Ende springen" is shown. */
const AWAY_PX = 120;
/** The number of visible elements that are remembered. A re-render may remove the first ones. */
const REMEMBERED_ELEMENTS = 3;
/** A list counts as resting when it hasn't scrolled for this time. */
const REST_MS = 200;
const ITEM = '[data-scroller-item]';
/** Controls that handle the scrolling keys themselves. */
const USES_KEYS = 'input, textarea, select, audio, video, [role=slider], [role=radio], [role=combobox]';

/** A visible element with its distance from the start of the scrolled content. */
interface RememberedElement {
  element: Element;
  place: number;
}

/**
 * Keeps the scroll position of a list stable while its content changes. At the end of the list, the position follows
 * new content. Anywhere else the line that the person reads stays in place, even if content above it is added or
 * changes its height. Browsers do this only in some cases (scroll anchoring), so `scroller.css` turns their anchoring
 * off.
 *
 * Setting the scroll position would interrupt a scroll that is still in motion, such as after a swipe. While the list
 * moves, its content is therefore shifted by a margin, and the scroll position takes over that shift once the list
 * rests.
 */
export class ScrollKeeper {
  #following = true;
  /** A smooth scroll to the end is running. The end may move on meanwhile. */
  #returning = false;
  /** The person has started to scroll up, but the list may not have moved yet. */
  #leaving = false;
  #isAway = false;
  #top = 0;
  /** Elements that mark the line being read, the most precise first. */
  #line: RememberedElement[] = [];
  /** How far the content is shifted upwards. */
  #shift = 0;
  /** The timer that ends a movement of the list; set while it moves. */
  #moving: ReturnType<typeof setTimeout> | undefined;
  /** The person touches the list or holds its scroll bar. */
  #isPressed = false;
  /** The list item in which the person has just expanded something, with its height before that. */
  #unfolded: { item: Element; height: number } | null = null;
  readonly #watcher = new ResizeObserver(() => this.settle());
  readonly #listening = new AbortController();

  constructor(
    readonly view: HTMLElement,
    readonly content: HTMLElement,
    readonly onAway: (away: boolean) => void,
  ) {
    const { signal } = this.#listening;
    const quietly = { passive: true, signal };
    view.addEventListener('scroll', () => this.settle(), quietly);
    for (const type of ['touchstart', 'mousedown'])
      view.addEventListener(type, () => this.#setPressed(true), quietly);
    for (const type of ['touchend', 'touchcancel', 'mouseup']) {
      window.addEventListener(type, () => this.#isPressed && this.#setPressed(false), quietly);
    }
    view.addEventListener(
      'wheel',
      ({ deltaX, deltaY }) => -deltaY > Math.abs(deltaX) && this.#stopFollowing(),
      quietly,
    );
    view.addEventListener('keydown', (event) => this.#keyPressed(event), { signal });
    content.addEventListener('click', (event) => this.#clicked(event), { capture: true, signal });
    this.#watcher.observe(view);
    this.#watcher.observe(content);
    this.settle();
  }

  get following(): boolean {
    return this.#following;
  }

  /** Scrolls to the end and follows new content from then on. `smooth` applies only to short distances. */
  toEnd(behavior: ScrollBehavior = 'auto'): void {
    this.settle();
    this.#unfolded = null;
    this.#returning = behavior === 'smooth' && this.#distance() < 3 * this.view.clientHeight;
    this.#following = !this.#returning;
    this.settle();
  }

  /** Scrolls to an element of the list and stops following new content. */
  show(element: Element): void {
    this.settle();
    this.#following = false;
    this.#returning = false;
    this.#applyShift(this.view.scrollTop);
    const distance = element.getBoundingClientRect().top - this.view.getBoundingClientRect().top;
    const near = Math.abs(distance) < this.view.clientHeight;
    element.scrollIntoView({ block: 'center', behavior: near ? scrollBehavior() : 'instant' });
    this.#rememberPosition();
  }

  /**
   * Corrects the scroll position after the person has scrolled or the content has changed its height. It runs between
   * layout and paint, so the uncorrected state is never visible. Call it with `changed` right after a change of the
   * content that began with a call: the person can't have scrolled in between.
   */
  settle(changed = false): void {
    const { scrollTop } = this.view;
    const atEnd = this.#distance() <= END_PX;
    // A shrinking list also moves the position up, and may have grown again since, as cards do that measure themselves.
    // That must not count as scrolling by the person.
    const pushed = (atEnd || changed) && scrollTop < this.#top;
    if (scrollTop !== this.#top && !pushed) this.#scrolled(scrollTop < this.#top, atEnd);
    if (this.#following && this.#hasUnfolded()) this.#following = false;

    if (this.#following) {
      // A list that was pulled beyond its end bounces back by itself and needs no correction.
      if (!atEnd || this.#shift !== 0) this.#applyShift(this.view.scrollHeight + Math.abs(this.#shift));
    } else {
      this.#shiftTo(this.#shift + this.#movedLine());
      const moving = this.#isPressed || this.#moving !== undefined;
      // At the top, a shifted content would hide the first rows or leave a gap before them.
      const atTop = scrollTop <= Math.max(0, -this.#shift);
      if (pushed) this.#applyShift(this.#top);
      else if (Math.abs(this.#shift) >= 1 && (!moving || atTop)) this.#applyShift(scrollTop);
      if (this.#returning) this.view.scrollTo({ top: this.view.scrollHeight, behavior: 'smooth' });
      else if (!this.#leaving && this.#distance() <= END_PX) this.#following = true;
    }
    this.#rememberPosition();
  }

  stop(): void {
    this.#watcher.disconnect();
    this.#listening.abort();
    clearTimeout(this.#moving);
  }

  #scrolled(up: boolean, atEnd: boolean): void {
    if (up || atEnd) {
      this.#following = atEnd;
      this.#returning = false;
    }
    this.#unfolded = null;
    this.#waitForRest();
  }

  /**
   * Stops following as soon as the person starts to scroll up. If new text arrived before the list has moved by a
   * pixel, following it would pull the list back and end the scroll.
   */
  #stopFollowing(): void {
    if (!this.#following || this.#top === 0) return;
    this.#following = false;
    this.#leaving = true;
    this.#waitForRest();
  }

  #setPressed(isPressed: boolean): void {
    this.#isPressed = isPressed;
    if (!isPressed) this.#waitForRest();
  }

  #waitForRest(): void {
    clearTimeout(this.#moving);
    this.#moving = setTimeout(() => {
      this.#moving = undefined;
      this.#leaving = false;
      this.settle();
    }, REST_MS);
  }

  #shiftTo(shift: number): void {
    if (shift === this.#shift) return;
    this.#shift = shift;
    this.content.style.marginTop = `${-shift}px`;
  }

  /** Replaces the margin's shift by an equal change of the scroll position. */
  #applyShift(top: number): void {
    const position = top + this.#shift;
    this.#shiftTo(0);
    this.view.scrollTop = position;
    // Scroll positions are whole pixels. The rest stays as a shift, because dropped fractions would add up and make the
    // text jitter.
    const left = position - this.view.scrollTop;
    if (!this.#following && Math.abs(left) < 1) this.#shiftTo(left);
  }

  #keyPressed(event: KeyboardEvent): void {
    const { key, shiftKey, target } = event;
    if (shiftKey || !(target instanceof Element) || target.closest(USES_KEYS)) return;
    if (key === 'PageUp' || key === 'ArrowUp') this.#stopFollowing();
    if (key === 'Tab' && target === this.view) this.#tabFromSight();
    if (key !== 'Home' && key !== 'End') return;
    // The browser would scroll smoothly to the end as it was at the time of the key press, and the end may move.
    event.preventDefault();
    if (key === 'End') {
      this.toEnd();
      return;
    }
    this.#applyShift(-this.#shift);
    this.#line = [];
    this.settle();
  }

  /** Makes the Tab key continue from the visible part of the list and not from its first row. */
  #tabFromSight(): void {
    const item = this.#line[0]?.element.closest(ITEM);
    if (!(item instanceof HTMLElement)) return;
    item.tabIndex = -1;
    item.addEventListener('blur', () => item.removeAttribute('tabindex'), { once: true });
    item.focus({ preventScroll: true });
  }

  #clicked({ target }: Event): void {
    const control = target instanceof Element ? target.closest('[aria-expanded], summary') : null;
    const item = control?.hasAttribute('aria-haspopup') ? null : control && this.#itemOf(control);
    this.#unfolded = item ? { item, height: item.getBoundingClientRect().height } : null;
  }

  /** Whether the item in which the person expanded something has grown since. */
  #hasUnfolded(): boolean {
    if (!this.#unfolded) return false;
    const { item, height } = this.#unfolded;
    const growth = item.getBoundingClientRect().height - height;
    if (growth !== 0) this.#unfolded = null;
    return growth > 0;
  }

  #itemOf(element: Element): Element | null {
    return element.closest(ITEM) ?? element;
  }

  #distance(): number {
    const { scrollHeight, scrollTop, clientHeight } = this.view;
    return scrollHeight - scrollTop - clientHeight;
  }

  #rememberPosition(): void {
    this.#top = this.view.scrollTop;
    this.#line = this.#findLine().map((element) => ({ element, place: this.#placeOf(element) }));
    const away = !this.#following && this.#distance() > AWAY_PX;
    if (away !== this.#isAway) {
      this.#isAway = away;
      this.onAway(away);
    }
  }

  /** The element's distance from the start of the content, which doesn't depend on the scroll position. */
  #placeOf(element: Element): number {
    return element.getBoundingClientRect().top - this.view.getBoundingClientRect().top + this.view.scrollTop;
  }

  /** How many pixels the line being read has moved from its remembered place. */
  #movedLine(): number {
    const mark = this.#line.find(({ element }) => element.isConnected);
    const moved = mark ? this.#placeOf(mark.element) - mark.place : 0;
    // Smaller differences are the browser's rounding.
    return Math.abs(moved) < 0.1 ? 0 : moved;
  }

  /**
   * Finds the elements that mark the line being read: the topmost visible one, the next ones in case it disappears, and
   * then all elements around the first.
   */
  #findLine(): Element[] {
    const { top, bottom } = this.view.getBoundingClientRect();
    const elements: Element[] = [];
    for (let from = top; elements.length < REMEMBERED_ELEMENTS; ) {
      const element = firstInItem(this.content, from, bottom);
      if (!element) break;
      elements.push(element);
      from = Math.max(from + 1, element.getBoundingClientRect().bottom);
    }
    let around: Element | null = elements[0]?.parentElement ?? atEdge(this.content, top);
    for (; around && around !== this.content; around = around.parentElement) elements.push(around);
    return elements;
  }
}

/**
 * Finds the innermost element that begins between two heights. Elements outside the list items, such as headings, are
 * skipped, because they may disappear when older items are loaded.
 */
function firstInItem(parent: Element, from: number, to: number): Element | undefined {
  let child: Element | null = firstBelow(parent.children, from) ?? null;
  for (; child; child = child.nextElementSibling) {
    const { top, height } = child.getBoundingClientRect();
    if (top >= to) return undefined;
    if (height === 0) continue;
    // Parts of buttons and drawings may be animated and are no stable mark.
    const inner = child.matches('button, svg') ? undefined : firstInItem(child, from, to);
    if (inner) return inner;
    if (top >= from && child.closest(ITEM)) return child;
  }
  return undefined;
}

/** Finds the innermost element at the upper edge, for a view that a single element fills. */
function atEdge(parent: Element, edge: number): Element | null {
  const child = firstBelow(parent.children, edge);
  return child ? (atEdge(child, edge) ?? child) : null;
}

/** Finds the first child that reaches below the edge, by binary search until 16 children are left. */
function firstBelow(children: HTMLCollection, edge: number): Element | undefined {
  let low = 0;
  let high = children.length;
  while (high - low > 16) {
    const middle = (low + high) >> 1;
    const rect = children[middle]?.getBoundingClientRect();
    if (rect && rect.bottom <= edge) low = middle + 1;
    else high = middle + 1;
  }
  for (let index = low; index < high; index++) {
    const child = children[index];
    const rect = child?.getBoundingClientRect();
    if (rect && rect.height > 0 && rect.bottom > edge) return child;
  }
  return undefined;
}
