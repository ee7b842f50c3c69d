/*
 * Shows three grey blocks in place of a loading list and announces the loading to screen readers.
 */
import { Skeleton } from '../../ui/display/skeleton.tsx';

/** Placeholders for entries that are loading. */
export function ListSkeleton() {
  return (
    <div role="status" aria-label="Wird geladen" className="grid gap-3">
      <Skeleton className="h-14" />
      <Skeleton className="h-14" />
      <Skeleton className="h-14" />
    </div>
  );
}
