/*
 * Shows a project's files next to its history, both taken from details that the caller has loaded.
 * The files are limited to what those details contain, with a note when older ones may exist. The
 * history starts with the commits from the details and asks the server for a longer list only
 * after a click. Each commit keeps its own state for whether all its file names are shown.
 */
import { listed } from '@norv/shared/mirror-answer';
import {
  FILES_SHOWN,
  HISTORY_SHOWN,
  type Project,
  type ProjectDetails,
  type ProjectFile,
} from '@norv/shared/records/project';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatBytes, formatDateTime, formatShortDate } from '../../../client/format.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { FileIcon, GitCommitIcon } from '../../../ui/icons.ts';
import { CommitAuthor } from '../../../widgets/commit-author.tsx';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { LoadingSkeleton, SectionCard } from '../../../widgets/page.tsx';
import type { LoadedDetails } from '../page/use-project-details.ts';

/** How many more changes a click on "Ältere zeigen" adds. */
const OLDER_SHOWN = 100;

export interface ProjectFilesPanelProps {
  project: Project;
  details: LoadedDetails;
}

/** All files of a project, and their history. */
export function ProjectFilesPanel({ project, details }: ProjectFilesPanelProps) {
  // The failure and the content are drawn independently: when both `error` and `data` are set, the
  // message stands above the cards and the earlier content stays readable. The skeleton appears
  // only when there is neither.
  const { data, error, isLoading, reload } = details;
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-4 xl:grid-cols-2 xl:items-start">
      {error && (
        <div className="xl:col-span-2">
          <LoadFailure error={error} isLoading={isLoading} reload={reload} />
        </div>
      )}
      {data ? (
        <>
          <SectionCard
            title="Dateien"
            description={<span className="font-mono text-label wrap-anywhere">{data.folder}</span>}
          >
            <FileRows project={project} files={listedFiles(data)} />
            {hasOlderFiles(data) && (
              <p className="mt-3 text-ui text-pretty text-text-3">
                Hier stehen nur die neuesten Dateien. Ältere liegen weiter im Ordner: Frag im Projekt einen
                Agenten danach.
              </p>
            )}
          </SectionCard>
          <SectionCard
            title="Verlauf"
            description={
              project.location === 'external'
                ? 'Git-Verlauf deines Repos (nur lesen — Norvd committet hier nicht).'
                : 'Ein Commit pro Auftrag oder Antwort — wer hat was geändert.'
            }
          >
            <History project={project} newest={data.history} />
          </SectionCard>
        </>
      ) : (
        !error && <LoadingSkeleton />
      )}
    </div>
  );
}

/** The project's files without `.gitkeep`, which only keeps empty folders in git. */
export function listedFiles({ files }: ProjectDetails): ProjectFile[] {
  // Compares the end of the path, so `docs/.gitkeep` is left out like one at the top. `filter`
  // makes a new list, and the details keep the full one for `hasOlderFiles`.
  return files.filter(({ path }) => !path.endsWith('.gitkeep'));
}

/** Whether the list may end before the project's oldest files. */
export function hasOlderFiles({ files }: ProjectDetails): boolean {
  // Counts the list before `.gitkeep` files are removed, because they take up places in it too.
  // With a limit of 3 and the files `a`, `b` and `.gitkeep`, only two rows are shown, yet this is
  // true; counting the rows would hide the note. A project with exactly as many files as the limit
  // also gets the note.
  return files.length >= FILES_SHOWN;
}

/**
 * The browser skips drawing rows that are out of view, which keeps a long list fast. The intrinsic
 * height of 2.25rem reserves their space, so that the scroll bar doesn't jump; it matches the
 * `min-h-9` of the link.
 */
function FileRows({ project, files }: { project: Project; files: readonly ProjectFile[] }) {
  if (files.length === 0) return <p className="text-text-3">Noch keine Dateien.</p>;
  return (
    <ul className="-mx-2">
      {files.map(({ path, size, changed }) => (
        <li key={path} className="[contain-intrinsic-height:auto_2.25rem] [content-visibility:auto]">
          <a
            href={api.projectFileUrl(project.id, path)}
            target="_blank"
            rel="noreferrer"
            className="ui-row min-h-9 items-center gap-x-2.5 rounded-control px-2 py-1.5 hover:bg-quiet"
          >
            <FileIcon aria-hidden className="flex-none text-text-3" />
            <span className="ui-row-text wrap-anywhere">{path}</span>
            <span className="flex-none text-label text-text-3 tabular-nums max-sm:hidden">
              {formatBytes(size)}
            </span>
            <span className="flex-none text-label text-text-3">{formatShortDate(changed)}</span>
          </a>
        </li>
      ))}
    </ul>
  );
}

function History({ project, newest }: { project: Project; newest: ProjectDetails['history'] }) {
  // How many commits are wanted, not how many there are. The button stays while at least that many
  // are shown: if 120 are wanted and 87 arrive, the history has ended and the button goes away
  // after loading.
  const [count, setCount] = useState(HISTORY_SHOWN);
  // The key is null until the person asks for more, since `newest` already covers the first page.
  // The last argument changes with the count and with the newest commit's hash, so a longer list
  // doesn't stay behind when a commit is added.
  const { data, ...load } = useLoaded(
    count > HISTORY_SHOWN ? project.id : null,
    () => api.projectHistory(project.id, count),
    `${count} ${newest[0]?.hash}`,
  );
  // Falls back to the commits from the details, so the list doesn't go blank while the longer one
  // is on its way or when loading it fails without data.
  const history = data ?? newest;
  if (history.length === 0) return <p className="text-text-3">Noch kein Verlauf.</p>;
  return (
    <div className="grid gap-3">
      <ol className="grid gap-3">
        {history.map(({ hash, time, message, files, ...entry }) => (
          <li key={hash} className="flex gap-2.5">
            <GitCommitIcon aria-hidden className="mt-0.5 flex-none text-text-3" />
            <div className="min-w-0">
              <p className="line-clamp-2 wrap-anywhere">{message}</p>
              <ChangedFiles files={files} />
              <p className="text-label text-text-3">
                <CommitAuthor entry={entry} /> · {formatDateTime(time)} ·{' '}
                <span className="font-mono">{hash.slice(0, 7)}</span>
              </p>
            </div>
          </li>
        ))}
      </ol>
      <LoadFailure {...load} />
      {(load.isLoading || history.length >= count) && (
        <Button
          size="sm"
          variant="link"
          className="justify-self-start"
          busy={load.isLoading}
          onClick={() => setCount(count + OLDER_SHOWN)}
        >
          Ältere zeigen
        </Button>
      )}
    </div>
  );
}

/** The names of the files that a change concerns. A click on a shortened list shows all of them. */
function ChangedFiles({ files }: { files: readonly string[] }) {
  // Belongs to one commit. The rows are keyed by hash, so an opened list stays open when older
  // commits are added below.
  const [isOpen, setIsOpen] = useState(false);
  // Also tells whether `short` leaves anything out: the button appears only if the two texts
  // differ. Both therefore have to join the names in the same way, or a complete list would get
  // the button too.
  const all = files.join(', ');
  const short = listed(files);
  if (!all) return null;
  return (
    <p className="text-label wrap-anywhere text-text-2">
      {isOpen ? all : short}
      {!isOpen && short !== all && (
        <Button size="sm" variant="link" className="ml-2" onClick={() => setIsOpen(true)}>
          Alle zeigen
        </Button>
      )}
    </p>
  );
}
