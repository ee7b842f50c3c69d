import type { ReactNode } from 'react';
import { Dialog } from '../ui/dialog.tsx';
import { ErrorNote } from '../widgets/page.tsx';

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

/**
 * Why the last action failed. The note stays in sight wherever the dialog is scrolled to, since the button may be far
 * away from it. Its parent has to be a flex column: in a grid, it could not leave its own row.
 */
export function DialogError({ text }: { text: string | null | undefined }) {
  return <ErrorNote text={text} className="sticky top-0 -bottom-2 z-10" />;
}
