import { Dialog } from 'radix-ui';
import type { ComponentProps } from 'react';
import { useFocusReturn } from '../ui/layers/focus-return.ts';

/** The buttons of a picture dialog. A disabled one stays focusable, because the arrow keys need the focus inside. */
export const PICTURE_BUTTON =
  'grid size-9 flex-none place-items-center rounded-control opacity-80 hover:bg-[white]/15 hover:opacity-100 aria-disabled:pointer-events-none aria-disabled:opacity-30 pointer-coarse:size-11';

interface PictureDialogProps extends Omit<ComponentProps<typeof Dialog.Content>, 'className'> {
  onClose: () => void;
}

/** Covers the window with a dark area for one large picture. `children` need a `Dialog.Title`. */
export function PictureDialog({ onClose, ...content }: PictureDialogProps) {
  const focusReturn = useFocusReturn();
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          {...focusReturn}
          {...content}
          data-overlay="fullscreen"
          // Dark in both themes, so that the surroundings are never brighter than the picture.
          className="fixed inset-0 z-50 flex flex-col bg-[rgb(10_10_10/0.94)] text-[white] outline-none backdrop-blur-md"
        />
      </Dialog.Portal>
    </Dialog.Root>
  );
}
