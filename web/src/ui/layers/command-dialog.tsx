import { Dialog as Radix } from 'radix-ui';
import { type ReactNode, useLayoutEffect } from 'react';
import { IsOpenContext, keepFocusInside } from './command-field.tsx';
import { useFocusReturn } from './focus-return.ts';

export interface CommandDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Title and description are only for screen readers. */
  title: string;
  description: string;
  /** A `CommandMenu`, or a `CommandField` while the menu loads. */
  children: ReactNode;
}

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
          // The field takes the focus itself. Radix would do it later, when a chosen chat may already have it.
          onOpenAutoFocus={(event) => event.preventDefault()}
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
