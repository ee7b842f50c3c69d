/*
 * Shows the attachments of a message, sorted into groups that each have their own kind of display.
 * AttachmentList splits them by kind, and plain files once more by MIME type, then hands each
 * group to a component. The alignment passes down from there: it decides the layout of pictures
 * and files, and whether pictures carry a download link. The state kept here is the index of the
 * enlarged picture, which Images shares with the lightbox.
 */
import type { Attachment } from '@norv/shared/records/message';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatBytes } from '../../client/format.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { cx } from '../../ui/cx.ts';
import { DownloadIcon } from '../../ui/icons.ts';
import { FileChip } from './file-chip.tsx';
import { Picture } from './picture.tsx';
import { DownloadLink } from './plain-file-chip.tsx';

/**
 * The dynamic imports let the player and the lightbox load separately from the list, which itself
 * needs neither for a message without memos or enlarged pictures.
 */
const VoiceMemoPlayer = lazyView(async () => (await import('./voice-memo-player.tsx')).VoiceMemoPlayer);
const ImageLightbox = lazyView(async () => (await import('./image-lightbox.tsx')).ImageLightbox);

export interface AttachmentListProps {
  attachments: readonly Attachment[];
  /** Use "end" for the person's own messages. */
  align?: 'start' | 'end';
}

/** The attachments of a message: pictures first, then voice memos, audio and video, then all other files. */
export function AttachmentList({ attachments, align = 'end' }: AttachmentListProps) {
  // Filtering keeps the original order within each group. The kind is asked before the MIME type,
  // so a voice memo goes to its own player although its type may be audio as well.
  const images = attachments.filter(({ kind }) => kind === 'image');
  const memos = attachments.filter(({ kind }) => kind === 'voice');
  const files = attachments.filter(({ kind }) => kind === 'file');
  const media = files.filter(isPlayable);
  // The exact complement of the media, so each file appears once: audio/mpeg gets a player,
  // application/pdf a chip.
  const others = files.filter((file) => !isPlayable(file));
  if (attachments.length === 0) return null;
  // Files at the end wrap as chips towards the right edge. At the start they fill a grid with
  // columns of at least 16rem, or the full width where less room is available. In 50rem, three
  // columns fit, as they take 49rem with their gaps.
  return (
    <div className={cx('flex w-full min-w-0 flex-col gap-2', align === 'end' ? 'items-end' : 'items-start')}>
      {images.length > 0 && <Images images={images} align={align} />}
      {memos.map((memo) => (
        <VoiceMemoPlayer key={memo.id} attachment={memo} />
      ))}
      {media.map((file) => (
        <Media key={file.id} attachment={file} />
      ))}
      {others.length > 0 && (
        <div
          className={
            align === 'end'
              ? 'flex max-w-full flex-wrap justify-end gap-2'
              : 'grid w-full grid-cols-[repeat(auto-fill,minmax(min(16rem,100%),1fr))] gap-2 *:max-w-none'
          }
        >
          {others.map((file) => (
            <FileChip key={file.id} attachment={file} large={align === 'start'} />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Needs the slash after the type. An empty MIME type doesn't match, so such a file becomes a chip.
 */
function isPlayable({ mime }: Attachment): boolean {
  return /^(audio|video)\//.test(mime);
}

function Images({ images, align }: { images: readonly Attachment[]; align: 'start' | 'end' }) {
  // Position of the enlarged picture in `images`, or null while the lightbox is closed. Compare it
  // with null, not by truthiness, because the first picture has index 0.
  const [shown, setShown] = useState<number | null>(null);
  const single = images.length === 1;
  const wide = align === 'start';
  // The download link lies beside the picture's button and not inside it, because HTML forbids a
  // link within a button. From the md breakpoint on, it appears on hover or keyboard focus; below
  // that it is always visible. The lightbox moves between pictures by setting the same index that
  // the buttons set.
  return (
    <div
      className={cx(
        'grid gap-1.5',
        wide || single ? 'max-w-[min(32rem,100%)]' : 'max-w-80',
        single ? 'w-fit justify-items-start' : 'w-full grid-cols-2',
      )}
    >
      {images.map((image, index) => (
        <div key={image.id} className="group relative min-w-0">
          <button
            type="button"
            title={image.name}
            aria-label={`${image.name} groß anzeigen`}
            onClick={() => setShown(index)}
            className="block w-full overflow-hidden rounded-card border border-line bg-quiet"
          >
            <Picture
              url={api.attachmentUrl(image.id)}
              // The height is fixed, so that the page does not shift when the picture has loaded.
              className={
                single
                  ? 'h-56 max-w-full min-w-32 object-scale-down md:h-72'
                  : 'aspect-square w-full object-cover'
              }
            />
          </button>
          {wide && (
            <a
              href={api.attachmentUrl(image.id, true)}
              download={image.name}
              aria-label={`${image.name} herunterladen`}
              title="Herunterladen"
              className="absolute top-2 right-2 grid size-8 place-items-center rounded-full bg-raised/90 text-text shadow-raised transition-opacity focus-visible:opacity-100 md:opacity-0 md:group-hover:opacity-100"
            >
              <DownloadIcon aria-hidden />
            </a>
          )}
        </div>
      ))}
      {shown !== null && (
        <OverlayBoundary>
          <ImageLightbox images={images} index={shown} onIndex={setShown} onClose={() => setShown(null)} />
        </OverlayBoundary>
      )}
    </div>
  );
}

function Media({ attachment: { id, name, mime, size } }: { attachment: Attachment }) {
  const url = api.attachmentUrl(id);
  // With `preload="metadata"`, the browser is asked to fetch little more than length and
  // dimensions before playback. The fixed aspect ratio reserves the room for a video until these
  // are known.
  return (
    <figure className="w-full max-w-lg">
      {mime.startsWith('video/') ? (
        // biome-ignore lint/a11y/useMediaCaption: nobody has written any for it
        <video
          src={url}
          controls
          preload="metadata"
          className="aspect-video w-full rounded-card bg-[black]"
        />
      ) : (
        // biome-ignore lint/a11y/useMediaCaption: the same
        <audio src={url} controls preload="metadata" className="w-full" />
      )}
      <figcaption className="mt-1 flex items-center gap-1 text-label text-text-3">
        <span className="truncate">
          {name} · {formatBytes(size)}
        </span>
        <DownloadLink url={api.attachmentUrl(id, true)} name={name} label="Herunterladen" />
      </figcaption>
    </figure>
  );
}
