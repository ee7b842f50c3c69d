/*
 * Turns presses in toggle groups into a complete new wish and hands it to the caller. No state is
 * kept here: what appears pressed comes from the wish prop, so a choice shows only once the caller
 * passes the changed wish back in.
 */
import { AGES, GENDERS, type VoiceWish } from '@norv/shared/team/voice';
import { ToggleGroup } from '../../ui/controls/toggle-group.tsx';
import { VOICE_AGE_LABELS, VOICE_GENDER_LABELS, VOICE_TRAITS, voiceTraitLabel } from './voice-texts.ts';

/**
 * At three chosen traits, the unchosen ones are disabled. Chosen ones stay enabled, so one can be
 * released to make room.
 */
const TRAITS_MAX = 3;

const GENDER_OPTIONS = GENDERS.map((value) => ({ value, label: VOICE_GENDER_LABELS[value] }));
const AGE_OPTIONS = AGES.map((value) => ({ value, label: VOICE_AGE_LABELS[value] }));

export interface VoiceWishEditorProps {
  wish: VoiceWish;
  /** Called with the complete changed wish. */
  onWish: (wish: VoiceWish) => void;
  genderOnly?: boolean;
}

/** Edits the desired properties of an agent's voice. */
export function VoiceWishEditor({ wish, onWish, genderOnly }: VoiceWishEditorProps) {
  const { gender, age, character = [], ...rest } = wish;
  // Rebuilds the wish from its parts, because spreading the old wish would bring back the old age.
  // Without a next age, the key is left out entirely, and so is an empty character list.
  const withAge = (next: typeof age) => ({
    ...rest,
    ...(gender && { gender }),
    ...(next && { age: next }),
    ...(character.length > 0 && { character }),
  });
  return (
    <div className="flex flex-wrap gap-x-4 gap-y-2">
      <ToggleGroup
        label="Stimme"
        value={gender ? [gender] : []}
        // Pressing the chosen option would leave none, so the wish stays unchanged.
        onChange={(pressed) => {
          // Picks the newly pressed option: with "female" chosen, ["female", "male"] gives "male".
          const next = pressed.find((value) => value !== gender);
          if (next) onWish({ ...wish, gender: next });
        }}
        options={GENDER_OPTIONS}
        inverted
      />
      {!genderOnly && (
        <>
          <ToggleGroup
            label="Alter"
            value={age ? [age] : []}
            onChange={(pressed) => onWish(withAge(pressed.find((value) => value !== age)))}
            options={AGE_OPTIONS}
            inverted
          />
          <ToggleGroup
            label="Merkmale"
            value={character}
            onChange={(pressed) => onWish({ ...wish, character: pressed })}
            options={VOICE_TRAITS.map((trait) => ({
              value: trait,
              label: voiceTraitLabel(trait),
              disabled: character.length >= TRAITS_MAX && !character.includes(trait),
            }))}
            inverted
          />
        </>
      )}
    </div>
  );
}
