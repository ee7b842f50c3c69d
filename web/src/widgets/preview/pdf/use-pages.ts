import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** Space at each side of the pages. */
const PDF_VIEW_INSET = 32;
const PDF_VIEW_MAX_WIDTH = 1000;
/** During resizing, pages are only scaled. They are rendered again after this delay. */
const REDRAW_DELAY_MS = 150;

type Scroller = RefObject<HTMLElement | null>;

export interface PageWidths {
  /** The displayed width of the pages. */
  layoutWidth: number;
  /** The width for which the pages are rendered. It follows `layoutWidth` after a delay. */
  renderWidth: number;
}

export function usePageWidths(scroller: Scroller): PageWidths {
  const [layoutWidth, setLayoutWidth] = useState(0);
  const [renderWidth, setRenderWidth] = useState(0);

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const measure = () => {
      const width = element.clientWidth - 2 * PDF_VIEW_INSET;
      setLayoutWidth(Math.min(PDF_VIEW_MAX_WIDTH, Math.max(0, width)));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [scroller]);

  useEffect(() => {
    if (layoutWidth === renderWidth) return;
    const timer = setTimeout(() => setRenderWidth(layoutWidth), renderWidth === 0 ? 0 : REDRAW_DELAY_MS);
    return () => clearTimeout(timer);
  }, [layoutWidth, renderWidth]);

  return { layoutWidth, renderWidth };
}

/**
 * The numbers of the pages within one and a half screen heights of the visible area. One observer watches all pages.
 */
export function useNearPages(scroller: Scroller): ReadonlySet<number> {
  const [near, setNear] = useState<ReadonlySet<number>>(new Set());
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const observer = new IntersectionObserver(
      (changes) =>
        setNear((known) => {
          const next = new Set(known);
          for (const { target, isIntersecting } of changes) {
            if (isIntersecting) next.add(pageNumber(target));
            else next.delete(pageNumber(target));
          }
          return next;
        }),
      { root: element, rootMargin: '150% 0px' },
    );
    for (const page of element.children) observer.observe(page);
    return () => observer.disconnect();
  }, [scroller]);
  return near;
}

/** The current page: the last one that begins above the upper third of the view. */
export function useCurrentPage(scroller: Scroller): number {
  const [current, setCurrent] = useState(1);
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    let frame: number | undefined;
    const update = () => {
      frame = undefined;
      const page = pageAt(element, element.scrollTop + element.clientHeight / 3);
      setCurrent(page ? pageNumber(page) : 1);
    };
    const onScroll = () => {
      frame ??= requestAnimationFrame(update);
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      element.removeEventListener('scroll', onScroll);
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [scroller]);
  return current;
}

/**
 * Keeps the same part of the same page at the top of the view when the pages change their width, for example because
 * the panel fills the screen or a phone is turned.
 */
export function useKeptPlace(scroller: Scroller, layoutWidth: number): void {
  const place = useRef<{ page: HTMLElement; part: number } | null>(null);

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const onScroll = () => {
      const page = pageAt(element, element.scrollTop);
      place.current = page && { page, part: (element.scrollTop - page.offsetTop) / page.offsetHeight };
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => element.removeEventListener('scroll', onScroll);
  }, [scroller]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the pages have just been given this width
  useLayoutEffect(() => {
    if (!scroller.current || !place.current) return;
    const { page, part } = place.current;
    scroller.current.scrollTop = page.offsetTop + part * page.offsetHeight;
  }, [scroller, layoutWidth]);
}

/** The last page that begins at or above a height in the scrolled content. */
function pageAt(scroller: HTMLElement, height: number): HTMLElement | null {
  let reached: HTMLElement | null = null;
  for (const page of scroller.children) {
    if (!(page instanceof HTMLElement) || page.offsetTop > height) break;
    reached = page;
  }
  return reached;
}

function pageNumber(page: Element): number {
  return Number(page.getAttribute('data-page'));
}
