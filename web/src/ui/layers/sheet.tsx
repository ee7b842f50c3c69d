import { Dialog as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { IconButton } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { XIcon } from '../icons.ts';
import { useDismissing } from './dismissing.ts';
import { useFocusReturn } from './focus-return.ts';

export interface SheetProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  trigger?: ReactElement;
  side?: 'left' | 'right' | 'bottom';
  title: ReactNode;
  /** The id of an element inside the sheet that screen readers read after the title. */
  describedBy?: string;
  /** For sheets with a header of their own: hides the close button and shows the title only to screen readers. */
  bare?: boolean;
  size?: 'md' | 'lg' | 'xl';
  className?: string;
  children: ReactNode;
}

/** A panel that slides in from an edge and covers the page while it is open. Like a dialog, it protects typed text. */
export function Sheet(props: SheetProps) {
  const { side = 'right', size = 'md', title, bare, className, children } = props;
  const focusReturn = useFocusReturn();
  const dismissing = useDismissing();
  return (
    <Radix.Root open={props.open} onOpenChange={props.onOpenChange}>
      {props.trigger && <Radix.Trigger asChild>{props.trigger}</Radix.Trigger>}
      <Radix.Portal>
        <Radix.Overlay className="ui-scrim" />
        <Radix.Content
          aria-describedby={props.describedBy}
          data-side={side}
          data-region={side === 'left' ? 'sidebar-sheet' : undefined}
          data-size={size}
          className={cx('ui-layer ui-sheet', className)}
          {...dismissing}
          {...focusReturn}
        >
          {bare ? (
            <Radix.Title className="sr-only">{title}</Radix.Title>
          ) : (
            <header className="ui-sheet-header">
              <Radix.Title className="ui-sheet-title">{title}</Radix.Title>
              <Radix.Close asChild>
                <IconButton label="Schließen" tooltip={false} size="sm">
                  <XIcon aria-hidden />
                </IconButton>
              </Radix.Close>
            </header>
          )}
          <div className="ui-sheet-body">{children}</div>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
