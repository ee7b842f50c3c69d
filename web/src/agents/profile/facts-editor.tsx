import { mergeMemoryText } from '@norv/shared/team/memory-sections';
import type { Readable } from '@norv/shared/team/readers';
import { useState } from 'react';
import { changeMemory, type MemoryFile } from '../../client/memory-files.ts';
import { cleanFact, factsOf, removeLine } from '../../client/rules/facts.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input, Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { PlusIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { type QueuedChanges, useQueuedChanges } from '../../widgets/forms/use-queued-changes.ts';
import { SectionCard } from '../../widgets/page.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { DashedNote } from '../../widgets/records/tools.tsx';
import { FACTS_EDITOR_MAX, factsLength } from '../profile.ts';

interface TypedText {
  text: string;
  /** The text from which the person started. */
  read: string;
}

/** Texts that were typed and not saved, by their `keptAs`. */
const typedTexts = sharedMap<TypedText | null>(null);

export interface FactsEditorProps {
  title: string;
  hint: string;
  /** The displayed name of the file. */
  fileLabel: string;
  file: MemoryFile;
  /** The key under which unsaved text outlives the profile. */
  keptAs: string;
  /** Null while it loads. */
  text: string | null;
  isReadOnly?: boolean;
  /** The kind of thing that a new fact becomes, if the hint doesn't say who reads it. */
  readable?: Readable;
  /** Loads the text again. Called after each save. */
  reload: () => Promise<void>;
}

/**
 * An editor that shows a memory file as a list of facts. Each change is applied to the latest text of the file, so
 * that changes never undo each other.
 */
export function FactsEditor(props: FactsEditorProps) {
  const { title, hint, fileLabel, file, keptAs, text, isReadOnly = false, readable, reload } = props;
  const changes = useQueuedChanges(text ?? '', async (change) => {
    const saved = await changeMemory(file, change);
    toast.success('Gedächtnis gespeichert', { id: 'memory-saved' });
    void reload();
    return saved;
  });
  const [opened, setOpened] = useState<string | null>(null);
  const typed =
    useSharedEntry(typedTexts, keptAs) ?? (opened === null ? null : { text: opened, read: opened });
  const length = factsLength(changes.value);

  return (
    <SectionCard
      title={title}
      description={`${hint} ${
        isReadOnly
          ? 'Nur lesbar — das ändert der Besitzer.'
          : 'Agenten schlagen neue Einträge vor — gespeichert wird nur, was du bestätigst.'
      }`}
      action={
        <span className="font-mono text-label text-text-3">
          {fileLabel} ·{' '}
          <span className={cx('tabular-nums', length > FACTS_EDITOR_MAX && 'text-blocked')}>
            {length}/{FACTS_EDITOR_MAX}
          </span>
        </span>
      }
      bodyClassName="grid gap-3"
    >
      {text === null ? (
        <>
          <Skeleton className="h-4" />
          <Skeleton className="h-4 w-2/3" />
        </>
      ) : typed ? (
        <TextMode
          label={title}
          typed={typed.text}
          read={typed.read}
          changes={changes}
          onType={(next) => typedTexts.set(keptAs, { ...typed, text: next })}
          onClose={() => {
            typedTexts.set(keptAs, null);
            setOpened(null);
          }}
        />
      ) : (
        <>
          <FactList text={changes.value} onForget={isReadOnly ? undefined : forget} />
          {!isReadOnly && (
            <>
              {readable && <ReadersLine of={readable} />}
              <NewFact onAdd={(fact) => changes.change((now) => file.add(now, fact))} />
              <Button variant="link" className="justify-self-start" onClick={() => setOpened(changes.value)}>
                Als Text bearbeiten
              </Button>
            </>
          )}
        </>
      )}
    </SectionCard>
  );

  function forget(line: string): void {
    void changes.change((now) => removeLine(now, line));
  }
}

function FactList({ text, onForget }: { text: string; onForget: ((line: string) => void) | undefined }) {
  const facts = factsOf(text);
  if (facts.length === 0) return <DashedNote>Noch leer.</DashedNote>;
  return (
    <ul className="divide-y divide-line">
      {facts.map((fact, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: equal lines are told apart by their place alone
        <li key={`${index} ${fact.line}`} className="group ui-row min-h-9 items-center gap-x-3 py-1">
          <span className="ui-row-text text-pretty wrap-anywhere">{fact.text}</span>
          {onForget && (
            <Button
              size="sm"
              variant="ghost"
              aria-label={`Vergessen: ${fact.text}`}
              onClick={() => onForget(fact.line)}
              className="flex-none pointer-fine:opacity-0 pointer-fine:group-focus-within:opacity-100 pointer-fine:group-hover:opacity-100"
            >
              Vergessen
            </Button>
          )}
        </li>
      ))}
    </ul>
  );
}

/** A field to add a fact. A refused fact returns to the field, or waits until the field is empty. */
function NewFact({ onAdd }: { onAdd: (fact: string) => Promise<boolean> }) {
  const [{ text }, setState] = useState<{ text: string; refused: readonly string[] }>({
    text: '',
    refused: [],
  });
  const fact = cleanFact(text);

  async function add(): Promise<void> {
    if (!fact) return;
    setState((now) => ({ text: now.refused[0] ?? '', refused: now.refused.slice(1) }));
    if (await onAdd(fact)) return;
    setState((now) => (now.text ? { ...now, refused: [...now.refused, fact] } : { ...now, text: fact }));
  }

  return (
    <div className="ui-row gap-2">
      <Input
        aria-label="Neuer Fakt"
        placeholder="Neuer Fakt, z. B. Rechnungen gehen an buchhaltung@firma.de"
        value={text}
        onChange={(event) => setState((now) => ({ ...now, text: event.target.value }))}
        onKeyDown={(event) => {
          if (isEnter(event)) void add();
        }}
        className="ui-row-field"
      />
      <Button disabled={!text.trim()} onClick={() => void add()}>
        <PlusIcon aria-hidden />
        Merken
      </Button>
    </div>
  );
}

interface TextModeProps {
  label: string;
  typed: string;
  /** The text from which the person started. */
  read: string;
  changes: QueuedChanges<string>;
  onType: (text: string) => void;
  onClose: () => void;
}

/** Edits the whole file as text. Closes only after saving. Lines that were added to the file meanwhile are kept. */
function TextMode({ label, typed, read, changes, onType, onClose }: TextModeProps) {
  const [isSaving, setIsSaving] = useState(false);

  async function save(): Promise<void> {
    setIsSaving(true);
    const isSaved = await changes.change((now) => mergeMemoryText({ read, typed, now }));
    setIsSaving(false);
    if (isSaved) onClose();
  }

  return (
    <>
      <Textarea
        code
        aria-label={`${label} als Text`}
        spellCheck={false}
        rows={10}
        maxRows={30}
        readOnly={isSaving}
        value={typed}
        onChange={(event) => onType(event.target.value)}
      />
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" disabled={typed === read} busy={isSaving} onClick={() => void save()}>
          Speichern
        </Button>
        <Button disabled={isSaving} onClick={onClose}>
          Abbrechen
        </Button>
      </div>
    </>
  );
}
