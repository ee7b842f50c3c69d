/*
 * Draws the previews on setting cards that shift work between projects: the files that go along
 * with a task, and the outcome of a project merge. Both are plain functions of the record they
 * receive, without state or requests. They share Path for file names, and memoryFate words what
 * becomes of the project memory. Most parts vanish when their count is zero, but files and the
 * briefing have a sentence for the empty case too.
 */
import type { ProjectMergePreview } from '@norv/shared/records/project';
import type { TaskMoveFile } from '@norv/shared/records/task';
import { counted } from '@norv/shared/text';
import type { ReactNode } from 'react';

/** The files that move with a task, and who can see them afterwards. */
export function MovedFilesList({ files }: { files: readonly TaskMoveFile[] }) {
  // A row shows the name in the destination and mentions the old one only if the two differ: from
  // "plan.md" to "plan-2.md" draws "plan-2.md" with a note about "plan.md". The copy note is
  // independent of that, so a row can carry both. The key is the new name, which therefore has to
  // be unique in the list.
  return (
    <div className="grid gap-1.5 text-pretty">
      <p className="text-text-2">
        {files.length > 0
          ? 'Im Zielprojekt für alle Menschen und Agenten sichtbar:'
          : 'Keine Dateien aus den Ergebnissen — es ziehen nur Auftrag, Kosten, Artefakte und Laufordner um.'}
      </p>
      {files.length > 0 && (
        <ul className="grid gap-1.5">
          {files.map(({ from, to, copy }) => (
            <li key={to} className="flex flex-wrap items-baseline gap-x-2 gap-y-0.5">
              <Path>{to}</Path>
              {from !== to && (
                <span className="text-label text-text-3">umbenannt — „{from}“ gibt es dort schon</span>
              )}
              {copy && (
                <span className="text-label text-text-3">Kopie — bleibt auch im bisherigen Projekt</span>
              )}
            </li>
          ))}
        </ul>
      )}
      <p className="text-text-3">Der Chat bleibt, wo er ist.</p>
    </div>
  );
}

/** A summary of what happens when one project is merged into another. */
export function MergeSummary({ merge }: { merge: ProjectMergePreview }) {
  // files is the full count and sample only some of the paths, so 12 files with 5 in the sample
  // end in "und 7 weitere". If the sample holds them all, that last item is left out.
  const { fromName, toName, folder, files, sample, unsafe, members, subprojects, ignored, links } = merge;
  // The line about ignored entries has to agree in number at two places: 1 gives "1 Eintrag, den"
  // with "bleibt", and 3 gives "3 Einträge, die" with "bleiben". A change to one of the two
  // conditions needs the same change to the other.
  return (
    <div className="grid gap-2 text-pretty text-text-2">
      <p>
        Ins Ziel ziehen {counted(merge.tasks, 'Auftrag', 'Aufträge')} und{' '}
        {counted(merge.chats, 'Chat', 'Chats')} samt Kosten, Artefakten und Projekt-Gedächtnis. Chats bleiben
        privat.
      </p>
      {files > 0 ? (
        <p>
          {counted(files, 'Datei', 'Dateien')} landen in <Path>{`${folder}/`}</Path> — dort für alle Menschen
          und Agenten sichtbar:
        </p>
      ) : (
        <p>
          Keine Dateien — der Ordner <Path>{`${folder}/`}</Path> bekommt nur Briefing und Gedächtnis.
        </p>
      )}
      {sample.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {sample.map((path) => (
            <li key={path} className="flex max-w-full">
              <Path>{path}</Path>
            </li>
          ))}
          {files > sample.length && (
            <li className="flex">
              <Path>und {files - sample.length} weitere</Path>
            </li>
          )}
        </ul>
      )}
      {unsafe > 0 && (
        <p className="text-blocked">
          {counted(unsafe, 'Dateiname enthält', 'Dateinamen enthalten')} unsichtbare oder Richtungszeichen —
          hier ohne sie angezeigt.
        </p>
      )}
      {members.length > 0 && (
        <p>
          Werden Mitglieder von „{toName}“ (mit Rechten dort, z. B. an Live-Artefakten): {members.join(', ')}
        </p>
      )}
      {subprojects.length > 0 && (
        <div>
          Werden Unterprojekte des Ziels:
          <ul className="mt-1 grid gap-1">
            {subprojects.map(({ name, to }) => (
              <li key={to}>
                „{name}“ → <Path>{`${to}/`}</Path>
              </li>
            ))}
          </ul>
        </div>
      )}
      <ul className="list-disc pl-4 marker:text-text-3">
        <li>Gedächtnis: {memoryFate(merge)}</li>
        <li>
          Briefing:{' '}
          {merge.briefing
            ? `liegt als ${merge.briefing} bei — das Briefing des Ziels bleibt, wie es ist.`
            : 'leer, bleibt weg.'}
        </li>
        {ignored > 0 && (
          <li>
            {ignored === 1 ? '1 Eintrag, den' : `${ignored} Einträge, die`} die .gitignore von „{fromName}“
            ausschließt (z. B. .env), {ignored === 1 ? 'bleibt' : 'bleiben'} im Archiv.
          </li>
        )}
        {links > 0 && (
          <li>
            {counted(links, 'Verknüpfung', 'Verknüpfungen')} übernimmt Norvd nicht —{' '}
            {links === 1 ? 'sie bleibt' : 'sie bleiben'} im Archiv.
          </li>
        )}
      </ul>
      <p className="text-text">„{fromName}“ kommt danach ins Archiv. Ein Rückgängig gibt es nicht.</p>
    </div>
  );
}

/**
 * Completes the line that MergeSummary begins with "Gedächtnis:", so each text starts in lower
 * case and brings its own full stop. There is no default case: under strict null checks the
 * compiler then rejects a new memory value until it has a text here.
 */
function memoryFate({ memory, fromName, folder }: ProjectMergePreview): string {
  switch (memory) {
    case 'append':
      return `wird an MEMORY.md des Ziels angehängt (unter „Aus ‚${fromName}‘“).`;
    case 'file':
      return `zu lang zum Anhängen — liegt als ${folder}/MEMORY.md bei.`;
    case 'none':
      return 'nichts Neues.';
  }
}

/**
 * A long path may have no space to break at, so wrap-anywhere lets it break inside a name instead
 * of widening the card.
 */
function Path({ children }: { children: ReactNode }) {
  return (
    <code className="rounded-small bg-quiet px-1.5 py-0.5 font-mono text-label wrap-anywhere text-text">
      {children}
    </code>
  );
}
