import { scrollBehavior } from './motion.ts';

/** How near to the end still counts as being there, in pixels: browsers round scroll positions. */
const END = 1;
/** From this far up the way back is offered. */
const AWAY = 120;
/** So many places in the text are remembered, since a redraw may take away the first one. */
const KEPT_LINES = 3;
const ITEM = '[data-scroller-item]';

interface Line {
  /** The best one first. */
  elements: Element[];
  /** Their distances from the upper edge of the view. */
  offsets: number[];
}

/**
 * Holds a scrolled list where the person is. At the end it follows what is added. Anywhere else the line being read
 * stays where it is, whatever is put in front or changes its height above: browsers do that for part of the cases, one
 * of them for none, and none at the very top.
 */
export class ScrollKeeper {
  #following = true;
  /** On the way to the end, which may move on meanwhile. */
  #returning = false;
  #away = false;
  #top = 0;
  #height = 0;
  #line: Line | null = null;
  /** What the person has just unfolded, and how high its item was. */
  #unfolded: { item: Element; height: number } | null = null;
  readonly #watcher = new ResizeObserver(() => this.#settle());
  readonly #listening = new AbortController();

  constructor(
    readonly view: HTMLElement,
    readonly content: HTMLElement,
    readonly onAway: (away: boolean) => void,
  ) {
    const { signal } = this.#listening;
    view.addEventListener('scroll', () => this.#scrolled(), { passive: true, signal });
    content.addEventListener('click', (event) => this.#clicked(event), { capture: true, signal });
    this.#watcher.observe(view);
    this.#watcher.observe(content);
    this.#settle();
  }

  get following(): boolean {
    return this.#following;
  }

  /** Goes to the end and follows from there. Smoothly only where the way is short enough to be seen. */
  toEnd(behavior: ScrollBehavior = 'auto'): void {
    this.#unfolded = null;
    this.#returning = behavior === 'smooth' && this.#distance() < 3 * this.view.clientHeight;
    this.#following = !this.#returning;
    this.#settle();
  }

  /** Goes to an element in the list and stays there. */
  async show(element: Element): Promise<void> {
    this.#following = false;
    this.#returning = false;
    const distance = element.getBoundingClientRect().top - this.view.getBoundingClientRect().top;
    if (Math.abs(distance) < this.view.clientHeight) {
      element.scrollIntoView({ block: 'center', behavior: scrollBehavior() });
      return;
    }
    // Rows that were never in sight have an assumed height, which is put right only where they come into it.
    for (let still = 0, frame = 0; still < 4 && frame < 60; frame++) {
      const { top } = element.getBoundingClientRect();
      element.scrollIntoView({ block: 'center', behavior: 'instant' });
      this.#note();
      await new Promise(requestAnimationFrame);
      still = Math.abs(element.getBoundingClientRect().top - top) < 1 ? still + 1 : 0;
    }
  }

  stop(): void {
    this.#watcher.disconnect();
    this.#listening.abort();
  }

  /** Something has changed its height. Runs between layout and paint, so nobody sees the state before. */
  #settle(): void {
    if (this.#following && this.#hasUnfolded()) this.#following = false;
    if (this.#following) {
      this.view.scrollTop = this.view.scrollHeight;
    } else if (this.#returning) {
      this.view.scrollTo({ top: this.view.scrollHeight, behavior: 'smooth' });
    } else {
      const moved = this.#movedLine();
      if (moved) this.view.scrollTop += moved;
      if (this.#distance() <= END) this.#following = true;
    }
    this.#note();
  }

  #scrolled(): void {
    const { scrollTop, scrollHeight } = this.view;
    // Only the echo of a move made here. What has changed its height since is still to be put right.
    if (scrollTop === this.#top) {
      this.#settle();
      return;
    }
    // A list that shrinks pushes the position up as well; that isn't the person.
    if (scrollTop < this.#top && scrollHeight >= this.#height) {
      this.#following = false;
      this.#returning = false;
    } else if (this.#distance() <= END) {
      this.#following = true;
      this.#returning = false;
    }
    this.#unfolded = null;
    this.#note();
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
    this.#height = this.view.scrollHeight;
    this.#line = this.#findLine();
    const away = !this.#following && this.#distance() > AWAY;
    if (away !== this.#away) {
      this.#away = away;
      this.onAway(away);
    }
  }

  /** How far the line being read is from where it was. */
  #movedLine(): number {
    if (!this.#line) return 0;
    const edge = this.view.getBoundingClientRect().top;
    const index = this.#line.elements.findIndex((element) => element.isConnected);
    const element = this.#line.elements[index];
    if (!element) return 0;
    return element.getBoundingClientRect().top - edge - (this.#line.offsets[index] ?? 0);
  }

  /** What the person reads first, then what follows, in case that is gone, and then all that is around it. */
  #findLine(): Line {
    const { top, bottom } = this.view.getBoundingClientRect();
    const elements: Element[] = [];
    for (let from = top; elements.length < KEPT_LINES; ) {
      const element = firstDrawn(this.content, from, bottom);
      if (!element) break;
      elements.push(element);
      from = Math.max(from + 1, element.getBoundingClientRect().bottom);
    }
    let around: Element | null = elements[0]?.parentElement ?? atEdge(this.content, top);
    for (; around && around !== this.content; around = around.parentElement) elements.push(around);
    return { elements, offsets: elements.map((element) => element.getBoundingClientRect().top - top) };
  }
}

/**
 * The first element that begins between two heights, as deep as can be. Rows that have just come into sight are passed over,
 * and headings before them: they have an assumed height until the next frame, and what stands below them would jump.
 */
function firstDrawn(parent: Element, from: number, to: number): Element | undefined {
  let child: Element | null = firstBelow(parent.children, from) ?? null;
  for (; child; child = child.nextElementSibling) {
    const { top, height } = child.getBoundingClientRect();
    if (top >= to) return undefined;
    if (height === 0 || !isDrawn(child)) continue;
    const inner = firstDrawn(child, from, to);
    if (inner) return inner;
    if (top >= from && child.closest(ITEM)) return child;
  }
  return undefined;
}

/** The innermost element at the upper edge, for a view that a single one fills. */
function atEdge(parent: Element, edge: number): Element | null {
  const child = firstBelow(parent.children, edge);
  if (!child) return null;
  return (isDrawn(child) && atEdge(child, edge)) || child;
}

/** Whether the browser has laid out what stands in an element. */
function isDrawn({ firstElementChild }: Element): boolean {
  return !firstElementChild || firstElementChild.checkVisibility({ contentVisibilityAuto: true });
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
