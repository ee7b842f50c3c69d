import type { CardOf } from '@norv/shared/records/cards';
import type { MouseEvent } from 'react';
import { api } from '../../client/api/index.ts';
import { fileKind, SERVER_PREVIEW_KINDS } from '../../client/files.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { Button } from '../../ui/controls/button.tsx';
import { DownloadIcon, ExternalLinkIcon, FileIcon } from '../../ui/icons.ts';
import { handleInAppLink, isSafeLink } from '../../widgets/links.ts';
import { ArtifactKindIcon } from '../../widgets/records/artifacts.tsx';

export interface ResultFileProps {
  taskId: string;
  file: CardOf<'result'>['files'][number];
}

/** A file of a result, with buttons to view and to download it. */
export function ResultFile({ taskId, file: { name, path } }: ResultFileProps) {
  const url = api.taskFileUrl(taskId, path);
  const downloadUrl = api.taskFileUrl(taskId, path, true);
  const known = fileKind(name);
  // File types whose preview needs the daemon are opened directly.
  const kind = known && !SERVER_PREVIEW_KINDS.has(known) ? known : undefined;

  function open(event: MouseEvent): void {
    if (!kind || event.metaKey || event.ctrlKey) return;
    event.preventDefault();
    openViewer({ type: 'file', title: name, kind, url, downloadUrl });
  }

  return (
    <span className="flex max-w-full min-w-0">
      <Button asChild size="sm" className="min-w-0 shrink rounded-r-none">
        <a href={url} target="_blank" rel="noreferrer" onClick={open}>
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
