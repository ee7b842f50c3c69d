import { useState } from 'react';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { useNewRoundOpen } from '../../widgets/records/rounds.tsx';

const NewRoundDialog = lazyView(async () => (await import('./new-round-dialog.tsx')).NewRoundDialog);

/** The dialog that `openNewRound` opens. It is mounted once in the page and keeps its input while closed. */
export function NewRoundDialogHost() {
  const [open, setOpen] = useNewRoundOpen();
  const [used, setUsed] = useState(false);
  if (open && !used) setUsed(true);
  if (!used) return null;
  return (
    <OverlayBoundary>
      <NewRoundDialog open={open} setOpen={setOpen} />
    </OverlayBoundary>
  );
}
