import { errorText } from '@norv/shared/errors';
import type { FileEntry } from '@norv/shared/records/files';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { AlertDialog } from '../../ui/alert-dialog.tsx';
import { toast } from '../../ui/toast.tsx';

/** Paths that the daemon takes in one request. */
const GROUP = 500;
/** More refusals than these are only counted. */
const NAMED_REFUSALS = 3;

export interface DeleteFilesDialogProps {
  /** What is to be deleted; the dialog is open while there is something. */
  entries: readonly FileEntry[];
  onClose: () => void;
  /** Called when the daemon has answered, whatever it deleted. */
  onDone: () => void;
}

/** Asks before entries are deleted for good, deletes them and says what became of them. */
export function DeleteFilesDialog({ entries, onClose, onDone }: DeleteFilesDialogProps) {
  // The words stay while the dialog fades out.
  const [asked, setAsked] = useState(entries);
  if (entries.length > 0 && entries !== asked) setAsked(entries);

  async function confirm(): Promise<void> {
    await deleteEntries(entries);
    onDone();
  }

  return (
    <AlertDialog
      open={entries.length > 0}
      onOpenChange={(open) => !open && onClose()}
      title={questionTitle(asked)}
      text={questionText(asked)}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void confirm()}
    />
  );
}

function questionTitle(entries: readonly FileEntry[]): string {
  const [first] = entries;
  return entries.length === 1 && first
    ? `„${first.label ?? first.name}“ löschen?`
    : `${entries.length} Einträge löschen?`;
}

function questionText(entries: readonly FileEntry[]): string {
  return [
    entries.some(({ kind }) => kind === 'folder') && 'Ordner werden samt Inhalt gelöscht. ',
    'Das geht nicht rückgängig',
    entries.some(({ path }) => path.startsWith('projects/')) &&
      ' — in Projekten bleibt der alte Stand im Git-Verlauf',
    '. Karten und Links im Chat, die auf diese Dateien zeigen, laufen danach ins Leere.',
  ]
    .filter(Boolean)
    .join('');
}

/** Deletes in groups, and reports all of them together. A group that fails ends the rest. */
async function deleteEntries(entries: readonly FileEntry[]): Promise<void> {
  let deleted = 0;
  const refused: string[] = [];
  try {
    for (let start = 0; start < entries.length; start += GROUP) {
      const group = entries.slice(start, start + GROUP).map(({ path }) => path);
      const answer = await api.deleteFiles(group);
      deleted += answer.deleted.length;
      refused.push(...answer.error.map(({ path, reason }) => `${path.split('/').at(-1)}: ${reason}`));
    }
  } catch (error) {
    refused.push(errorText(error));
  }
  if (deleted > 0) toast.success(deleted === 1 ? 'Gelöscht' : `${deleted} Einträge gelöscht`);
  for (const refusal of refused.slice(0, NAMED_REFUSALS)) toast.error(refusal);
  const more = refused.length - NAMED_REFUSALS;
  if (more > 0) toast.error(`${more} weitere Einträge wurden nicht gelöscht`);
}
