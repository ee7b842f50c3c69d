import { isRecord, parseJson } from '@norv/shared/json';
import { containsMask } from '@norv/shared/mask';
import type { Preview } from '@norv/shared/records/approval';
import { useState } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { XIcon } from '../../ui/icons.ts';
import { Fields } from './action-preview.tsx';
import { fileDetails } from './mail-files.tsx';

type ActionInput = Record<string, unknown>;

export interface ActionInputEditorProps {
  preview: Preview;
  input: ActionInput;
  onChange: (input: ActionInput) => void;
}

/** Parameter names that different tools use for the same thing. New input uses the first name. */
const KEYS = {
  recipients: ['to', 'recipients', 'an'],
  subject: ['subject', 'betreff'],
  body: ['body', 'text', 'message', 'content', 'htmlBody'],
  content: ['content', 'new_string'],
} as const;

/** Edits the parameters of an action: mails and files in suitable fields, everything else as JSON. */
export function ActionInputEditor({ preview, input, onChange }: ActionInputEditorProps) {
  const [initial] = useState(input);
  const keyOf = (role: keyof typeof KEYS) => KEYS[role].find((key) => key in input) ?? KEYS[role][0];
  const roles =
    preview.kind === 'mail'
      ? (['recipients', 'subject', 'body'] as const)
      : preview.kind === 'file'
        ? (['content'] as const)
        : [];
  // Values that are not text would be lost in a text field.
  if (roles.length === 0 || !roles.every((role) => isText(input[keyOf(role)]))) {
    return <JsonInputEditor input={input} onChange={onChange} />;
  }

  const set = (role: keyof typeof KEYS, value: unknown) => onChange({ ...input, [keyOf(role)]: value });
  const otherNames = Object.keys(initial).filter((name) => !roles.some((role) => keyOf(role) === name));
  if (preview.kind === 'file') {
    // The daemon refuses edits that still contain masked secrets, so the person must be able to replace them in every
    // argument.
    const masked = otherNames.filter((name) => containsMask(initial[name]));
    if (masked.some((name) => typeof initial[name] !== 'string')) {
      return <JsonInputEditor input={input} onChange={onChange} />;
    }
    return (
      <div className="grid gap-2">
        <OtherArguments names={masked} input={input} onChange={onChange} />
        <Textarea
          code
          autoFocus
          aria-label="Inhalt"
          rows={4}
          maxRows={24}
          value={asText(input[keyOf('content')])}
          onChange={(event) => set('content', event.target.value)}
        />
      </div>
    );
  }
  return (
    <div className="grid gap-2">
      <ListInput
        label="An"
        value={input[keyOf('recipients')]}
        onChange={(value) => set('recipients', value)}
      />
      <Input
        aria-label="Betreff"
        placeholder="Betreff"
        value={asText(input[keyOf('subject')])}
        onChange={(event) => set('subject', event.target.value)}
      />
      <Textarea
        autoFocus
        aria-label="Text"
        rows={5}
        maxRows={24}
        value={asText(input[keyOf('body')])}
        onChange={(event) => set('body', event.target.value)}
      />
      <OtherArguments
        names={otherNames.filter((name) => !HIDDEN_IN_MAILS.has(plainName(name)))}
        input={input}
        onChange={onChange}
      />
      {otherNames.filter(isAttachments).map((name) => (
        <Attachments
          key={name}
          name={name}
          input={input}
          onChange={onChange}
          detailsOf={(value) => {
            const files = preview.kind === 'mail' ? preview.files : undefined;
            const attached = listOfValues(initial[name]);
            const file = files?.length === attached.length && files[attached.indexOf(value)];
            return file ? fileDetails(file) : '';
          }}
        />
      ))}
    </div>
  );
}

/** Arguments that a person can't read: ids of other mails, and the paths of attachments, which have their own rows. */
const HIDDEN_IN_MAILS: ReadonlySet<string> = new Set([
  'messageid',
  'threadid',
  'draftid',
  'inreplyto',
  'references',
  'attachments',
]);

