/*
 * Lets the person choose how much an agent may do without asking, and explains the chosen level
 * below the control. A choice goes through a queue of changes that shows the value, sends it and
 * takes over what the server has stored. The control and the explanation both read the queue's
 * value and not the agent's, so they always agree.
 */
import type { Agent, Level } from '@norv/shared/records/agent';
import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { SavingNote } from '../../../widgets/forms/saving-note.tsx';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { useQueuedChanges } from '../../../widgets/forms/use-queued-changes.ts';
import { SectionCard } from '../../../widgets/page.tsx';
import { trustLevelOptions } from '../../../widgets/records/approvals.ts';
import { useSettingLock } from '../../use-setting-lock.ts';

/** Setting for the agent's level. After a refused change, the stored level is shown again. */
export function TrustLevelCard({ agent }: { agent: Agent }) {
  // A change is a function of the newest value, which is the form that the queue expects. The
  // level from the answer is returned, and not the requested one, so the server has the last word.
  const level = useQueuedChanges<Level>(agent.level, async (change, newest) => {
    const stored = await api.updateAgent(agent.id, { level: change(newest) });
    return stored.level;
  });
  const lock = useSettingLock(agent, 'level');
  // Undefined if no option has this id; the explanation is then left out.
  const chosen = trustLevelOptions.find(({ id }) => id === level.value);

  async function choose(next: Level): Promise<void> {
    // The comparison comes first, so a click on the current level sends nothing and shows no
    // toast. A refused change gives a falsy result and skips the toast too.
    if (next !== level.value && (await level.change(() => next))) toast.success(`Stufe ${next} gesetzt`);
  }

  return (
    <SectionCard
      title="Vertrauensstufe"
      lock={lock}
      description="Was der Agent ohne Rückfrage darf. Bei Geld, Löschen, Zugriffsrechten, Verträgen und Live-Systemen fragt er immer."
      bodyClassName="grid gap-3"
    >
      <SegmentedChoice
        label="Vertrauensstufe"
        value={level.value}
        onChange={(next) => void choose(next)}
        options={trustLevelOptions.map(({ id, name }) => ({ value: id, label: id, title: name }))}
        className="w-full"
      />
      <SavingNote isSaving={level.isSaving} />
      {chosen && (
        <p className="text-pretty text-text-2">
          <strong className="font-semibold text-text">{chosen.name}</strong> — {chosen.text}
        </p>
      )}
    </SectionCard>
  );
}
