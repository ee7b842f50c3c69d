/*
 * Edits one secret of a connection form, which is either the id of a vault secret or a typed
 * value. The parent owns the entry, and a change here replaces it whole, so choosing a vault
 * secret drops the typed text, and going back to a new value starts empty. The select needs at
 * least one secret in the vault, and the password input shows only while no secret is chosen.
 */
import type { SecretInfo } from '@norv/shared/records/vault';
import { useId } from 'react';
import { Field, Input } from '../../../ui/controls/field.tsx';
import { OutsideLink } from '../outside-link.tsx';
import type { SecretEntry, SecretFieldDef } from './form.ts';
import { SecretSelect } from './secret-select.tsx';

export interface SecretFieldProps {
  field: SecretFieldDef;
  secrets: readonly SecretInfo[];
  /**
   * Undefined counts as an empty entry: no secret is chosen and the input shows an empty string.
   */
  entry: SecretEntry | undefined;
  /**
   * Gets a full replacement, not a patch: `{ secretId }`, `{ value }`, or `{}` when the person
   * switches back to a new value.
   */
  onChange: (entry: SecretEntry) => void;
}

/** One secret that an app needs: chosen from the vault, or typed. */
export function SecretField({ field, secrets, entry, onChange }: SecretFieldProps) {
  const { key, label, hint, helpUrl, optional } = field;
  // The select gets this id only while the input is beside it, so that the field's label can
  // belong to the input. Once a secret is chosen, the select stands alone and takes no id of its
  // own.
  const selectId = useId();
  return (
    <Field
      label={
        <>
          {label}
          {optional && <span className="font-normal text-text-3"> (optional)</span>}
        </>
      }
      hint={
        (hint || helpUrl) && (
          <>
            {hint} <OutsideLink href={helpUrl}>Token erstellen</OutsideLink>
          </>
        )
      }
    >
      <div className="flex gap-2 max-sm:flex-wrap">
        {secrets.length > 0 && (
          <SecretSelect
            label={`${label}: Wert oder Secret aus dem Tresor`}
            id={entry?.secretId ? undefined : selectId}
            secretKey={key}
            secrets={secrets}
            showHints
            value={entry?.secretId}
            onChange={(secretId) => onChange(secretId ? { secretId } : {})}
            className={entry?.secretId ? undefined : 'w-44 flex-none max-sm:w-full'}
          />
        )}
        {!entry?.secretId && (
          <Input
            type="password"
            code
            // Browsers ignore "off" and fill in a saved password.
            autoComplete="new-password"
            spellCheck={false}
            placeholder="Wert einfügen"
            value={entry?.value ?? ''}
            onChange={(event) => onChange({ value: event.target.value })}
          />
        )}
      </div>
    </Field>
  );
}