function plainName(name: string): string {
  return name.replace(/[_-]/g, '').toLowerCase();
}

function isAttachments(name: string): boolean {
  return plainName(name) === 'attachments';
}

function listOfValues(value: unknown): unknown[] {
  return [value ?? []].flat();
}

interface AttachmentsProps extends JsonInputEditorProps {
  name: string;
  /** The size and time of a file, because several may have one name. Empty if they are unknown. */
  detailsOf(value: unknown): string;
}

/** The attachments of a mail by name. A person can take them off, but not add any. */
function Attachments({ name, input, onChange, detailsOf }: AttachmentsProps) {
  const values = listOfValues(input[name]);
  return values.map((value, number) => {
    const fileName = typeof value === 'string' ? (value.split(/[/\\]/).at(-1) ?? value) : 'Anhang';
    const label = [fileName, detailsOf(value)].filter(Boolean).join(' · ');
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: one file may be attached twice
      <div key={number} className="flex items-center gap-2 text-ui">
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <IconButton
          size="sm"
          label="Nicht anhängen"
          of={label}
          onClick={() => onChange({ ...input, [name]: values.toSpliced(number, 1) })}
        >
          <XIcon aria-hidden />
        </IconButton>
      </div>
    );
  });
}

/** The remaining arguments, which are also sent. Texts can be edited, and other values are only shown. */
function OtherArguments({ names, input, onChange }: JsonInputEditorProps & { names: string[] }) {
  return names.map((name) => {
    const value = input[name];
    const set = (changed: unknown) => onChange({ ...input, [name]: changed });
    if (!isText(value)) return <Fields key={name} fields={[{ name, value: JSON.stringify(value) }]} />;
    return (
      <Field key={name} label={name}>
        {Array.isArray(value) ? (
          <ListInput value={value} onChange={set} />
        ) : (
          <Textarea
            rows={1}
            maxRows={12}
            value={asText(value)}
            onChange={({ target }) => set(target.value)}
          />
        )}
      </Field>
    );
  });
}

interface ListInputProps {
  /** The accessible name. Not needed inside a `Field`. */
  label?: string;
  value: unknown;
  onChange: (value: unknown) => void;
}

/** A text field that keeps the text as typed. `onChange` gets a list if the value was a list before. */
function ListInput({ label, value, onChange }: ListInputProps) {
  const [text, setText] = useState(asText(value));
  return (
    <Input
      aria-label={label}
      placeholder={label}
      value={text}
      onChange={({ target }) => {
        setText(target.value);
        onChange(Array.isArray(value) ? listOf(target.value) : target.value);
      }}
    />
  );
}

function listOf(text: string): string[] {
  return text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);
}

function isText(value: unknown): boolean {
  if (Array.isArray(value)) return value.every((part) => typeof part === 'string');
  return value === undefined || value === null || typeof value === 'string';
}

function asText(value: unknown): string {
  return Array.isArray(value) ? value.join(', ') : String(value ?? '');
}

interface JsonInputEditorProps {
  input: ActionInput;
  onChange: (input: ActionInput) => void;
}

/** Edits the parameters as JSON. Invalid JSON is not passed to `onChange`. */
function JsonInputEditor({ input, onChange }: JsonInputEditorProps) {
  const [text, setText] = useState(() => JSON.stringify(input, null, 2));
  const [valid, setValid] = useState(true);
  return (
    <Field
      label="Parameter der Aktion"
      hideLabel
      error={valid ? undefined : 'Kein gültiges JSON — es gilt die letzte gültige Fassung.'}
    >
      <Textarea
        code
        autoFocus
        rows={6}
        maxRows={24}
        spellCheck={false}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          const parsed = parseInput(target.value);
          setValid(parsed !== undefined);
          if (parsed) onChange(parsed);
        }}
      />
    </Field>
  );
}

function parseInput(text: string): ActionInput | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}
