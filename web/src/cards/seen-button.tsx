/*
 * A small button that sends the message id to api.markSeen through the useDecision hook, which
 * reports a failure as a toast and supplies the busy state.
 */
import { api } from '../client/api/index.ts';
import { Button } from '../ui/controls/button.tsx';
import { CheckIcon } from '../ui/icons.ts';
import { toastError } from '../widgets/toast-error.ts';
import { useOthersTurn } from './others-turn.ts';
import { useDecision } from './use-decision.ts';

/** Marks a result as seen, which removes it from the inbox. */
export function SeenButton({ messageId }: { messageId: string }) {
  const isMine = useOthersTurn() === null;
  const { busy, decide } = useDecision(toastError);
  // This return has to stay below both hooks, because React needs the same hooks in the same order
  // on each render.
  if (!isMine) return null;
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
