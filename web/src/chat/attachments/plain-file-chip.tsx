/*
 * Turns an attachment into a chip that links to the file and has a separate download link. The
 * file's kind decides what a click does: with a kind, a plain click opens the side viewer, and
 * otherwise the link works as usual. Callers that know more, such as a page count or a thumbnail,
 * pass it in as `count` and `media`.
 */
import type { Attachment } from '@norv/shared/records/message';
import type { MouseEvent, ReactNode } from 'react';
import { api } from '../../client/api/index.ts';
import { fileKind } from '../../client/files.ts';
import { formatBytes } from '../../client/format.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { Chip } from '../../ui/display/chip.tsx';
import { DownloadIcon } from '../../ui/icons.ts';
import { FileTypeIcon, fileExtension, fileTypeLabel } from './file-type.tsx';

export interface PlainFileChipProps {
  attachment: Attachment;
  large?: boolean | undefined;
  /** Shown in place of the icon or extension. */
  media?: ReactNode;
  /** The number of pages or similar, such as "12 Seiten". */
  count?: string | undefined;
}

/** A file chip made only from the attachment's own data, without any request. */
export function PlainFileChip({ attachment, large, media, count }: PlainFileChipProps) {
  const { id, name, mime, size } = attachment;
  const kind = fileKind(name, mime);
  // Empty for a name like "plan.numbers", because more than five characters don't count. A large
  // chip then shows the icon, and a small one leaves the extension out of its details.
  const extension = fileExtension(name);
  const url = api.attachmentUrl(id);
  const downloadUrl = api.attachmentUrl(id, true);

  function open(event: MouseEvent): void {
    // Clicks with Cmd or Ctrl stay with the browser, so the person can still open the file in a
    // tab.
    if (!kind || event.metaKey || event.ctrlKey) return;
    // Otherwise the browser would follow the link in addition to the viewer.
    event.preventDefault();
    const subtitle = formatBytes(size);
    openViewer({ type: 'file', title: name, kind, url, downloadUrl, subtitle, attachmentId: id });
  }

  return (
    <Chip
      media={
        media ??
        (large && extension ? (
          <span className="font-mono text-[0.625rem] font-medium">{extension}</span>
        ) : (
          <FileTypeIcon name={name} mime={mime} />
        ))
      }
      title={name}
      detail={[large ? fileTypeLabel(name, mime) : extension, count, formatBytes(size)]
        .filter(Boolean)
        .join(' · ')}
      href={url}
      newTab
      verb={kind ? 'ansehen' : 'öffnen'}
      hint={name}
      onClick={open}
      action={<DownloadLink url={downloadUrl} name={name} label="Herunterladen" className="mr-1.5" />}
    />
  );
}

export interface DownloadLinkProps {
  url: string;
  name: string;
  label: string;
  className?: string;
}

/** A link that downloads a file under its own name. */
export function DownloadLink({ url, name, label, className = '' }: DownloadLinkProps) {
  // The invisible `after` layer makes the clickable area larger than the visible square, and needs
  // `relative` on the link.
  return (
    <a
      href={url}
      download={name}
      aria-label={label}
      title="Herunterladen"
      className={`relative grid size-7 flex-none place-items-center rounded-small text-text-3 after:absolute after:-inset-1.5 hover:bg-quiet hover:text-text ${className}`}
    >
      <DownloadIcon aria-hidden />
    </a>
  );
}
