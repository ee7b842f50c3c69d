/*
 * Lists the files of a chat as links, at first at most eight, with a button that reveals the rest.
 * A plain click opens files of a known kind in the viewer; otherwise the link itself leads to the
 * attachment. Each row is compared with the full list, so versions still hidden behind the button
 * count too.
 */
import type { Attachment, Message } from '@norv/shared/records/message';
import { type MouseEvent, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { fileKind } from '../../client/files.ts';
import { formatBytes, formatShortDate, formatShortDateTime } from '../../client/format.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { FileIcon } from '../../ui/icons.ts';
import { ArtifactKindIcon } from '../../widgets/records/artifacts.tsx';
import { type FileVersion, fileVersion, listedFiles } from './versions.ts';

const LISTED = 8;

/** The files of a chat that agents work on, the newest first. */
export function RecentFiles({ messages }: { messages: readonly Message[] }) {
  const [all, setAll] = useState(false);
  const files = listedFiles(messages);
  if (files.length === 0) return null;
  // With 11 files, 3 are hidden and 8 listed; with 5, the negative difference becomes 0 and the
  // button is left out.
  const hidden = all ? 0 : Math.max(0, files.length - LISTED);
  return (
    <div className="-mx-2">
      <ul>
        {files.slice(0, files.length - hidden).map((file) => (
          <Row key={file.id} file={file} {...fileVersion(file, files)} />
        ))}
      </ul>
      {hidden > 0 && (
        <button
          type="button"
          onClick={() => setAll(true)}
          className="min-h-8 rounded-control px-2 text-label font-medium text-text-3 hover:text-text"
        >
          +{hidden} weitere
        </button>
      )}
    </div>
  );
}

/**
 * Files with other versions show the time as well as the date, so that versions from the same day
 * can be told apart.
 */
function Row({ file, hasOthers, isNewest }: { file: Attachment } & FileVersion) {
  const { id, name, mime, size, created } = file;
  const kind = fileKind(name, mime);
  const url = api.attachmentUrl(id);

  function open(event: MouseEvent): void {
    // Returning before `preventDefault` leaves the click to the browser, which follows the link.
    // That covers files without a viewer kind and clicks with Cmd or Ctrl held, which people use
    // to open a new tab.
    if (!kind || event.metaKey || event.ctrlKey) return;
    event.preventDefault();
    const downloadUrl = api.attachmentUrl(id, true);
    openViewer({
      type: 'file',
      title: name,
      kind,
      url,
      downloadUrl,
      subtitle: formatBytes(size),
      attachmentId: id,
    });
  }

  return (
    <li>
      <a
        href={url}
        target="_blank"
        rel="noreferrer"
        onClick={open}
        className="flex min-h-8 items-center gap-2 rounded-control px-2 text-ui hover:bg-quiet [&>.lucide]:text-text-3"
      >
        {kind ? <ArtifactKindIcon kind={kind} /> : <FileIcon aria-hidden />}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        <span className="flex-none text-label text-text-3">
          {hasOthers ? formatShortDateTime(created) : formatShortDate(created)}
          {/* Colleagues may have saved a newer one in another chat or in the project. */}
          {hasOthers && isNewest && ' · neueste hier'}
        </span>
      </a>
    </li>
  );
}
