import type { ReactNode } from 'react';
import { Dialog } from '../ui/layers/dialog.tsx';
import { ErrorNote } from '../widgets/page.tsx';

export interface ToolDialogProps {
  /** May hold a logo and badges. */
  title: ReactNode;
  subtitle?: ReactNode;
  /** Called for every way of closing: the cross, Escape and a click beside the dialog. */
  onClose: () => void;
  wide?: boolean;
  /** The buttons, with the primary one last. */
  footer?: ReactNode;
  children: ReactNode;
}

/** The frame of all dialogs on the tools screen. Render it only while the dialog is open. */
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
 * Shows why the last action failed. The note stays visible while the dialog scrolls, because the button may be far
 * away from it. The parent must be a flex column: in a grid the note could not leave its row.
 */
export function DialogError({ text }: { text: string | null | undefined }) {
  return <ErrorNote text={text} className="sticky top-0 -bottom-2 z-10" />;
}
