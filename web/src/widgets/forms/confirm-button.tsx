import type { ReactElement, ReactNode } from 'react';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';

export interface ConfirmButtonProps {
  title: ReactNode;
  text?: ReactNode;
  /** Content between the text and the buttons, such as a list of what ends. */
  details?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
  /** Called after the confirmation. Its result is ignored, so it has to report its own errors. */
  onConfirm: () => void;
  /** The control that opens the question. */
  children: ReactElement;
}

/** Wraps a control so that it asks for a confirmation before it acts. */
export function ConfirmButton({ confirmLabel = 'Ja', children, details, ...question }: ConfirmButtonProps) {
  return (
    <AlertDialog {...question} confirmLabel={confirmLabel} trigger={children}>
      {details}
    </AlertDialog>
  );
}
