/*
 * Lets the person edit their memory file section by section. The loaded text is split into
 * sections, unsaved edits are laid over it for display, and saving merges them into the newest
 * file before it is written. The edits live in a shared value outside the components, and each one
 * remembers the text it started from, which makes the merge possible. After saving, the form shows
 * the saved text again, plus whatever was typed in the meantime.
 */
import { errorText } from '@norv/shared/errors';
import { thousands } from '@norv/shared/format';
import {
  joinMemory,
  MEMORY_FILE_MAX,
  MEMORY_SECTION_MAX,
  MEMORY_SECTIONS,
  type MemorySection,
  splitMemory,
} from '@norv/shared/team/memory-sections';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { changeMemory, ownMemory } from '../../client/memory-files.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { Spinner } from '../../ui/display/spinner.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { ErrorNote } from '../../widgets/page.tsx';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import {
  FILE_TOO_LONG,
  mergeEdits,
  type NoteEdits,
  notesProblem,
  SECTION_TOO_LONG,
  withEdits,
} from './notes.ts';

/**
 * Placeholders for empty fields. The `Record` type makes the compiler demand a hint for each
 * section.
 */
const MEMORY_SECTION_HINTS: Record<MemorySection, string> = {
  Vorlieben: 'Wie du es gern hast: Ton, Anrede, Arbeitsweise.',
  Kontakte: 'Wer wichtig ist und in welcher Rolle.',
  'Laufende Themen': 'Woran du gerade dran bist.',
  Sonstiges: 'Alles andere.',
};

/**
 * An editor for the person's memory file, with one field per section. Agents and imports can add lines to the file at
 * any time: unedited sections show the current file, and edits are merged with the newest file when saving.
 */
export function PersonNotesEditor() {
  const version = useAppStore((state) => state.memoryVersion);
  // `file.replace` is handed to the form, so a saved text is shown without loading it again.
  const file = useLoaded('notes', api.myMemory, version);
  return (
    <SettingsGroup
      title="Notizen über dich"
      description="Das wissen alle deine Agenten bei jeder Antwort — nur über dich, andere Menschen sehen es nicht. Eine Zeile pro Punkt, beginnend mit „- “."
    >
      {file.data ? (
        <NotesForm text={file.data.text} onSaved={file.replace} />
      ) : file.error ? (
        <ErrorNote text={file.error} />
      ) : (
        <Spinner label="Notizen werden geladen" />
      )}
    </SettingsGroup>
  );
}

/** Unsaved edits, which outlive the page: one click leads to the other settings. */
const unsaved = sharedValue<NoteEdits>({});

/**
 * Computes everything it shows from `text` and the shared edits; only the saving state and the
 * error are local.
 */
