import { scrollBehavior } from './motion.ts';

/** How near to the end still counts as being there, in pixels: browsers round scroll positions. */
const END = 1;
/** From this far up the way back is offered. */
const AWAY = 120;
/** So many places in the text are remembered, since a redraw may take away the first one. */
const KEPT_LINES = 3;
/** A list that hasn't moved for so long has come to rest. */
const REST_MS = 200;
const ITEM = '[data-scroller-item]';
/** Controls in which Home and End mean something else. */
const USES_KEYS = 'input, textarea, select, audio, video, [role=slider], [role=radio], [role=combobox]';

/** Something on the screen, and its distance from where the list's scrolling begins. */
interface Mark {
  element: Element;
  place: number;
}

/**
 * Holds a scrolled list where the person is. At the end it follows what is added. Anywhere else the line being read
 * stays where it is, whatever is put in front or changes its height above. Browsers do that for part of the cases, one
 * of them for none, and none at the very top; so theirs is switched off, and all go the same way.
 *
 * Setting the position ends the swing of a finger and the glide of a key. So while the list moves, its content is
 * shifted instead, and the position takes that over when it has come to rest.
 */
export class ScrollKeeper {
  #following = true;
  /** On the way to the end, which may move on meanwhile. */
  #returning = false;
  /** The person has asked to go up, and the list may not have moved yet. */
  #leaving = false;
  #away = false;
  #top = 0;
  /** The line being read, the best mark first. */
  #line: Mark[] = [];
  /** How far the content is shifted upwards. */
  #shift = 0;
  /** Runs while the list moves. */
  #moving: ReturnType<typeof setTimeout> | undefined;
  /** By a finger, or by its scroll bar. */
  #held = false;
  /** What the person has just unfolded, and how high its item was. */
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
      view.addEventListener(type, () => this.#hold(true), quietly);
    for (const type of ['touchend', 'touchcancel', 'mouseup']) {
      window.addEventListener(type, () => this.#held && this.#hold(false), quietly);
    }
    view.addEventListener(
      'wheel',
      ({ deltaX, deltaY }) => -deltaY > Math.abs(deltaX) && this.#leave(),
      quietly,
    );
    view.addEventListener('keydown', (event) => this.#pressed(event), { signal });
    content.addEventListener('click', (event) => this.#clicked(event), { capture: true, signal });
    this.#watcher.observe(view);
    this.#watcher.observe(content);
    this.settle();
  }

  get following(): boolean {
    return this.#following;
  }

  /** Goes to the end and follows from there. Smoothly only where the way is short enough to be seen. */
  toEnd(behavior: ScrollBehavior = 'auto'): void {
    this.settle();
    this.#unfolded = null;
    this.#returning = behavior === 'smooth' && this.#distance() < 3 * this.view.clientHeight;
    this.#following = !this.#returning;
    this.settle();
  }

  /** Goes to an element in the list and stays there. */
  show(element: Element): void {
    this.settle();
    this.#following = false;
    this.#returning = false;
    this.#takeOver(this.view.scrollTop);
    const distance = element.getBoundingClientRect().top - this.view.getBoundingClientRect().top;
    const near = Math.abs(distance) < this.view.clientHeight;
    element.scrollIntoView({ block: 'center', behavior: near ? scrollBehavior() : 'instant' });
    this.#note();
  }

  /**
   * Puts right what has changed since the last time: the person may have scrolled, and heights may be others. It runs
   * between layout and paint, so nobody sees the state before.
   */
  settle(): void {
    const { scrollTop } = this.view;
    const atEnd = this.#distance() <= END;
    // A list that shrinks pushes the position up as well; that isn't the person.
    const pushed = atEnd && scrollTop < this.#top;
    if (scrollTop !== this.#top && !pushed) this.#scrolled(scrollTop < this.#top, atEnd);
    if (this.#following && this.#hasUnfolded()) this.#following = false;

    if (this.#following) {
      // Pulled beyond its end, a list swings back by itself.
      if (!atEnd || this.#shift !== 0) this.#takeOver(this.view.scrollHeight + Math.abs(this.#shift));
    } else {
      this.#shiftTo(this.#shift + this.#movedLine());
      const moving = this.#held || this.#moving !== undefined;
      // At the top a shift would hide the first rows, or leave a gap before them.
      const atTop = scrollTop <= Math.max(0, -this.#shift);
      if (pushed) this.#takeOver(this.#top);
      else if (Math.abs(this.#shift) >= 1 && (!moving || atTop)) this.#takeOver(scrollTop);
      if (this.#returning) this.view.scrollTo({ top: this.view.scrollHeight, behavior: 'smooth' });
      else if (!this.#leaving && this.#distance() <= END) this.#following = true;
    }
    this.#note();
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

  /** At once: a word that comes before the first pixel would pull the list back, and end its glide. */
  #leave(): void {
    if (!this.#following || this.#top === 0) return;
    this.#following = false;
    this.#leaving = true;
    this.#waitForRest();
  }

  #hold(held: boolean): void {
    this.#held = held;
    if (!held) this.#waitForRest();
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

  /** Shows what stands at this position now, without the shift. */
  #takeOver(top: number): void {
    const position = top + this.#shift;
    this.#shiftTo(0);
    this.view.scrollTop = position;
    // Positions are whole pixels. What is left over would add up, and make the text twitch.
    const left = position - this.view.scrollTop;
    if (!this.#following && Math.abs(left) < 1) this.#shiftTo(left);
  }

  #pressed(event: KeyboardEvent): void {
    const { key, shiftKey, target } = event;
    if (shiftKey || !(target instanceof Element) || target.closest(USES_KEYS)) return;
    if (key === 'PageUp' || key === 'ArrowUp') this.#leave();
    if (key === 'Tab' && target === this.view) this.#tabFromSight();
    if (key !== 'Home' && key !== 'End') return;
    // The browser would glide to where an end was when the key went down.
    event.preventDefault();
    if (key === 'End') {
      this.toEnd();
      return;
    }
    this.#takeOver(-this.#shift);
    this.#line = [];
    this.settle();
  }

  /** The Tab key goes on from what is in sight, not from the first row far above. */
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

  /** Whether the item in which the person unfolded something has grown by it. */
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

  #note(): void {
    this.#top = this.view.scrollTop;
    this.#line = this.#findLine().map((element) => ({ element, place: this.#placeOf(element) }));
    const away = !this.#following && this.#distance() > AWAY;
    if (away !== this.#away) {
      this.#away = away;
      this.onAway(away);
    }
  }

  /** Scrolling doesn't change it. */
  #placeOf(element: Element): number {
    return element.getBoundingClientRect().top - this.view.getBoundingClientRect().top + this.view.scrollTop;
  }

  /** How far the line being read is from where it was. */
  #movedLine(): number {
    const mark = this.#line.find(({ element }) => element.isConnected);
    const moved = mark ? this.#placeOf(mark.element) - mark.place : 0;
    // Less than that is the browser's rounding.
    return Math.abs(moved) < 0.1 ? 0 : moved;
  }

  /** What the person reads first, then what follows, in case that is gone, and then all that is around it. */
  #findLine(): Element[] {
    const { top, bottom } = this.view.getBoundingClientRect();
    const elements: Element[] = [];
    for (let from = top; elements.length < KEPT_LINES; ) {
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
 * The first element that begins between two heights, as deep as can be. What stands between the items is passed over:
 * a heading may go when older ones come.
 */
function firstInItem(parent: Element, from: number, to: number): Element | undefined {
  let child: Element | null = firstBelow(parent.children, from) ?? null;
  for (; child; child = child.nextElementSibling) {
    const { top, height } = child.getBoundingClientRect();
    if (top >= to) return undefined;
    if (height === 0) continue;
    // The parts of a figure may be moving.
    const inner = child.matches('button, svg') ? undefined : firstInItem(child, from, to);
    if (inner) return inner;
    if (top >= from && child.closest(ITEM)) return child;
  }
  return undefined;
}

/** The innermost element at the upper edge, for a view that a single one fills. */
function atEdge(parent: Element, edge: number): Element | null {
  const child = firstBelow(parent.children, edge);
  return child ? (atEdge(child, edge) ?? child) : null;
}

/** The first child that reaches below the edge. Long lists run downwards and are halved; in short ones each is asked. */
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
