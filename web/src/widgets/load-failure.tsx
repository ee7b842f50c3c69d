import { Button } from '../ui/button.tsx';
import { ErrorNote } from './page.tsx';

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
