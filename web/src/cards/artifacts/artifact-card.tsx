/*
 * Shows one version of an artifact as a chat card with a preview, status badges and actions. The
 * card's own data fixes the artifact, kind and version, while the store supplies what can change
 * later: title, newest version, live state, pin and deletion. Deletion overrides the rest: it
 * replaces the preview with a text, disables opening and removes the links and the menu. Otherwise
 * the preview slot decides between a running thumbnail and a plain icon.
 */
import { api } from '../../client/api/index.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { DownloadIcon, EllipsisIcon, ExternalLinkIcon } from '../../ui/icons.ts';
import { ArtifactKindIcon, artifactKindLabels } from '../../widgets/records/artifacts.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { ArtifactMenu } from '../../work/artifacts/actions/artifact-menu.tsx';
import { useLiveThumbnailSlot } from '../../work/artifacts/slots.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { TaskButton } from '../task-button.tsx';
import { ArtifactFrame } from './artifact-frame.tsx';
import { newestVersion } from './versions.ts';

/** One version of an artifact. Each version has its own card. */
export function ArtifactCard({ message, card }: MessageCardProps<'artifact'>) {
  const { artifactId, kind, version, change, taskId } = card;
  // Can be undefined for an artifact that the store does not hold; the title and the `liveOff`
  // flag then come from the card.
  const record = useAppStore(({ artifacts }) => artifacts[artifactId]);
  // Used only for the badges. A card for version 2 with 3 as the newest shows "v2" and "ältere
  // Fassung"; a card for version 1 shows no number, but still the second badge once a newer
  // version exists.
  const newest = useAppStore((state) => newestVersion(state, message.chatId, artifactId));
  // Until the store has its live artifacts, the card's own flag decides. After that only
  // membership counts, so a card saved with `live: true` loses its badge when the artifact is no
  // longer in the map.
  const live = useAppStore(({ liveArtifacts }) =>
    liveArtifacts ? artifactId in liveArtifacts : card.live === true,
  );
  // Either source is enough: a card can already carry the deletion, or the store can record it
  // while the card is on screen.
  const deleted = useAppStore(({ deletedArtifacts }) => card.deleted || artifactId in deletedArtifacts);
  const pinned = useAppStore(({ liveArtifacts }) => liveArtifacts?.[artifactId]?.pinned ?? false);
  // Passed to the thumbnail, which loads its page again once this value has stopped changing for a
  // while. It is undefined for artifacts that are not live, and the frame then falls back to
  // `null`.
  const dataUpdated = useAppStore(({ liveArtifacts }) => liveArtifacts?.[artifactId]?.updated);
  // `slot.ref` must stay on the preview box that is always rendered, not on the frame, which
  // exists only while `slot.show` is true.
  const slot = useLiveThumbnailSlot();
  const title = record?.title ?? card.title;
  // Bound to this card's version, so that an older card keeps previewing and linking its own state
  // instead of the newest one.
  const url = api.artifactUrl(artifactId, { version });
  const open = () => openViewer({ type: 'artifact', id: artifactId, version });
  return (
    <CardFrame
      flush
      icon={<ArtifactKindIcon kind={kind} />}
      header={
        <>
          {artifactKindLabels[kind]} · <span className="font-medium text-text">{title}</span>
        </>
      }
      trailing={
        <>
          {deleted ? (
            <ToneBadge>gelöscht</ToneBadge>
          ) : (
            live && (
              <ToneBadge tone="working" title="Daten aktualisieren sich laufend">
                Live
              </ToneBadge>
            )
          )}
          {version > 1 && <ToneBadge>v{version}</ToneBadge>}
          {newest > version && <ToneBadge title={`Neueste Fassung: v${newest}`}>ältere Fassung</ToneBadge>}
        </>
      }
      footer={
        <>
          <Button size="sm" disabled={deleted} onClick={open}>
            Öffnen
          </Button>
          {!deleted && (
            <>
              <Button asChild size="sm" variant="ghost">
                <a href={url} target="_blank" rel="noreferrer">
                  <ExternalLinkIcon aria-hidden />
                  Neuer Tab
                </a>
              </Button>
              <Button asChild size="sm" variant="ghost" className="px-2">
                <a
                  href={api.artifactUrl(artifactId, { version, download: true })}
                  download
                  title="Herunterladen"
                  aria-label={`${title} herunterladen`}
                >
                  <DownloadIcon aria-hidden />
                </a>
              </Button>
            </>
          )}
          {taskId && <TaskButton taskId={taskId} className="ml-auto" />}
          {!deleted && (
            <ArtifactMenu
              target={{
                artifactId,
                title,
                pinned,
                live,
                liveOff: record ? record.liveOff === true : card.live === false,
              }}
              omit={['tab', 'download']}
              trigger={
                <IconButton label="Mehr" size="sm" className={taskId ? undefined : 'ml-auto'}>
                  <EllipsisIcon aria-hidden />
                </IconButton>
              }
            />
          )}
        </>
      }
    >
      {change && <p className="border-b border-line px-3.5 py-2.5 text-text-2">{change}</p>}
      <div ref={slot.ref} className="group relative h-56 overflow-hidden">
        {deleted ? (
          <p className="grid size-full place-items-center text-text-3">Dieses Artefakt wurde gelöscht.</p>
        ) : (
          <>
            {slot.show ? (
              <div inert className="size-full">
                <ArtifactFrame compact kind={kind} url={url} title={title} dataUpdated={dataUpdated} />
              </div>
            ) : (
              <div className="grid size-full place-items-center bg-quiet text-text-3 [&>.lucide]:size-7">
                <ArtifactKindIcon kind={kind} />
              </div>
            )}
            <button
              type="button"
              title="Öffnen"
              aria-label={`${title} öffnen`}
              onClick={open}
              className="absolute inset-0 -outline-offset-2"
            >
              <span className="absolute right-2.5 bottom-2.5 rounded-control border border-line bg-raised px-2.5 py-1 text-label font-medium opacity-0 shadow-raised transition-opacity group-hover:opacity-100 group-focus-within:opacity-100">
                Öffnen
              </span>
            </button>
          </>
        )}
      </div>
    </CardFrame>
  );
}
