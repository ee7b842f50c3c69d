import { AlertDialog as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { Button } from '../controls/button.tsx';
import { focusableWhileScrolling } from '../layout/scroll-focus.ts';
import { useFocusReturn } from './focus-return.ts';

export interface AlertDialogProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  trigger?: ReactElement;
  title: ReactNode;
  text?: ReactNode;
  confirmLabel: ReactNode;
  cancelLabel?: ReactNode;
  /** The confirmed action cannot be undone. */
  destructive?: boolean;
  /** Called when the person confirms. The dialog is already closing by then. */
  onConfirm: () => void;
  /** A button that leads to what the question is about. It also closes the dialog. */
  look?: { label: ReactNode; onClick: () => void };
  /** Content between the text and the buttons, such as an additional choice. */
  children?: ReactNode;
}

/**
 * A question that has to be answered: a click outside doesn't close the dialog, and Escape acts as the cancel button.
 */
export function AlertDialog(props: AlertDialogProps) {
  const focusReturn = useFocusReturn();
  return (
    <Radix.Root open={props.open} onOpenChange={props.onOpenChange}>
      {props.trigger && <Radix.Trigger asChild>{props.trigger}</Radix.Trigger>}
      <Radix.Portal>
        <Radix.Overlay className="ui-scrim" />
        <Radix.Content
          {...(props.text ? {} : { 'aria-describedby': undefined })}
          data-size="sm"
          className="ui-layer ui-dialog"
          {...focusReturn}
        >
          <header className="ui-dialog-header">
            <Radix.Title className="ui-dialog-title">{props.title}</Radix.Title>
          </header>
          {(props.text || props.children) && (
            <div ref={focusableWhileScrolling} className="ui-dialog-body">
              {props.text && (
                <Radix.Description className="ui-dialog-description">{props.text}</Radix.Description>
              )}
              {props.children}
            </div>
          )}
          <footer className="ui-dialog-footer">
            <Radix.Cancel asChild>
              <Button>{props.cancelLabel ?? 'Abbrechen'}</Button>
            </Radix.Cancel>
            {props.look && (
              <Radix.Action asChild>
                <Button onClick={props.look.onClick}>{props.look.label}</Button>
              </Radix.Action>
            )}
            <Radix.Action asChild>
              <Button variant={props.destructive ? 'danger' : 'primary'} onClick={props.onConfirm}>
                {props.confirmLabel}
              </Button>
            </Radix.Action>
          </footer>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
