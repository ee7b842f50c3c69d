import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';

export interface MoveButtonProps {
  label: string;
  /** The thing that is moved, unless the label names it. */
  of?: string;
  /** Whether the row is already the first or last one in this direction. */
  isAtEnd: boolean;
  onMove: (button: HTMLElement) => void;
  children: ReactNode;
}

/** Moves a row up or down. The button stays focusable at the end of the list, so that the keyboard focus isn't lost. */
export function MoveButton({ label, of, isAtEnd, onMove, children }: MoveButtonProps) {
  return (
    <IconButton
      label={label}
      of={of}
      size="sm"
      aria-disabled={isAtEnd || undefined}
      className="aria-disabled:opacity-45"
      onClick={(event) => {
        if (!isAtEnd) onMove(event.currentTarget);
      }}
    >
      {children}
    </IconButton>
  );
}

/**
 * Browsers remove the focus from an element that moves within the document. This hook restores it after the rows have
 * moved. `sequence` identifies the order of the rows. Call the returned function with the button before its row moves.
 */
export function useFocusAfterMove(sequence: string | undefined): (button: HTMLElement) => void {
  const moved = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows move when their sequence changes
  useLayoutEffect(() => {
    if (document.activeElement === document.body) moved.current?.focus();
    moved.current = null;
  }, [sequence]);
  return (button) => {
    moved.current = button;
  };
}
