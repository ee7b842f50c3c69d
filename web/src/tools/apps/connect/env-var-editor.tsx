/*
 * Edits a list of environment variables that its parent owns. Each row reports partial values, and
 * `EnvVarEditor` merges them into a new list and hands that to `onChange`; neither component keeps
 * state. A row's value is either typed or taken from the vault, and `secretId` decides which.
 * Typed names are normalized before they reach the list.
 */
import type { SecretInfo } from '@norv/shared/records/vault';
import type { ChangeEvent } from 'react';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Input } from '../../../ui/controls/field.tsx';
import { LockIcon, LockOpenIcon, PlusIcon, XIcon } from '../../../ui/icons.ts';
import { type EnvVariable, newVariable } from './env-variables.ts';
import { SecretSelect } from './secret-select.tsx';

export interface EnvVarEditorProps {
  variables: readonly EnvVariable[];
  /**
   * Receives the complete new list, not just the changed row.
   */
  onChange: (variables: EnvVariable[]) => void;
  secrets: readonly SecretInfo[];
}

/** An editor for the environment variables of a local server, with one row each. */
export function EnvVarEditor({ variables, onChange, secrets }: EnvVarEditorProps) {
  // Finds the row by `rowId`, because names may be empty or occur twice. The new list is built
  // from the `variables` of this render, so a row must send values that belong together in one
  // call; a second call before the next render would undo the first.
  const change = (rowId: number, values: Partial<EnvVariable>) =>
    onChange(variables.map((variable) => (variable.rowId === rowId ? { ...variable, ...values } : variable)));
  // The key is the `rowId` too. With the name as key, each typed letter would create the row anew
  // and the field would lose its focus.
  return (
    <div className="grid gap-2">
      {variables.map((variable) => (
        <VariableRow
          key={variable.rowId}
          variable={variable}
          secrets={secrets}
          onChange={(values) => change(variable.rowId, values)}
          onRemove={() => onChange(variables.filter(({ rowId }) => rowId !== variable.rowId))}
        />
      ))}
      <Button
        variant="link"
        className="justify-self-start"
        onClick={() => onChange([...variables, newVariable()])}
      >
        <PlusIcon aria-hidden />
        Variable
      </Button>
    </div>
  );
}

interface VariableRowProps {
  variable: EnvVariable;
  secrets: readonly SecretInfo[];
  onChange: (values: Partial<EnvVariable>) => void;
  onRemove: () => void;
}

function VariableRow({ variable, secrets, onChange, onRemove }: VariableRowProps) {
  // Choosing a stored secret sets only `secretId`, so a typed `value` stays in the row and is
  // shown again when the choice is cleared. `variablesInput` sends null for it in the meantime.
  const { name, value, secretId, secret, required, description } = variable;
  // Gives a row without a name a readable label, such as "Wert von Neue Variable".
  const called = name || 'Neue Variable';
  // The selection stays visible while `secretId` is set, even if `secrets` is empty, for example
  // before the vault has loaded. The lock button must reset `secretId`: a row that isn't secret
  // shows no selection, and with an id left over it would show no value field either.
  return (
    <fieldset aria-label={called} className="grid min-w-0 gap-1">
      <div className="flex items-center gap-1.5 max-sm:flex-wrap max-sm:rounded-card max-sm:border max-sm:border-line max-sm:p-2">
        <Input
          code
          aria-label="Name der Variable"
          placeholder="NAME"
          autoComplete="off"
          spellCheck={false}
          value={name}
          onChange={(event) => onChange({ name: capitalName(event) })}
          className="flex-[1_1_9rem]"
        />
        {secret && (secretId || secrets.length > 0) && (
          <SecretSelect
            label={`${called}: Wert oder Secret aus dem Tresor`}
            secretKey={name}
            secrets={secrets}
            value={secretId}
            onChange={(chosen) => onChange({ secretId: chosen })}
            className="flex-[1_1_7rem]"
          />
        )}
        {!secretId && (
          <Input
            type={secret ? 'password' : 'text'}
            code
            aria-label={`Wert von ${called}`}
            placeholder={required ? 'Pflicht' : 'optional'}
            autoComplete={secret ? 'new-password' : 'off'}
            spellCheck={false}
            value={value}
            onChange={(event) => onChange({ value: event.target.value })}
            className="flex-[1_1_8rem]"
          />
        )}
        <span className="flex flex-none max-sm:ml-auto">
          <IconButton
            label={
              secret ? 'Geheim — liegt verschlüsselt im Tresor' : 'Nicht geheim — als Klartext gespeichert'
            }
            of={called}
            aria-pressed={secret}
            onClick={() => onChange({ secret: !secret, secretId: null })}
            className={secret ? undefined : 'text-text-3'}
          >
            {secret ? <LockIcon aria-hidden /> : <LockOpenIcon aria-hidden />}
          </IconButton>
          <IconButton label="Entfernen" of={called} onClick={onRemove}>
            <XIcon aria-hidden />
          </IconButton>
        </span>
      </div>
      {description && <p className="text-label wrap-anywhere text-text-3">{description}</p>}
    </fieldset>
  );
}

/**
 * Converts the typed name to upper case. Changing the field's text moves the cursor to the end, so its position is
 * restored.
 */
function capitalName({ target }: ChangeEvent<HTMLInputElement>): string {
  // Must be read before the text is replaced, because that moves the cursor.
  const { selectionStart, selectionEnd } = target;
  // "my-key 1" becomes "MY_KEY_1". A leading digit is kept here, and `isVariableName` rejects it
  // later.
  const name = target.value.toUpperCase().replace(/[^A-Z0-9_]/g, '_');
  // The field already holds the text that the parent passes back as `value`, so React has nothing
  // to write on the next render and the restored cursor stays in place.
  target.value = name;
  target.setSelectionRange(selectionStart, selectionEnd);
  return name;
}
