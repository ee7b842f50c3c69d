import { argumentLabel, isRows, readArgument } from '@norv/shared/approvals/arguments';
import type { Preview } from '@norv/shared/records/approval';
import { useState } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { Field, FieldGroup, Input, Textarea } from '../../ui/controls/field.tsx';
import { Undo2Icon, XIcon } from '../../ui/icons.ts';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import {
  type ActionInput,
  type EditedInput,
  editedInput,
  fieldText,
  isEditedByRow,
  sumOfCents,
  type TypedFields,
  textOfRows,
  typedRows,
  unitOf,
  withText,
} from './edited-input.ts';
import { rowsLabel, rowTitle } from './row-texts.ts';

export interface ArgumentProps {
  name: string;
  preview: Preview;
  /** The arguments as the agent sent them, of the call or of a row in one of its lists. */
  original: ActionInput;
  /** The call's arguments around a row. */
  outer?: ActionInput;
  typed: TypedFields;
  edited: EditedInput;
  onType: (name: string, text: string) => void;
}

/** The field for the kind of an argument. */
export function ArgumentField(props: ArgumentProps & { isFirst: boolean }) {
  const { name, isFirst, preview, original, outer, typed, edited, onType } = props;
  const value = original[name];
  const { kind } = readArgument(name, value);
  const text = typed[name] ?? fieldText(name, edited.input[name]);
  const unit = unitOf(preview, edited.input, name, outer);
  const label =
    (preview.kind === 'file' && name === 'new_string' ? 'Inhalt' : argumentLabel(name, kind)) +
    (unit ? ` (${unit})` : '');
  const error = edited.problems[name];
  const control = {
    autoFocus: isFirst,
    value: text,
    onChange: ({ target }: { target: { value: string } }) => onType(name, target.value),
  };
  if (!outer && isEditedByRow(value, typed[name])) return <Rows {...props} label={label} />;
  switch (kind) {
    case 'amount':
    case 'number':
    case 'time':
    case 'day': {
      // Says how a text is read that the person has written in another way.
      const reading = readArgument(name, edited.input[name]).text;
      const sum = unit === 'Cent' ? sumOfCents(edited.input, name, outer) : undefined;
      const read = reading === text ? undefined : `Gelesen als ${reading}`;
      return (
        <Field label={label} error={error} hint={sum ? `Das sind ${sum}` : read}>
          <Input {...control} autoComplete="off" inputMode={kind === 'amount' ? 'decimal' : undefined} />
        </Field>
      );
    }
    case 'flag':
      return (
        <FieldGroup label={label}>
          <SegmentedChoice
            label={label}
            size="sm"
            value={text}
            options={[true, false].map((flag) => {
              const word = readArgument(name, flag).text;
              return { value: word, label: word };
            })}
            onChange={(word) => onType(name, word)}
          />
        </FieldGroup>
      );
    case 'list':
    case 'address':
    case 'id':
    case 'text': {
      const isFile = preview.kind === 'file';
      const isBody = isFile ? /content|new_string/.test(name) : text.includes('\n') || text.length > 80;
      const value = edited.input[name];
      const isConverted = typeof value === 'string' && value !== text;
      return (
        <Field label={label} error={error} hint={isConverted ? `Gelesen als ${value}` : undefined}>
          <Textarea {...control} code={isFile} rows={isBody ? 5 : 1} maxRows={24} />
        </Field>
      );
    }
    // A list within a row is shown like everything that is nested deeper, and so is one from an earlier release's
    // draft.
    case 'rows':
    case 'nested':
      return (
        <details open={error !== undefined || undefined}>
          <summary className="w-fit text-label text-text-2">{label}</summary>
          <Field label={label} hideLabel error={error} className="mt-1.5">
            <Textarea {...control} autoFocus={false} code rows={4} maxRows={24} spellCheck={false} />
          </Field>
        </details>
      );
  }
}

/** The most rows whose fields are all shown at once. Of longer lists, people open the rows that they want to change. */
const OPEN_ROWS_MAX = 3;

/** The objects of a list, such as payments, each with its own fields. A person can take rows out, but not add any. */
function Rows({ name, label, preview, original, typed, edited, onType }: ArgumentProps & { label: string }) {
  const list = original[name];
  if (!isRows(list)) return null;
  const rows = typedRows(list, typed[name]);
  const isLast = rows.filter((row) => row !== null).length === 1;
  return (
    <FieldGroup label={rowsLabel(label, edited.input[name], original, preview)}>
      <ol className="grid gap-1.5">
        {list.map((row, index) => (
          <Row
            // biome-ignore lint/suspicious/noArrayIndexKey: rows keep their places while they are edited
            key={index}
            number={index + 1}
            row={row}
            outer={original}
            preview={preview}
            typed={rows[index] ?? null}
            isOpen={list.length <= OPEN_ROWS_MAX}
            canTakeOut={!isLast}
            onChange={(texts) => onType(name, textOfRows(name, list, rows.with(index, texts)))}
          />
        ))}
      </ol>
    </FieldGroup>
  );
}

interface RowProps {
  number: number;
  row: ActionInput;
  outer: ActionInput;
  preview: Preview;
  /** Null if the person has taken the row out. */
  typed: TypedFields | null;
  isOpen: boolean;
  canTakeOut: boolean;
  onChange: (typed: TypedFields | null) => void;
}

function Row({ number, row, outer, preview, typed, isOpen, canTakeOut, onChange }: RowProps) {
  const edited = editedInput(row, typed ?? {}, preview, outer);
  // A row that was changed before the card was left stays in view, because its text may be wrong.
  const [startsOpen] = useState(isOpen || Object.keys(typed ?? {}).length > 0);
  const title = `${number}. ${rowTitle(edited.input, outer, preview)}`;
  return (
    <li className="flex items-start gap-1 rounded-control border border-line py-1.5 pr-1.5 pl-3">
      {typed ? (
        <details open={startsOpen || undefined} className="min-w-0 flex-1">
          <summary className="py-1 wrap-anywhere">{title}</summary>
          <div className="grid gap-2.5 pt-1.5 pb-2">
            {Object.keys(row).map((name) => (
              <ArgumentField
                key={name}
                name={name}
                isFirst={false}
                preview={preview}
                original={row}
                outer={outer}
                typed={typed}
                edited={edited}
                onType={(member, text) => onChange(withText(typed, row, member, text))}
              />
            ))}
          </div>
        </details>
      ) : (
        <s className="min-w-0 flex-1 py-1 wrap-anywhere text-text-3">{title}</s>
      )}
      {typed ? (
        <IconButton
          size="sm"
          label="Herausnehmen"
          of={title}
          disabled={!canTakeOut}
          onClick={() => onChange(null)}
        >
          <XIcon aria-hidden />
        </IconButton>
      ) : (
        <IconButton size="sm" label="Wieder aufnehmen" of={title} onClick={() => onChange({})}>
          <Undo2Icon aria-hidden />
        </IconButton>
      )}
    </li>
  );
}
