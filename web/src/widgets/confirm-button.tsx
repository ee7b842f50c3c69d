import type { ReactElement, ReactNode } from 'react';
import { AlertDialog } from '../ui/alert-dialog.tsx';

export interface ConfirmButtonProps {
  title: ReactNode;
  text?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
  /** Isn't waited for: what fails in it is the caller's to report. */
  onConfirm: () => void;
  /** The control that asks first. */
  children: ReactElement;
}

/** Wraps a control so that it asks before it acts. */
export function ConfirmButton({ confirmLabel = 'Ja', children, ...question }: ConfirmButtonProps) {
  return <AlertDialog {...question} confirmLabel={confirmLabel} trigger={children} />;
}
