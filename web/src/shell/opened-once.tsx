import { type ReactNode, useState } from 'react';
import { OverlayBoundary } from './view-boundary.tsx';

/** Around a dialog in a chunk of its own: it is loaded when it first opens, and stays to show how it closes. */
export function OpenedOnce({ open, children }: { open: boolean; children: ReactNode }) {
  const [used, setUsed] = useState(open);
  if (open && !used) setUsed(true);
  return used && <OverlayBoundary>{children}</OverlayBoundary>;
}
