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
import { IconButton } from './button.tsx';
import { cx } from './cx.ts';
import { ArrowDownIcon } from './icons.ts';
import { scrollBehavior } from './motion.ts';
import { ScrollKeeper } from './scroll-keeper.ts';

export interface ScrollerHandle {
  /** Goes to the newest content and follows from there, as after sending something. */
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

/** A list that starts at its end, follows new content while the person is there, and never moves what they read. */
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

/** For what stands in the list: its keeper, from the first effect on. */
export function useScrollKeeper(): { readonly current: ScrollKeeper | null } | null {
  return use(ScrollerContext);
}

export interface ScrollerItemProps extends ComponentProps<'div'> {
  /** What the person has just sent themselves: when it appears, the list goes to its end. */
  anchor?: boolean;
}

/** One row. */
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

/** Whether only rows follow that appear with it, such as the answer that begins at once. */
function isNewest(row: Element): boolean {
  const rows = row.closest('.ui-scroller-content')?.querySelectorAll('[data-scroller-item="known"]');
  const last = rows?.[rows.length - 1];
  return !last || Boolean(last.compareDocumentPosition(row) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** Stands where a list begins and tells when that is less than some screens away; again with each redraw as long as it is. */
export function StartMark({ onNear }: { onNear: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  const keeper = use(ScrollerContext);
  // Anew each time: an observer reports only changes, and after a short page the beginning is still near.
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