function NotesForm({ text, onSaved }: { text: string; onSaved: (file: { text: string }) => void }) {
  const edits = useSharedValue(unsaved);
  const [isSaving, setIsSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const stored = splitMemory(text);
  const shown = withEdits(stored, edits);
  const joined = joinMemory(shown);
  // Compares the joined files, so the buttons depend on whether the text really differs and not on
  // whether an edit is recorded.
  const isChanged = joined !== joinMemory(stored);

  async function save(): Promise<void> {
    setIsSaving(true);
    setError(null);
    try {
      // The callback gets the newest text of the file, which may differ from `text` above. The
      // merge and the check must therefore happen in here.
      const saved = await changeMemory(ownMemory, (now) => {
        const file = splitMemory(now);
        const merged = mergeEdits(file, edits);
        const problem = notesProblem(merged, file);
        // Throwing leaves the callback before it returns a text to write. The message ends up in
        // the `catch` below and is shown above the buttons. This can happen although the button
        // was enabled, when lines added by others make the merged notes too long.
        if (problem) throw new Error(problem);
        return joinMemory(merged);
      });
      // The saved text is handed up before the edits are dropped, because a section without an
      // edit falls back to the loaded file.
      onSaved({ text: saved });
      // Reads the shared value again, since `edits` is still the state from the start of the save.
      // Clearing everything would lose what was typed while waiting.
      unsaved.set(typedSince(edits, unsaved.get()));
      toast.success('Notizen gespeichert');
    } catch (failure) {
      // The edits are left untouched, so the person can correct them or try again.
      setError(errorText(failure));
    }
    setIsSaving(false);
  }

  return (
    <div className="grid gap-4">
      {MEMORY_SECTIONS.map((name) => (
        <SectionField
          key={name}
          name={name}
          text={shown.sections[name]}
          onChange={(typed) => unsaved.set(withEdit(edits, name, stored.sections[name], typed))}
        />
      ))}
      {joined.length > MEMORY_FILE_MAX && <p className="text-ui text-blocked">{FILE_TOO_LONG}</p>}
      <ErrorNote text={error} />
      <div className="flex flex-wrap items-center gap-2">
        <Button
          variant="primary"
          aria-label="Speichern: Notizen über dich"
          busy={isSaving}
          disabled={!isChanged || notesProblem(shown, stored) !== null}
          onClick={() => void save()}
        >
          Speichern
        </Button>
        {isChanged && (
          <>
            <Button disabled={isSaving} onClick={() => unsaved.set({})}>
              Verwerfen
            </Button>
            <span className="text-text-3">Nicht gespeichert</span>
          </>
        )}
      </div>
    </div>
  );
}

/**
 * Stores the edit of a section, or removes it when the text equals the original again. The section then shows the
 * current file.
 */
function withEdit(edits: NoteEdits, name: MemorySection, stored: string, typed: string): NoteEdits {
  // Takes the section out of the edits without changing the old object. `others` is then already
  // the result if the text is back at its original.
  const { [name]: edit, ...others } = edits;
  // Keeps the starting text of the first change, even if the file has changed since. Replacing it
  // with the current file would make lines added by others look as if the person had deleted them.
  const read = edit?.read ?? stored;
  return typed === read ? others : { ...others, [name]: { read, typed } };
}

/** The edits that were made while saving. From now on they are based on the saved text. */
function typedSince(saved: NoteEdits, now: NoteEdits): NoteEdits {
  const later: NoteEdits = {};
  for (const name of MEMORY_SECTIONS) {
    const typed = now[name]?.typed;
    const sent = saved[name]?.typed;
    // Skips sections without an edit and those whose text is still the one that was sent.
    if (typed !== undefined && typed !== sent) {
      // If "- Ada" was sent and the field now says "- Ada" and "- Bo", the new edit starts from "-
      // Ada", so only Bo counts as added. A section first edited during the save was not sent and
      // keeps its own starting text.
      later[name] = { read: sent ?? now[name]?.read ?? '', typed };
    }
  }
  return later;
}

interface SectionFieldProps {
  name: MemorySection;
  text: string;
  onChange: (text: string) => void;
}

/**
 * One field with a counter. It holds no text itself, so each keystroke goes up to the form and
 * comes back through `text`.
 */
function SectionField({ name, text, onChange }: SectionFieldProps) {
  // Exactly the maximum is still allowed. The warning also appears for a stored section that is
  // too long, even though leaving it unchanged doesn't block saving.
  const isFull = text.length > MEMORY_SECTION_MAX;
  return (
    <Field
      label={
        <span className="flex flex-wrap justify-between gap-x-3">
          {name}
          <span className={cx('font-normal tabular-nums', isFull ? 'text-blocked' : 'text-text-3')}>
            {thousands(text.length)} von {thousands(MEMORY_SECTION_MAX)} Zeichen
          </span>
        </span>
      }
      error={isFull && SECTION_TOO_LONG}
    >
      <Textarea
        code
        rows={3}
        placeholder={MEMORY_SECTION_HINTS[name]}
        value={text}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}
