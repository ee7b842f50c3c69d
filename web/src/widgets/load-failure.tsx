import { Button } from '../ui/controls/button.tsx';
import { ErrorNote } from './page.tsx';

export interface LoadFailureProps {
  /** The error text, or null. */
  error: string | null;
  isLoading: boolean;
  reload: () => void;
}

/** Explains why a list couldn't be loaded. The caller keeps showing the last loaded list below. */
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
