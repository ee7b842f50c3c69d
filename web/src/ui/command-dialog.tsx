/** The frame of a command search. It does not import the menu library, so it can open before that has loaded. */

import { Dialog as Radix } from 'radix-ui';
import { createContext, type KeyboardEvent, type ReactNode, use, useLayoutEffect, useRef } from 'react';
import { useFocusReturn } from './focus-return.ts';
import { SearchIcon } from './icons.ts';
import { Kbd } from './kbd.tsx';

export interface CommandDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Title and description are only for screen readers. */
  title: string;
  description: string;
  /** A `CommandMenu`, or a `CommandField` while the menu loads. */
  children: ReactNode;
}

const IsOpenContext = createContext(false);

/** A dialog for searching everything that can be opened or done. */
export function CommandDialog({ open, onOpenChange, title, description, children }: CommandDialogProps) {
  const { onOpenAutoFocus, onCloseAutoFocus } = useFocusReturn();
  // Radix does not report the opening when the field already has the focus.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once per opening
  useLayoutEffect(() => void (open && onOpenAutoFocus()), [open]);
  return (
    // Radix's modal mode would touch every element behind the dialog, which is too slow for a search.
    <Radix.Root modal={false} open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <div className="ui-scrim" data-state={open ? 'open' : 'closed'} />
        <Radix.Content
          aria-modal
          onCloseAutoFocus={onCloseAutoFocus}
          onKeyDown={keepFocusInside}
          className="ui-layer ui-dialog ui-command"
          data-size="lg"
        >
          <Radix.Title className="sr-only">{title}</Radix.Title>
          <Radix.Description className="sr-only">{description}</Radix.Description>
          <IsOpenContext value={open}>{children}</IsOpenContext>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/**
 * The row around the search's `input`. The input takes the focus in the commit that shows it, with the cursor after its
 * text, so no key is lost when one field replaces another.
 */
export function CommandField({ children }: { children: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  const isOpen = use(IsOpenContext);
  useLayoutEffect(() => {
    const input = row.current?.querySelector('input');
    if (!isOpen || !input) return;
    input.focus();
    input.setSelectionRange(input.value.length, input.value.length);
  }, [isOpen]);
  return (
    <div ref={row} className="ui-command-field">
      <SearchIcon aria-hidden />
      {children}
      <Kbd>esc</Kbd>
    </div>
  );
}

/** Whether a command search is open. A screen that appears behind it must not take the focus. */
export function isCommandDialogOpen(): boolean {
  return document.querySelector('.ui-command[data-state=open]') !== null;
}

/** Only the field takes the focus; the arrow keys choose an entry. */
function keepFocusInside(event: KeyboardEvent): void {
  if (event.key === 'Tab') event.preventDefault();
}
