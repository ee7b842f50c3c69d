import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { ChevronDownIcon, ChevronUpIcon } from '../ui/icons.ts';

export interface ClampedContentProps {
  /** A CSS length such as "10.5rem". Undefined shows the whole content. */
  maxHeight: string | undefined;
  /** Label of the button that shows the rest. */
  more?: string;
  /** Label of the button that hides it again. */
  less?: string;
  children: ReactNode;
}

/** Shows long content up to a maximum height, with a button for the rest. */
export function ClampedContent({ maxHeight, ...rest }: ClampedContentProps) {
  return maxHeight ? <Clamped maxHeight={maxHeight} {...rest} /> : rest.children;
}

function Clamped({
  maxHeight,
  more = 'Alles anzeigen',
  less = 'Weniger anzeigen',
  children,
}: ClampedContentProps) {
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  const [overflows, setOverflows] = useState(false);

  const measure = useCallback(() => {
    const element = box.current;
    if (element) setOverflows(element.scrollHeight > element.clientHeight + 2);
  }, []);

  useLayoutEffect(() => {
    if (!open) measure();
  });

  useLayoutEffect(() => {
    if (open || !content.current) return;
    // Observe the content and not the box: a full box keeps its size when the content grows, for example when a
    // picture has loaded.
    const observer = new ResizeObserver(measure);
    observer.observe(content.current);
    return () => observer.disconnect();
  }, [open, measure]);

  return (
    <div className="min-w-0">
      <div className="relative">
        <div
          ref={box}
          data-clamped={open ? undefined : ''}
          className="overflow-hidden"
          style={open ? undefined : { maxHeight }}
          // The box scrolls only when the browser's search or the keyboard focus reaches hidden content, which must
          // then become visible.
          onScroll={() => setOpen(true)}
        >
          <div ref={content} className="flow-root">
            {children}
          </div>
        </div>
        {!open && overflows && (
          <div
            aria-hidden
            className="pointer-events-none absolute inset-x-0 bottom-0 h-8 bg-linear-to-t from-raised to-transparent"
          />
        )}
      </div>
      {(open || overflows) && (
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="relative mt-1 flex items-center gap-1 text-label font-medium text-text-3 after:absolute after:-inset-2 hover:text-text"
        >
          {open ? less : more}
          {open ? (
            <ChevronUpIcon aria-hidden className="size-3.5" />
          ) : (
            <ChevronDownIcon aria-hidden className="size-3.5" />
          )}
        </button>
      )}
    </div>
  );
}
