/*
 * Shows the first step of the memory import: hints for each tool, a question to copy, a text field
 * and a file button. The text belongs to the parent, so typing, file contents and errors are all
 * handed up through callbacks. A chosen file passes a size check, is read and trimmed, and then
 * reaches the parent through `onFile`. The exact length limit is not checked here, only a rough
 * one in bytes.
 */
import { IMPORT_TEXT_MAX } from '@norv/shared/team/people';
import { type ReactNode, useRef } from 'react';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Textarea } from '../../../ui/controls/field.tsx';
import { CheckIcon, CopyIcon, PaperclipIcon } from '../../../ui/icons.ts';
import { useCopy } from '../../../widgets/copy.ts';

/** A character takes at most four bytes. */
const FILE_MAX_BYTES = 4 * IMPORT_TEXT_MAX;
/**
 * Only a filter for the browser's file picker, which people can usually switch off. The size check
 * and the error handling in `readFile` therefore apply to whatever was chosen.
 */
const FILE_TYPES = '.md,.txt,.json,text/plain,text/markdown,application/json';

/**
 * `name` is also the React key of the list entry, so it has to be unique. `how` is a `ReactNode`
 * because one entry needs markup for its file names.
 */
const MEMORY_IMPORT_SOURCES: readonly { name: string; how: ReactNode }[] = [
  {
    name: 'ChatGPT',
    how: 'Einstellungen › Personalisierung › Erinnerungen verwalten, oder im Chat die Frage unten stellen.',
  },
  { name: 'Claude', how: 'Einstellungen › Fähigkeiten › Gedächtnis ansehen, oder die Frage unten stellen.' },
  { name: 'Gemini', how: 'Einstellungen › Gespeicherte Infos, oder die Frage unten stellen.' },
  {
    name: 'Claude Code, Codex & Co.',
    how: (
      <>
        Inhalt deiner <code className="font-mono">CLAUDE.md</code> bzw.{' '}
        <code className="font-mono">AGENTS.md</code> einfügen oder die Datei wählen.
      </>
    ),
  },
];

/** The question that the person asks the other AI tool. */
const MEMORY_IMPORT_QUESTION =
  'Liste alles auf, was du dir über mich gemerkt hast und was du über mich weißt — Beruf, Projekte, Vorlieben, feste Regeln, wichtige Personen. Eine Zeile pro Punkt, ohne Einleitung.';

/**
 * `onChange` gets the field's text exactly as typed, while `onFile` gets the trimmed content of a
 * file. They are separate so that the parent can treat a whole file differently from a keystroke.
 */
export interface ImportInputProps {
  text: string;
  disabled: boolean;
  onChange: (text: string) => void;
  onFile: (content: string) => void;
  onError: (text: string) => void;
}

/** The first step: explains how to export the memories of other tools, and has the field for them. */
export function ImportInput({ text, disabled, onChange, onFile, onError }: ImportInputProps) {
  // The file input is hidden, and the visible button opens the picker by clicking it through this
  // ref.
  const file = useRef<HTMLInputElement>(null);
  const { copied, copy } = useCopy();

  async function readFile(chosen: File | undefined): Promise<void> {
    // There is no file when the picker was closed without a choice; the current text then stays as
    // it is.
    if (!chosen) return;
    // Refuses before reading, so a huge file is never loaded into memory. If the limit were 1000
    // characters, 4001 bytes could not fit into it even at four bytes each. A smaller file can
    // still have too many characters, which only shows after reading.
    if (chosen.size > FILE_MAX_BYTES) {
      const kilobytes = Math.round(chosen.size / 1024);
      onError(`Die Datei ist zu groß (${kilobytes} KB). Kopier den Teil mit den Erinnerungen hinein.`);
      return;
    }
    try {
      onFile((await chosen.text()).trim());
    } catch {
      onError('Die Datei ließ sich nicht lesen.');
    }
  }

  return (
    <div className="grid gap-3 text-ui">
      <ul className="grid gap-1 text-text-2">
        {MEMORY_IMPORT_SOURCES.map(({ name, how }) => (
          <li key={name}>
            <strong className="font-medium text-text">{name}:</strong> {how}
          </li>
        ))}
      </ul>
      <div className="flex items-start gap-2 rounded-card bg-quiet py-2 pr-2 pl-3">
        <p className="min-w-0 flex-1 self-center">„{MEMORY_IMPORT_QUESTION}“</p>
        <IconButton size="sm" label="Frage kopieren" onClick={() => void copy(MEMORY_IMPORT_QUESTION)}>
          {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
        </IconButton>
        <span role="status" className="sr-only">
          {copied && 'Frage kopiert'}
        </span>
      </div>
      <Textarea
        code
        rows={6}
        aria-label="Erinnerungen"
        placeholder="Erinnerungen, Antwort des anderen Tools oder CLAUDE.md hier einfügen …"
        value={text}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
      />
      <input
        ref={file}
        type="file"
        accept={FILE_TYPES}
        hidden
        onChange={(event) => {
          // The file must be taken out before the input is reset below, because the reset empties
          // `files`. The `File` object itself stays readable afterwards.
          const chosen = event.target.files?.[0];
          void readFile(chosen);
          // Without this, choosing the same file again fires no event.
          event.target.value = '';
        }}
      />
      <Button
        size="sm"
        disabled={disabled}
        className="justify-self-start"
        onClick={() => file.current?.click()}
      >
        <PaperclipIcon aria-hidden />
        Datei wählen
      </Button>
    </div>
  );
}
