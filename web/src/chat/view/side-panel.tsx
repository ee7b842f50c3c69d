import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { ArrowLeftIcon, XIcon } from '../../ui/icons.ts';

export interface SidePanelProps {
  /** The accessible name, also shown as the heading when the panel has a header. */
  label: string;
  /** A text beside the heading. */
  text?: ReactNode;
  icon?: ReactNode;
  /** The panel covers the chat, on windows without room for both. */
  covers: boolean;
  /** When set, the panel has a header with a close button, and Escape closes it unless text was typed on a card. */
  onClose?: (() => void) | undefined;
  closeLabel?: string;
  className?: string;
  children: ReactNode;
}

/** A column at the right of the chat. */
export function SidePanel(props: SidePanelProps) {
  const { label, text, icon, covers, onClose, closeLabel = 'Schließen', className } = props;
  const panel = useRef<HTMLElement>(null);
  useFocus(panel, covers);
  // The texts of composers are kept as drafts, and one that was typed on a card would be lost.
  const typed = useRef<HTMLTextAreaElement>(null);
  useEscape(() => (typed.current?.isConnected && typed.current.value) || onClose?.());
  return (
    <aside
      ref={panel}
      onInput={({ target }) => {
        if (target instanceof HTMLTextAreaElement && !('draft' in target.dataset)) typed.current = target;
      }}
      aria-label={label}
      tabIndex={-1}
      className={cx(
        'flex min-h-0 flex-col bg-ground outline-none',
        covers ? 'absolute inset-0 z-10' : cx('flex-none border-l border-line', className ?? 'w-80'),
      )}
    >
      {onClose && (
        <header className="flex h-16 flex-none items-center gap-2 border-b border-line px-3 md:px-4">
          {covers && (
            <IconButton label={closeLabel} tooltip={false} onClick={onClose}>
              <ArrowLeftIcon aria-hidden />
            </IconButton>
          )}
          {icon}
          <h2 className="truncate text-read/5 font-semibold">{label}</h2>
          {text && <span className="truncate text-label text-text-3">{text}</span>}
          {!covers && (
            <IconButton label={closeLabel} side="left" onClick={onClose} className="ml-auto">
              <XIcon aria-hidden />
            </IconButton>
          )}
        </header>
      )}
      {props.children}
    </aside>
  );
}

/** Moves the focus into a covering panel, and restores it when the panel closes. */
function useFocus(panel: { readonly current: HTMLElement | null }, covers: boolean): void {
  const before = useRef<Element>(null);
  // A layout effect, so that it runs before a field inside the panel takes the focus.
  useLayoutEffect(() => {
    before.current = document.activeElement;
  }, []);
  useEffect(() => {
    if (covers && !panel.current?.contains(document.activeElement)) panel.current?.focus();
  }, [panel, covers]);
  useEffect(
    () => () => {
      const { activeElement, body } = document;
      if (activeElement && activeElement !== body) return;
      if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true });
    },
    [],
  );
}

function useEscape(onClose: () => void): void {
  const close = useRef(onClose);
  useEffect(() => {
    close.current = onClose;
  });
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // The same key press has already closed a menu or dialog.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      close.current();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, []);
}
