import { errorText } from '@norv/shared/errors';
import type { FileEntry } from '@norv/shared/records/files';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useIsMultiUser } from '../../client/selectors.ts';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';

/** Maximum number of paths per request. */
const GROUP = 500;
/** Number of refused files that are named; the others are only counted. */
const NAMED_REFUSALS = 3;

export interface DeleteFilesDialogProps {
  /** The entries to delete. The dialog is open while there are any. */
  entries: readonly FileEntry[];
  onClose: () => void;
  /** Called when the request has ended, even if nothing was deleted. */
  onDone: () => void;
}

/** Asks for confirmation, deletes the entries permanently and reports the result. */
export function DeleteFilesDialog({ entries, onClose, onDone }: DeleteFilesDialogProps) {
  // Keep the text while the dialog fades out.
  const [asked, setAsked] = useState(entries);
  const isMultiUser = useIsMultiUser();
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
      text={questionText(asked, isMultiUser)}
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

function questionText(entries: readonly FileEntry[], isMultiUser: boolean): string {
  const inProjects = entries.some(({ path }) => path.startsWith('projects/'));
  return [
    entries.some(({ kind }) => kind === 'folder') && 'Ordner werden samt Inhalt gelöscht. ',
    'Das geht nicht rückgängig',
    inProjects &&
      ' — in Projekten bleibt der alte Stand im Git-Verlauf und belegt dort weiter Platz, außer von Dateien, die .gitignore ausschließt',
    inProjects && isMultiUser && '. Agenten können ihn dort für alle im Team lesen',
    '. Karten und Links im Chat, die auf diese Dateien zeigen, laufen danach ins Leere.',
  ]
    .filter(Boolean)
    .join('');
}

/** Deletes the entries in groups and reports the total. After a failed request the remaining groups are skipped. */
async function deleteEntries(entries: readonly FileEntry[]): Promise<void> {
  let deleted = 0;
  let unsaved = 0;
  const refused: string[] = [];
  try {
    for (let start = 0; start < entries.length; start += GROUP) {
      const group = entries.slice(start, start + GROUP).map(({ path }) => path);
      const answer = await api.deleteFiles(group);
      deleted += answer.deleted.length;
      unsaved += answer.withoutHistory?.length ?? 0;
      refused.push(...answer.error.map(({ path, reason }) => `${path.split('/').at(-1)}: ${reason}`));
    }
  } catch (error) {
    refused.push(errorText(error));
  }
  if (unsaved > 0) toast.error('Gelöscht, aber nicht im Git-Verlauf: Der Speicher ist voll.');
  else if (deleted > 0) toast.success(deleted === 1 ? 'Gelöscht' : `${deleted} Einträge gelöscht`);
  for (const refusal of refused.slice(0, NAMED_REFUSALS)) toast.error(refusal);
  const more = refused.length - NAMED_REFUSALS;
  if (more > 0) toast.error(`${more} weitere Einträge wurden nicht gelöscht`);
}
