import { useLayoutEffect, useRef } from 'react';
import { formatBytes } from '../../client/format.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Chip } from '../../ui/display/chip.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { CircleAlertIcon, MicIcon } from '../../ui/icons.ts';
import { FileTypeIcon } from './file-type.tsx';
import type { AttachmentQueue, QueueItem } from './queue.ts';

const UNREADABLE = 'Nicht lesbar. Häng die Datei neu an, bei einem Ordner die Dateien darin.';

/** The files of a message that is still being written. */
export function UploadQueue({ queue: { list, retry, remove } }: { queue: AttachmentQueue }) {
  // Files that are being sent are already shown in their message.
  const here = list.filter(({ status }) => status !== 'sending');
  const chips = useRef<HTMLUListElement>(null);
  const newest = here.at(-1)?.key;
  useLayoutEffect(() => {
    if (newest) chips.current?.lastElementChild?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [newest]);
  if (here.length === 0) return null;
  // Two chips share the width of a phone, unless one needs the room for an error message.
  const shares = here.length === 2 && here.every(({ status }) => status !== 'error');
  return (
    <ul
      ref={chips}
      aria-label="Anhänge"
      // On touch screens the chips scroll sideways in one row; with a mouse they wrap into several rows.
      data-scrolls-sideways=""
      className="flex snap-x scroll-p-3 gap-2 overflow-auto p-3 pb-0 pointer-coarse:[scrollbar-width:none] pointer-fine:max-h-48 pointer-fine:flex-wrap"
    >
      {here.map((item) => (
        <li key={item.key} className={cx('flex snap-start', shares ? 'min-w-32' : 'flex-none')}>
          <Chip
            media={<Media item={item} />}
            title={item.voice ? 'Sprachmemo' : item.name}
            detail={<span aria-live="polite">{detailOf(item)}</span>}
            hint={item.error ?? item.attachment?.transcript ?? undefined}
            tone={item.status === 'error' ? 'blocked' : undefined}
            busy={item.status === 'loading'}
            action={
              item.status === 'error' &&
              item.canRetry && (
                <Button variant="link" onClick={() => retry(item.key)}>
                  Noch einmal
                </Button>
              )
            }
            onRemove={() => remove(item.key)}
            className="max-w-64"
          />
        </li>
      ))}
    </ul>
  );
}

function Media({ item: { status, preview, voice, name, mime } }: { item: QueueItem }) {
  if (preview && status !== 'error') return <img src={preview} alt="" />;
  if (status === 'loading' || status === 'waiting') return <Spinner />;
  if (status === 'error') return <CircleAlertIcon aria-hidden />;
  return voice ? <MicIcon aria-hidden /> : <FileTypeIcon name={name} mime={mime} />;
}

function detailOf({ status, error, voice, size, attachment, isKept, isTaken }: QueueItem): string {
  if (status === 'error') return error || UNREADABLE;
  if (status === 'waiting') {
    return isKept ? 'wartet auf die Verbindung' : 'wartet auf die Verbindung, lass die Seite offen';
  }
  if (status === 'loading') return voice ? 'wird abgeschrieben…' : 'lädt hoch…';
  if (!voice) return formatBytes(size);
  const words = attachment?.transcript ? `„${attachment.transcript}“` : 'ohne Abschrift';
  // Memos usually leave by themselves, so people would not notice that this one still waits for them.
  return isTaken ? words : `noch nicht gesendet · ${words}`;
}
