/*
 * Shows a promise of an agent and lets the person call it off while it is open. The status decides
 * between two looks: an open promise has a stronger border and a button, a settled one is pale and
 * has a badge with its outcome. A click sends the cancellation, but nothing is changed locally
 * here; the card turns pale when its `status` prop changes.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { api } from '../../client/api/index.ts';
import { selectTask } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { promiseKey, useIsSending } from '../../client/wishes/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Card } from '../../ui/layout/card.tsx';
import { COMMITMENT_STATUS_INFO, ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { WishNote } from '../wish-note.tsx';
import { commitmentLine } from './commitment-line.ts';

/** An agent's promise to come back by itself. */
export function CommitmentCard({ card }: { card: CardOf<'commitment'> }) {
  const { commitmentId, text, status } = card;
  // Passed to `commitmentLine` together with the card, which words the smaller line below the
  // promise. That line is left out if its text is empty.
  const task = useAppStore((state) => selectTask(state, card.taskId));
  const wording = useTasksWording();
  // The button's busy state and the `WishNote` below use the same key, made from the commitment's
  // id, so both refer to the same request. Changing one key without the other would separate them.
  const isSending = useIsSending(promiseKey(commitmentId));
  // Undefined means that the promise is still open; the colours and the choice between button and
  // badge depend on this one value.
  const outcome = status === 'open' ? undefined : COMMITMENT_STATUS_INFO[status];
  const line = commitmentLine(card, task, wording('der Auftrag', 'die Hintergrundarbeit'));
  return (
    <Card
      data-card=""
      tabIndex={-1}
      className={cx(
        'ui-row w-full max-w-lg items-start gap-x-2.5 gap-y-2 border-dashed px-3.5 py-2.5',
        outcome ? 'bg-transparent text-text-3' : 'border-line-strong',
      )}
    >
      <div className="ui-row-field flex items-start gap-2.5">
        <CardTypeIcon type="commitment" className="mt-0.5 text-text-3" />
        <div className="grid min-w-0 flex-1 gap-0.5">
          <p className="text-pretty wrap-anywhere">{text}</p>
          {line && <p className="text-label text-pretty text-text-3">{line}</p>}
          <WishNote about={promiseKey(commitmentId)} className="pt-0.5" />
        </div>
      </div>
      {outcome ? (
        <ToneBadge tone={outcome.tone}>{outcome.label}</ToneBadge>
      ) : (
        <Button
          size="sm"
          aria-label={`Absagen: ${text}`}
          busy={isSending}
          onClick={() => {
            // The card itself shows a failed wish.
            api.cancelCommitment(commitmentId).catch(() => {});
          }}
        >
          Absagen
        </Button>
      )}
    </Card>
  );
}
