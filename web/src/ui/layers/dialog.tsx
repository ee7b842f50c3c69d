import { Dialog as Radix } from 'radix-ui';
import type { ReactElement, ReactNode, RefObject } from 'react';
import { IconButton } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { XIcon } from '../icons.ts';
import { focusableWhileScrolling } from '../layout/scroll-focus.ts';
import { useDismissing } from './dismissing.ts';
import { useFocusReturn } from './focus-return.ts';

export interface DialogProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** The element that opens the dialog. Leave it out if the caller controls `open`. */
  trigger?: ReactElement;
  title: ReactNode;
  /** Shows the title only to screen readers. */
  hideTitle?: boolean;
  description?: ReactNode;
  /** The buttons at the bottom, with the main action last. */
  footer?: ReactNode;
  size?: 'sm' | 'md' | 'lg' | 'wide' | 'xl';
  /** Hides the close button in the corner, for a dialog that ends through its own buttons. */
  hideClose?: boolean;
  /** Nothing but the dialog's own buttons closes it, for example while its work is running. */
  locked?: boolean;
  /** The element that gets the focus on opening. The default is the first field or button of the content. */
  initialFocus?: RefObject<HTMLElement | null>;
  className?: string;
  children?: ReactNode;
}

/**
 * A dialog over the page. Description and content scroll, while title and footer stay in place. While it holds typed text,
 * neither Escape nor a click beside it closes it.
 */
export function Dialog(props: DialogProps) {
  const {
    title,
    hideTitle,
    description,
    footer,
    size = 'md',
    initialFocus,
    locked,
    className,
    children,
  } = props;
  const { onOpenAutoFocus, onCloseAutoFocus } = useFocusReturn();
  const dismissing = useDismissing(locked);
  return (
    <Radix.Root open={props.open} onOpenChange={props.onOpenChange}>
      {props.trigger && <Radix.Trigger asChild>{props.trigger}</Radix.Trigger>}
      <Radix.Portal>
        <Radix.Overlay className="ui-scrim" />
        <Radix.Content
          {...(description ? {} : { 'aria-describedby': undefined })}
          data-size={size}
          className={cx('ui-layer ui-dialog', className)}
          {...dismissing}
          onCloseAutoFocus={onCloseAutoFocus}
          onOpenAutoFocus={(event) => {
            onOpenAutoFocus();
            if (!initialFocus?.current) return;
            event.preventDefault();
            initialFocus.current.focus();
          }}
        >
          <header className={hideTitle ? 'sr-only' : 'ui-dialog-header'}>
            <Radix.Title className="ui-dialog-title">{title}</Radix.Title>
          </header>
          {(description || children) && (
            <div ref={children ? undefined : focusableWhileScrolling} className="ui-dialog-body">
              {description && (
                <Radix.Description className={hideTitle ? 'sr-only' : 'ui-dialog-description'}>
                  {description}
                </Radix.Description>
              )}
              {children}
            </div>
          )}
          {footer && <footer className="ui-dialog-footer">{footer}</footer>}
          {!locked && !props.hideClose && (
            <Radix.Close asChild>
              <IconButton label="Schließen" tooltip={false} size="sm" className="ui-dialog-close">
                <XIcon aria-hidden />
              </IconButton>
            </Radix.Close>
          )}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/** Makes its one child close the dialog or sheet around it. */
export function DialogClose({ children }: { children: ReactElement }) {
  return <Radix.Close asChild>{children}</Radix.Close>;
}
