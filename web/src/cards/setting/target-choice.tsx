import { MEMORY_SECTIONS } from '@norv/shared/team/memory-sections';
import type { Readable } from '@norv/shared/team/readers';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { type MemoryTarget, type SettingPlace, TARGETS } from './setting-texts.ts';

export interface TargetChoiceProps {
  place: SettingPlace;
  /** Whether to offer the agent's own memory, which requires that this person may write to it. */
  withAgent: boolean;
  target: MemoryTarget;
  onTarget: (target: MemoryTarget) => void;
  section: string;
  onSection: (section: string) => void;
  disabled: boolean;
  /** The fact as it would lie in the chosen memory, for the line with its readers. Null if no such line is needed. */
  readable: Readable | null;
}

/** Chooses in which memory a fact is stored, and in which section of the person's notes. */
export function TargetChoice(props: TargetChoiceProps) {
  const { place, withAgent, target, onTarget, section, onSection, disabled, readable } = props;
  const targets: MemoryTarget[] = withAgent ? ['person', 'norv', 'agent'] : ['person', 'norv'];
  return (
    <div className="grid gap-1.5">
      <p className="text-text-3">Für wen?</p>
      <SegmentedChoice
        label="Für wen?"
        size="sm"
        disabled={disabled}
        value={target}
        onChange={onTarget}
        options={targets.map((value) => ({ value, label: TARGETS[value].label(place) }))}
      />
      <p className="text-label text-pretty text-text-3">{TARGETS[target].text(place)}</p>
      {readable && <ReadersLine of={readable} />}
      {target === 'person' && !place.inRound && (
        <div className="mt-1 flex flex-wrap items-center gap-x-2.5 gap-y-1.5">
          <span className="text-text-3">Abschnitt:</span>
          <SegmentedChoice
            label="Abschnitt"
            size="sm"
            disabled={disabled}
            value={section}
            onChange={onSection}
            options={MEMORY_SECTIONS.map((value) => ({ value, label: value }))}
            className="max-md:*:px-2"
          />
        </div>
      )}
    </div>
  );
}
