/*
 * Edits the name by which agents address the person. `useSavedText` holds the typed text and calls
 * the function given here to save it, while the stored name comes from the client's state.
 * Comparing the two decides whether the row offers a save button or says "Gespeichert".
 */
import { errorText } from '@norv/shared/errors';
import { OWNER_NAME_MAX } from '@norv/shared/team/people';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useOwnerName } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useSavedText } from '../../widgets/forms/use-saved-text.ts';

/** The name by which agents address the person. Saved on Enter and when the field loses the focus. */
export function OwnerNameField() {
  // A missing name becomes an empty string, so it can be compared with the field's text.
  const stored = useOwnerName() ?? '';
  const [error, setError] = useState<string | null>(null);
  // Returns the text that is now stored, or null if saving failed. The error is shown at the field
  // and not thrown.
  const field = useSavedText(stored, async (text) => {
    setError(null);
    try {
      // An empty or blank field sends null, which removes the name.
      const { name } = await api.setOwner({ name: text.trim() || null });
      toast.success(
        name
          ? `Deine Agenten nennen dich ${name}`
          : 'Name entfernt — deine Agenten sprechen dich ohne Namen an',
      );
      return name ?? '';
    } catch (failure) {
      setError(errorText(failure));
      return null;
    }
  });
  // Spaces at the ends don't count as a change: "Ada " equals the stored "Ada".
  const isChanged = field.text.trim() !== stored;
  // Called on Enter, on blur and by the button, so it must do nothing when there is no change.
  // Just leaving the field sends no request.
  const save = () => {
    if (isChanged) void field.save();
  };

  return (
    <div className="ui-row items-start gap-x-3 gap-y-1">
      <Field label="Dein Name" hideLabel error={error} className="ui-row-field">
        <Input
          name="given-name"
          autoComplete="given-name"
          placeholder="Dein Vorname"
          maxLength={OWNER_NAME_MAX}
          value={field.text}
          onChange={(event) => field.type(event.target.value)}
          onKeyDown={(event) => isEnter(event) && save()}
          onBlur={save}
        />
      </Field>
      {isChanged ? (
        <Button aria-label="Speichern: Dein Name" busy={field.isSaving} onClick={save}>
          Speichern
        </Button>
      ) : (
        stored && (
          <span className="flex h-(--control) items-center gap-1.5 text-ui text-text-3">
            <CheckIcon aria-hidden className="text-done" />
            Gespeichert
          </span>
        )
      )}
    </div>
  );
}
