import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { ChevronDownIcon, ChevronUpIcon } from '../ui/icons.ts';

export interface ClampedContentProps {
  /** A length such as "10.5rem"; without one the content stands as it is. */
  maxHeight: string | undefined;
  /** What the button says that shows the rest. */
  more?: string;
  /** And the one that hides it again. */
  less?: string;
  children: ReactNode;
}

/** Long content up to a height, and the rest on request. */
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
    // The content, not the box: a box that is full keeps its size while more comes in, such as a loaded picture.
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
          // Only a search in the page or the keyboard's focus gets here: what they found has to be seen.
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
