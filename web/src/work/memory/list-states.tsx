import { Button } from '../../ui/button.tsx';
import { Skeleton } from '../../ui/skeleton.tsx';
import { ErrorNote } from '../../widgets/page.tsx';

/** The places of entries that are still loading. */
export function ListSkeleton() {
  return (
    <div role="status" aria-label="Wird geladen" className="grid gap-3">
      <Skeleton className="h-14" />
      <Skeleton className="h-14" />
      <Skeleton className="h-14" />
    </div>
  );
}

export interface LoadFailureProps {
  /** Null while all is well. */
  error: string | null;
  isLoading: boolean;
  reload: () => void;
}

/** Says why a list couldn't be loaded; the last one stays below it. */
export function LoadFailure({ error, isLoading, reload }: LoadFailureProps) {
  if (!error) return null;
  return (
    <div className="grid justify-items-start gap-2">
      <ErrorNote text={error} className="w-full" />
      <Button size="sm" busy={isLoading} onClick={reload}>
        Noch einmal
      </Button>
    </div>
  );
}
