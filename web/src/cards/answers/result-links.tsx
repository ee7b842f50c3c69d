import type { CardOf } from '@norv/shared/records/cards';
import type { MouseEvent } from 'react';
import { api } from '../../client/api/index.ts';
import { type FileKind, fileKind, SERVER_PREVIEW_KINDS } from '../../client/files.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { Button } from '../../ui/controls/button.tsx';
import { DownloadIcon, ExternalLinkIcon, FileIcon } from '../../ui/icons.ts';
import { handleInAppLink, isSafeLink } from '../../widgets/links.ts';
import { ArtifactKindIcon } from '../../widgets/records/artifacts.tsx';

export interface ResultFileProps {
  taskId: string;
  file: CardOf<'result'>['files'][number];
}

/** In a project, the names of files from a task's own folder begin with the place of that folder. */
const RUN_FOLDER = /^\.norv\/tasks\/[^/]+\//;

/** A file of a result, with buttons to view and to download it. */
export function ResultFile({ taskId, file }: ResultFileProps) {
  const { path } = file;
  const name = file.name.replace(RUN_FOLDER, '');
  const url = api.taskFileUrl(taskId, path);
  const downloadUrl = api.taskFileUrl(taskId, path, true);
  const kind = viewerKind(name);

  return (
    <span className="flex max-w-full min-w-0">
      <Button asChild size="sm" className="min-w-0 shrink rounded-r-none">
        <a
          href={url}
          target="_blank"
          rel="noreferrer"
          onClick={(event) => viewFile(event, { name, url, downloadUrl })}
        >
          {kind ? <ArtifactKindIcon kind={kind} /> : <FileIcon aria-hidden />}
          <span className="truncate">{name}</span>
        </a>
      </Button>
      <Button asChild size="sm" className="-ml-px rounded-l-none px-2">
        <a href={downloadUrl} download title="Herunterladen" aria-label={`${name} herunterladen`}>
          <DownloadIcon aria-hidden className="size-3.5" />
        </a>
      </Button>
    </span>
  );
}

/** The kind with which the viewer shows a file. File types whose preview needs the daemon are opened directly. */
function viewerKind(name: string): FileKind | undefined {
  const kind = fileKind(name);
  return kind && !SERVER_PREVIEW_KINDS.has(kind) ? kind : undefined;
}

/** Opens the file of a clicked link in the viewer, if that can show it. Otherwise the browser follows the link. */
export function viewFile(event: MouseEvent, file: { name: string; url: string; downloadUrl: string }): void {
  const { name: title, url, downloadUrl } = file;
  const kind = viewerKind(title);
  if (!kind || event.metaKey || event.ctrlKey) return;
  event.preventDefault();
  openViewer({ type: 'file', title, kind, url, downloadUrl });
}

/** A link written by an agent. An unsafe address is shown as plain text. */
export function ResultLink({ link: { title, url } }: { link: CardOf<'result'>['links'][number] }) {
  if (!isSafeLink(url)) {
    return <span className="self-center wrap-anywhere text-text-2">{title}</span>;
  }
  return (
    <Button asChild size="sm" className="min-w-0 max-w-72 shrink">
      <a
        href={url}
        target="_blank"
        rel="noreferrer"
        title={url}
        onClick={(event) => handleInAppLink(event, url)}
      >
        <span className="truncate">{title}</span>
        <ExternalLinkIcon aria-hidden className="size-3.5 text-text-3" />
      </a>
    </Button>
  );
}
