import type { ReactNode } from 'react';
import { Dialog } from '../ui/dialog.tsx';

export interface ToolDialogProps {
  /** May hold a logo and badges. */
  title: ReactNode;
  subtitle?: ReactNode;
  /** Called for every way of closing: the cross, Escape and a click beside the dialog. */
  onClose: () => void;
  wide?: boolean;
  /** The buttons, the strongest last. */
  footer?: ReactNode;
  children: ReactNode;
}

/** The frame of all dialogs of the tools screen. The dialog is open for as long as it is rendered. */
export function ToolDialog({ title, subtitle, onClose, wide, footer, children }: ToolDialogProps) {
  return (
    <Dialog
      open
      onOpenChange={(open) => {
        if (!open) onClose();
      }}
      title={title}
      description={subtitle}
      footer={footer}
      size={wide ? 'wide' : 'md'}
    >
      {children}
    </Dialog>
  );
}
