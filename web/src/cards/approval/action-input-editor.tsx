import { isRecord, parseJson } from '@norv/shared/json';
import type { Preview } from '@norv/shared/records/approval';
import { useState } from 'react';
import { Field, Input, Textarea } from '../../ui/field.tsx';

type ActionInput = Record<string, unknown>;

export interface ActionInputEditorProps {
  preview: Preview;
  input: ActionInput;
  onChange: (input: ActionInput) => void;
}

/** The tools of different apps name the same thing differently; the first name is what new input gets. */
const KEYS = {
  recipients: ['to', 'recipients', 'an'],
  subject: ['subject', 'betreff'],
  body: ['body', 'text', 'message', 'content', 'htmlBody'],
  content: ['content', 'new_string'],
} as const;

/** The parameters of an action, in the form that a person would write them in. */
export function ActionInputEditor({ preview, input, onChange }: ActionInputEditorProps) {
  const keyOf = (role: keyof typeof KEYS) => KEYS[role].find((key) => key in input) ?? KEYS[role][0];
  const roles =
    preview.kind === 'mail'
      ? (['recipients', 'subject', 'body'] as const)
      : preview.kind === 'file'
        ? (['content'] as const)
        : [];
  // Whatever isn't text would be lost in a text field.
  if (roles.length === 0 || !roles.every((role) => isText(input[keyOf(role)]))) {
    return <JsonInputEditor input={input} onChange={onChange} />;
  }

  const set = (role: keyof typeof KEYS, value: unknown) => onChange({ ...input, [keyOf(role)]: value });
  if (preview.kind === 'file') {
    return (
      <Textarea
        code
        autoFocus
        aria-label="Inhalt"
        rows={4}
        maxRows={24}
        value={asText(input[keyOf('content')])}
        onChange={(event) => set('content', event.target.value)}
      />
    );
  }
  return (
    <div className="grid gap-2">
      <Recipients value={input[keyOf('recipients')]} onChange={(value) => set('recipients', value)} />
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
    </div>
  );
}

/** Keeps what is typed. Only what it hands on is a list, where there was one before. */
function Recipients({ value, onChange }: { value: unknown; onChange: (value: unknown) => void }) {
  const [text, setText] = useState(asText(value));
  return (
    <Input
      aria-label="An"
      placeholder="An"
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

export interface JsonInputEditorProps {
  input: ActionInput;
  onChange: (input: ActionInput) => void;
}

/** Any parameters, as the tool gets them. What can't be read never leaves the field. */
export function JsonInputEditor({ input, onChange }: JsonInputEditorProps) {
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
