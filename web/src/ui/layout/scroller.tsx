import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type Ref,
  use,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { IconButton } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { ArrowDownIcon } from '../icons.ts';
import { scrollBehavior } from '../theme/motion.ts';
import { ScrollKeeper } from './scroll-keeper.ts';

export interface ScrollerHandle {
  /** Scrolls to the newest content and follows it from then on, as after sending a message. */
  toEnd: () => void;
}

const ScrollerContext = createContext<{ current: ScrollKeeper | null } | null>(null);

export interface MessageScrollerProps {
  /** The accessible name of the list. */
  label: string;
  ref?: Ref<ScrollerHandle>;
  className?: string;
  /** `ScrollerItem`s, with anything between them. */
  children: ReactNode;
}

/**
 * A list that starts at its end and follows new content while the person is there. Elsewhere the lines that they read
 * stay in place.
 */
export function MessageScroller({ label, ref, className, children }: MessageScrollerProps) {
  const view = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const keeper = useRef<ScrollKeeper>(null);
  const [away, setAway] = useState(false);
  const [handle] = useState<ScrollerHandle>(() => ({ toEnd: () => keeper.current?.toEnd() }));
  useImperativeHandle(ref, () => handle, [handle]);

  useLayoutEffect(() => {
    if (!view.current || !content.current) return;
    const made = new ScrollKeeper(view.current, content.current, setAway);
    keeper.current = made;
    return () => made.stop();
  }, []);

  return (
    <div className={cx('ui-scroller', className)}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what can have the focus */}
      <section ref={view} aria-label={label} tabIndex={0} className="ui-scroller-view">
        <div ref={content} className="ui-scroller-content">
          <ScrollerContext value={keeper}>{children}</ScrollerContext>
        </div>
      </section>
      {away && (
        <IconButton
          label="Zum Ende springen"
          variant="outline"
          side="left"
          className="ui-scroller-jump"
          onClick={() => {
            keeper.current?.toEnd(scrollBehavior());
            view.current?.focus({ preventScroll: true });
          }}
        >
          <ArrowDownIcon aria-hidden />
        </IconButton>
      )}
    </div>
  );
}

/** Returns the `ScrollKeeper` of the surrounding list. Its `current` is null until the first effects have run. */
export function useScrollKeeper(): { readonly current: ScrollKeeper | null } | null {
  return use(ScrollerContext);
}

export interface ScrollerItemProps extends ComponentProps<'div'> {
  /** Marks a message that the person has just sent: the list scrolls to its end when the row appears. */
  anchor?: boolean;
}

export function ScrollerItem({ anchor, ...rest }: ScrollerItemProps) {
  const row = useRef<HTMLDivElement>(null);
  const keeper = use(ScrollerContext);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the row appears
  useEffect(() => {
    if (!row.current) return;
    const away = keeper?.current && !keeper.current.following;
    if (anchor && away && isNewest(row.current)) keeper.current?.toEnd();
    row.current.dataset.scrollerItem = 'known';
  }, []);

  return <div ref={row} {...rest} data-scroller-item="" />;
}

/**
 * Whether the row is the newest one. Rows that appeared in the same render don't count, such as an answer that begins
 * at once.
 */
function isNewest(row: Element): boolean {
  const rows = row.closest('.ui-scroller-content')?.querySelectorAll('[data-scroller-item="known"]');
  const last = rows?.[rows.length - 1];
  return !last || Boolean(last.compareDocumentPosition(row) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/**
 * Placed at the start of a list. Calls `onNear` when the start is less than five screens away, and again after each
 * render as long as that is so.
 */
export function StartMark({ onNear }: { onNear: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  const keeper = use(ScrollerContext);
  // The observer is created again after each render. It reports only changes, and the start may still be near after a
  // short page was loaded.
  useEffect(() => {
    if (!mark.current) return;
    const observer = new IntersectionObserver((changes) => changes.at(-1)?.isIntersecting && onNear(), {
      root: keeper?.current?.view ?? null,
      rootMargin: '500% 0px 0px 0px',
    });
    observer.observe(mark.current);
    return () => observer.disconnect();
  });
  return <div ref={mark} />;
}
