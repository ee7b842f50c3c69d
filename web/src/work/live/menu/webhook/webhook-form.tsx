/*
 * Lets a person choose the dataset that a webhook writes into, and whether a call appends to it or
 * replaces it. Both choices stay in local state until the button hands them to `onSave`. The form
 * sends no request itself and learns through `busy` that one is running.
 */
import type { HookTarget } from '@norv/shared/api/live-artifacts';
import { useState } from 'react';
import { Button } from '../../../../ui/controls/button.tsx';
import { Select } from '../../../../ui/controls/select.tsx';

const MODES = [
  { value: 'append', label: 'anhängen' },
  { value: 'set', label: 'alles ersetzen' },
] as const;

export interface WebhookFormProps {
  initial: HookTarget;
  /** Datasets without a source. A source would overwrite the received data. */
  datasets: readonly string[];
  isNew: boolean;
  busy: boolean;
  onSave: (target: HookTarget) => void;
  onCancel: () => void;
}

export function WebhookForm({ initial, datasets, isNew, busy, onSave, onCancel }: WebhookFormProps) {
  // `initial` is read only when the form is mounted, so a later value of the prop doesn't
  // overwrite a choice. A name that isn't in `datasets` keeps the save button disabled: with „a“
  // as the initial dataset and „b“ and „c“ on offer, saving works only after one of these is
  // chosen.
  const [dataset, setDataset] = useState(initial.dataset);
  const [mode, setMode] = useState(initial.mode);
  return (
    <div className="grid gap-2 text-label">
      <div className="ui-row items-center gap-2">
        <span className="flex-none text-text-3">schreibt in</span>
        <Select
          size="sm"
          label="Datensatz"
          value={dataset}
          onChange={setDataset}
          options={datasets.map((name) => ({ value: name, label: name }))}
          className="ui-row-text"
        />
        <Select
          size="sm"
          label="Modus"
          value={mode}
          onChange={setMode}
          options={MODES}
          className="w-auto flex-none"
        />
      </div>
      {mode === 'set' && (
        <p className="text-pretty text-waiting">
          Jeder Aufruf löscht, was dort steht, auch was Menschen eingetragen haben.
        </p>
      )}
      <div className="flex gap-1">
        <Button
          size="xs"
          variant="primary"
          disabled={!datasets.includes(dataset)}
          busy={busy}
          onClick={() => onSave({ dataset, mode })}
        >
          {isNew ? 'Einrichten' : 'Speichern'}
        </Button>
        <Button size="xs" variant="ghost" onClick={onCancel}>
          Abbrechen
        </Button>
      </div>
    </div>
  );
}
