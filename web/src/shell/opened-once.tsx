import { type ReactNode, useState } from 'react';
import { OverlayBoundary } from './view-boundary.tsx';

/**
 * Wraps a dialog whose code is a separate bundle. Mounts it when it first opens, and keeps it mounted so that it can
 * fade out.
 */
export function OpenedOnce({ open, children }: { open: boolean; children: ReactNode }) {
  const [used, setUsed] = useState(open);
  if (open && !used) setUsed(true);
  return used && <OverlayBoundary>{children}</OverlayBoundary>;
}
