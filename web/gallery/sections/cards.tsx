/*
 * Shows a family of sample cards in a size the viewer picks, and fills the store those cards read
 * from. `showWorkforce` has to run before `Cards` renders, or the ids on the cards lead to no
 * agents, chats or tasks. The chosen size goes down through a context, so one choice changes all
 * cards at once.
 */
import type { CardDensity } from '@norv/shared/records/settings';
import { useState } from 'react';
import { MessageCard } from '../../src/cards/message-card.tsx';
import { CardDisplayContext } from '../../src/client/selectors.ts';
import { setAppState } from '../../src/client/store.ts';
import { SegmentedChoice } from '../../src/widgets/forms/segmented-choice.tsx';
import { CARD_DENSITY_OPTIONS } from '../../src/widgets/records/settings.tsx';
import { Sample } from '../sample.tsx';
import { callMessages } from '../samples/quiet.ts';
import { sampleRoutines } from '../samples/routines.ts';
import { sampleTasks, taskQuestion } from '../samples/tasks.ts';
import { type CardSample, workforce } from '../samples/workforce.ts';

/** Fills the store with the sample workforce, because cards read their agents and chats from there. */
export function showWorkforce(): void {
  // `workforce` is copied with the tasks added and is not itself changed. `needsYou` holds the
  // question of the waiting task.
  setAppState({
    loaded: true,
    app: { ...workforce, tasks: sampleTasks },
    messages: callMessages,
    routines: sampleRoutines,
    needsYou: [taskQuestion],
  });
}

/** The cards of one family, in each of the three sizes. */
export function Cards({ samples }: { samples: readonly CardSample[] }) {
  // Belongs to this mounted section alone: a new mount starts at `compact` again.
  const [density, setDensity] = useState<CardDensity>('compact');
  return (
    <>
      <SegmentedChoice
        label="Größe der Karten"
        size="sm"
        value={density}
        onChange={setDensity}
        options={CARD_DENSITY_OPTIONS.map(({ id, label }) => ({ value: id, label }))}
        className="mb-6"
      />
      <CardDisplayContext value={density}>
        <div className="grid grid-cols-[minmax(0,1fr)] items-start gap-x-8 xl:grid-cols-2">
          {samples.map(({ name, message }) => (
            <Sample key={message.id} name={name}>
              <MessageCard message={message} />
            </Sample>
          ))}
        </div>
      </CardDisplayContext>
    </>
  );
}
