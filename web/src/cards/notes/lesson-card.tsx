/*
 * Renders a lesson as plain text whose look depends on the card's status alone. Undoing sends the
 * message's id to the server and confirms with a toast, but changes nothing here. The struck-out
 * text appears once the card arrives with the status "undone".
 */
import { theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { GraduationCapIcon, Undo2Icon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import type { MessageCardProps } from '../card-frame.tsx';
import { useDecision } from '../use-decision.ts';

/** A small line that says what an agent has learned from a task, with a button to remove it. */
export function LessonCard({ message, card }: MessageCardProps<'lesson'>) {
  const name = useAppStore((state) => selectAgent(state, card.agentId)?.name);
  const { busy, decide } = useDecision(toastError);

  // The toast depends on what `decide` resolves to, so a request that did not go through brings no
  // confirmation. Errors go to `toastError` instead, because this line has no room for a message
  // of its own.
  async function undo(): Promise<void> {
    if (await decide(() => api.undoLesson(message.id)))
      toast(`${theAgent(name ?? 'Der Agent', 'start')} hat es wieder vergessen`);
  }

  // With a tabIndex of -1 the line can be focused by code but is skipped by the Tab key, which
  // still reaches the button inside.
  return (
    <div data-card="" tabIndex={-1} className="flex gap-1.5 pl-8 text-label text-text-3 md:pl-11">
      <GraduationCapIcon aria-hidden className="mt-px size-3.5" />
      <p className="min-w-0 text-pretty wrap-anywhere">
        {theAgent(name ?? 'Der Agent', 'start')} merkt sich:{' '}
        {card.status === 'undone' ? (
          <>
            <del>{card.text}</del> · rückgängig gemacht
          </>
        ) : (
          <>
            {card.text}{' '}
            <Button
              variant="link"
              busy={busy}
              className="gap-1 align-top text-label after:absolute after:-inset-2"
              onClick={() => void undo()}
            >
              <Undo2Icon aria-hidden className="size-3" />
              Rückgängig
            </Button>
          </>
        )}
      </p>
    </div>
  );
}
