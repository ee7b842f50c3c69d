/** The parts of a command search that need no library, so that the search can open before its code has loaded. */

import {
  createContext,
  type KeyboardEvent,
  type ReactNode,
  use,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react';
import { createPortal } from 'react-dom';
import { Kbd } from '../display/kbd.tsx';
import { SearchIcon } from '../icons.ts';
import { useFocusReturn } from './focus-return.ts';

export const IsOpenContext = createContext(false);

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

export interface EarlyCommandDialogProps {
  title: string;
  onClose: () => void;
  children: ReactNode;
}

/** Looks like an open `CommandDialog`, and takes its place until the code of that has loaded. */
export function EarlyCommandDialog({ title, onClose, children }: EarlyCommandDialogProps) {
  const focusReturn = useRef(useFocusReturn());
  useLayoutEffect(() => focusReturn.current.onOpenAutoFocus(), []);
  // Runs after the dialog has left the page. If `CommandDialog` has replaced it, that one already has the focus.
  useEffect(() => () => focusReturn.current.onCloseAutoFocus(new Event('close')), []);
  return createPortal(
    <>
      <div className="ui-scrim" onPointerDown={onClose} />
      <div
        role="dialog"
        aria-modal
        aria-label={title}
        onKeyDown={(event) => {
          if (event.key === 'Escape') onClose();
          keepFocusInside(event);
        }}
        className="ui-layer ui-dialog ui-command"
        data-size="lg"
        data-state="open"
      >
        <IsOpenContext value={true}>{children}</IsOpenContext>
      </div>
    </>,
    document.body,
  );
}

/** Only the field takes the focus; the arrow keys choose an entry. */
export function keepFocusInside(event: KeyboardEvent): void {
  if (event.key === 'Tab') event.preventDefault();
}
