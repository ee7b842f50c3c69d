import { api } from '../client/api/index.ts';
import { Button } from '../ui/button.tsx';
import { CheckIcon } from '../ui/icons.ts';
import { toastError } from '../widgets/toast-error.ts';
import { useDecision } from './use-decision.ts';

/** Takes a result off the list of what waits for the person. */
export function SeenButton({ messageId }: { messageId: string }) {
  const { busy, decide } = useDecision(toastError);
  return (
    <Button
      size="sm"
      className="ml-auto"
      busy={busy}
      onClick={() => void decide(() => api.markSeen(messageId))}
    >
      <CheckIcon aria-hidden />
      Gesehen
    </Button>
  );
}
