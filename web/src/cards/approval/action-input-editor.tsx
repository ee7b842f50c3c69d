import { isRows, plainArgument, readArgument } from '@norv/shared/approvals/arguments';
import { mailArguments } from '@norv/shared/approvals/mail-arguments';
import { containsMask } from '@norv/shared/mask';
import type { Preview } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { useEffect } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { XIcon } from '../../ui/icons.ts';
import { UnusedText } from '../parts.tsx';
import { Fields } from './action-preview.tsx';
import { ArgumentField, type ArgumentProps } from './argument-field.tsx';
import { type ActionInput, listSeparator } from './edited-input.ts';
import { fileDetails } from './mail-files.tsx';
import { type CheckedInput, useActionEdit } from './use-action-edit.ts';

export interface ActionInputEditorProps {
  messageId: string;
  card: CardOf<'approval'>;
  /** Called with the result of the edit, first before the person types. */
  onEdit: (edited: CheckedInput) => void;
}

/** The main fields of a mail, in their order. */
const MAIL_FIELDS = ['to', 'subject', 'body'] as const;
const FILE_CONTENT = ['content', 'new_string'] as const;

/** Edits the arguments of an action, each in a field for its kind. */
export function ActionInputEditor({ messageId, card, onEdit }: ActionInputEditorProps) {
  const { preview, input: original } = card;
  const { typed, edited, type } = useActionEdit(messageId, card);
  useEffect(() => onEdit(edited), [edited, onEdit]);
  const names = shownArguments(preview, original);
  const props = { preview, original, typed, edited, onType: type };
  if (names.length === 0) return <p className="text-text-3">Hier lässt sich nichts ändern.</p>;
  return (
    <div className="grid gap-2.5">
      {names.map((name, index) =>
        preview.kind === 'mail' && isAttachments(name) ? (
          <Attachments key={name} name={name} {...props} />
        ) : (
          <ArgumentField key={name} name={name} isFirst={index === 0} {...props} />
        ),
      )}
    </div>
  );
}

/**
 * The arguments in the order of their fields. Of those that the call lacks, a mail has a field only for a subject that
 * the tool takes. Some apps take the recipients within another argument and ignore one beside it, so the mail would
 * still go to the old ones. Of a file, only the content can be edited, and what contains a masked secret: the daemon
 * refuses edits in which the mask is left.
 */
function shownArguments(preview: Preview, original: ActionInput): string[] {
  const names = Object.keys(original);
  switch (preview.kind) {
    case 'mail': {
      const known = preview.missingSubject ? [...names, preview.missingSubject] : names;
      const main = MAIL_FIELDS.flatMap((role) => mailArguments(known, role)[0] ?? []);
      const others = names.filter(
        (name) => !main.includes(name) && !HIDDEN_IN_MAILS.has(plainArgument(name)),
      );
      return [...main, ...others];
    }
    case 'file': {
      const content = FILE_CONTENT.find((key) => key in original) ?? FILE_CONTENT[0];
      return [...names.filter((name) => name !== content && containsMask(original[name])), content];
    }
    // The `effect` of an announced action is its kind, such as "money", and no text for people.
    case 'text':
      return names.filter((name) => name !== 'effect');
    default:
      return names;
  }
}

/** Arguments that a person can't read: ids of other mails. */
const HIDDEN_IN_MAILS: ReadonlySet<string> = new Set([
  'messageid',
  'threadid',
  'draftid',
  'inreplyto',
  'references',
]);

function isAttachments(name: string): boolean {
  return plainArgument(name) === 'attachments';
}

/**
 * Shows the changes that a person has typed into a card, if the card was then decided without them on another device.
 */
export function UnusedEdit({ messageId, card }: Pick<ActionInputEditorProps, 'messageId' | 'card'>) {
  const { missing, discard } = useActionEdit(messageId, card);
  const isUsed = missing.length === 0;
  useEffect(() => {
    if (isUsed) discard();
  }, [isUsed, discard]);
  if (isUsed) return null;
  return (
    <UnusedText reason="Inzwischen wurde das ohne deine Änderungen entschieden." onDiscard={discard}>
      <Fields fields={missing.map(({ name, text }) => ({ name, value: text }))} />
    </UnusedText>
  );
}

/** The attachments of a mail by name. A person can take them off, but not add any. */
function Attachments({ name, preview, original, edited, onType }: ArgumentProps) {
  const attached = listOfValues(original[name]);
  const values = listOfValues(edited.input[name]);
  const files = preview.kind === 'mail' ? preview.files : undefined;
  return values.map((value, number) => {
    const fileName = typeof value === 'string' ? (value.split(/[/\\]/).at(-1) ?? value) : 'Anhang';
    // Several files may have one name, and then their sizes and times tell them apart.
    const file = files?.length === attached.length ? files[attached.indexOf(value)] : undefined;
    const label = [fileName, file && fileDetails(file)].filter(Boolean).join(' · ');
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: one file may be attached twice
      <div key={number} className="flex items-center gap-2 text-ui">
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <IconButton
          size="sm"
          label="Nicht anhängen"
          of={label}
          onClick={() => onType(name, textLike(original[name], values.toSpliced(number, 1)))}
        >
          <XIcon aria-hidden />
        </IconButton>
      </div>
    );
  });
}

function listOfValues(value: unknown): unknown[] {
  return [value ?? []].flat();
}

/** The text of a shorter list in the notation that the field of the original has. */
function textLike(original: unknown, values: unknown[]): string {
  if (!Array.isArray(original)) return '';
  // The list of rows has a text for each of them, and null for those that were taken out.
  if (isRows(original)) return JSON.stringify(original.map((row) => (values.includes(row) ? {} : null)));
  if (readArgument('', original).kind === 'nested') return JSON.stringify(values);
  return values.join(listSeparator(original));
}
