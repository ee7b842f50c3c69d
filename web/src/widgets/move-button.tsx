import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../ui/button.tsx';

export interface MoveButtonProps {
  label: string;
  /** There is no row beyond this one. */
  isAtEnd: boolean;
  onMove: (button: HTMLElement) => void;
  children: ReactNode;
}

/** Moves a row up or down. Stays focusable at the end of the list, so that the keyboard keeps its place there. */
export function MoveButton({ label, isAtEnd, onMove, children }: MoveButtonProps) {
  return (
    <IconButton
      label={label}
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
 * A browser takes the focus from an element that moves in the document. This gives it back after the rows have moved.
 * `sequence` names the rows in their order. Call the returned function with the button before its row moves.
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
