/*
 * Shows one picture of a list in a dialog and offers several ways to move to another. The caller
 * owns the index: keys, swipes, side buttons and thumbnails only report a wish through `onIndex`,
 * and the new picture appears when the caller renders again with the new `index`. The first three
 * go through `step`, which wraps around at both ends, while a thumbnail reports its own place. The
 * start of a touch lives in a ref between two events, because it changes nothing on the screen.
 */
import type { Attachment } from '@norv/shared/records/message';
import { Dialog } from 'radix-ui';
import { type KeyboardEvent, type MouseEvent, type ReactNode, type TouchEvent, useRef } from 'react';
import { api } from '../../client/api/index.ts';
import { formatBytes } from '../../client/format.ts';
import { cx } from '../../ui/cx.ts';
import { ChevronLeftIcon, ChevronRightIcon, DownloadIcon, ExternalLinkIcon, XIcon } from '../../ui/icons.ts';
import { PICTURE_BUTTON, PictureDialog } from '../../widgets/picture-dialog.tsx';
import { Picture } from './picture.tsx';

/** The distance of a swipe that changes the picture, in pixels. */
const SWIPE = 50;

export interface ImageLightboxProps {
  images: readonly Attachment[];
  /** The index of the shown picture. */
  index: number;
  /**
   * Receives a place that exists in `images`. Nothing moves until the caller passes it back as
   * `index`.
   */
  onIndex: (index: number) => void;
  onClose: () => void;
}

/** Shows the pictures of a message one at a time, each as large as the window allows. */
export function ImageLightbox({ images, index, onIndex, onClose }: ImageLightboxProps) {
  const touch = useRef<number>(null);
  const image = images[index];
  // An index outside the list, or an empty list, shows no dialog at all. Hooks must stay above
  // this return, because React needs the same ones in each render.
  if (!image) return null;
  const several = images.length > 1;
  // The length is added because `%` keeps the sign in JavaScript. With three pictures, a step back
  // from 0 gives (0 - 1 + 3) % 3 = 2, and a step on from 2 gives (2 + 1 + 3) % 3 = 0. A single
  // picture never reports a change.
  const step = (by: number) => several && onIndex((index + by + images.length) % images.length);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'ArrowLeft') step(-1);
    if (event.key === 'ArrowRight') step(1);
  }

  function onTouchEnd({ changedTouches }: TouchEvent): void {
    // A lifted finger is no longer in `touches`, only in `changedTouches`.
    const end = changedTouches[0];
    // Without a valid start the way is 0, which stays below the limit, so the end of a zoom
    // doesn't change the picture.
    const way = touch.current === null || !end ? 0 : end.clientX - touch.current;
    touch.current = null;
    // The picture follows the finger: from 300 to 220 the way is -80, which shows the next one. A
    // way of exactly 50 does nothing.
    if (Math.abs(way) > SWIPE) step(way < 0 ? 1 : -1);
  }

  function closeBesideImage(event: MouseEvent): void {
    // Clicks on the picture and on the side buttons bubble up to this area too. Only a click on
    // the empty space has the area itself as its target, so the others don't close the dialog.
    if (event.target === event.currentTarget) onClose();
  }

  return (
    <PictureDialog onClose={onClose} aria-describedby={undefined} onKeyDown={onKeyDown}>
      <header className="flex items-center gap-1 py-2 pr-2 pl-4 max-xs:flex-wrap max-xs:justify-end">
        <Dialog.Title className="min-w-0 truncate text-ui font-medium max-xs:flex-1">
          {image.name}
        </Dialog.Title>
        <span className="mr-auto flex-none max-xs:basis-1/2 max-xs:text-right pl-2 text-label tabular-nums opacity-70">
          {formatBytes(image.size)}
          {several && ` · ${index + 1} / ${images.length}`}
        </span>
        <a
          href={api.attachmentUrl(image.id)}
          target="_blank"
          rel="noreferrer"
          aria-label="In neuem Tab öffnen"
          title="In neuem Tab öffnen"
          className={PICTURE_BUTTON}
        >
          <ExternalLinkIcon aria-hidden />
        </a>
        <a
          href={api.attachmentUrl(image.id, true)}
          download={image.name}
          aria-label="Herunterladen"
          title="Herunterladen"
          className={PICTURE_BUTTON}
        >
          <DownloadIcon aria-hidden />
        </a>
        <Dialog.Close aria-label="Schließen" title="Schließen (Esc)" className={PICTURE_BUTTON}>
          <XIcon aria-hidden />
        </Dialog.Close>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div
        className="relative flex min-h-0 flex-1 items-center justify-center px-2 pb-2 md:px-16"
        onClick={closeBesideImage}
        onTouchStart={({ touches }) => {
          // Two fingers zoom, so only one finger can swipe.
          touch.current = touches.length === 1 ? (touches[0]?.clientX ?? null) : null;
        }}
        onTouchEnd={onTouchEnd}
      >
        <img
          key={image.id}
          src={api.attachmentUrl(image.id)}
          alt={image.name}
          draggable={false}
          className="max-h-full max-w-full object-contain"
        />
        {several && (
          <>
            <SideButton label="Vorheriges Bild" className="left-3" onClick={() => step(-1)}>
              <ChevronLeftIcon aria-hidden />
            </SideButton>
            <SideButton label="Nächstes Bild" className="right-3" onClick={() => step(1)}>
              <ChevronRightIcon aria-hidden />
            </SideButton>
          </>
        )}
      </div>
      {several && <Strip images={images} index={index} onIndex={onIndex} />}
    </PictureDialog>
  );
}

interface SideButtonProps {
  label: string;
  className: string;
  onClick: () => void;
  children: ReactNode;
}

/**
 * Hidden in narrow windows, where swipes and the thumbnails do the same. The label is needed
 * because the children are icons that screen readers skip.
 */
function SideButton({ label, className, onClick, children }: SideButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      className={cx(
        'absolute top-1/2 hidden size-10 -translate-y-1/2 place-items-center rounded-full bg-[white]/15 hover:bg-[white]/25 md:grid',
        className,
      )}
    >
      {children}
    </button>
  );
}

/**
 * Thumbnails load the same addresses as the large picture, but through `Picture`, so a long row
 * doesn't request everything at once. The safe centering keeps the first ones reachable when the
 * row overflows.
 */
function Strip({ images, index, onIndex }: Pick<ImageLightboxProps, 'images' | 'index' | 'onIndex'>) {
  return (
    <div data-scrolls-sideways="" className="flex justify-center-safe gap-2 overflow-x-auto px-4 pt-1 pb-4">
      {images.map((image, place) => (
        <button
          key={image.id}
          type="button"
          aria-label={`Bild ${place + 1}`}
          aria-current={place === index}
          onClick={() => onIndex(place)}
          className={cx(
            'size-12 flex-none overflow-hidden rounded-small transition-opacity',
            place === index ? 'ring-2 ring-[white]' : 'opacity-50 hover:opacity-80',
          )}
        >
          <Picture url={api.attachmentUrl(image.id)} className="size-full object-cover" />
        </button>
      ))}
    </div>
  );
}
