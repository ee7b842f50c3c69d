/*
 * Draws one gallery card: a thumbnail or an icon, the title that opens the artifact, its agent,
 * its last change and its menu. The data comes from the listed artifact, the record in the store
 * and the live summary, which are merged before anything is drawn. The same merged values feed the
 * menu's target. For live artifacts, a badge rates the summary against the time passed down by the
 * gallery.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import { memo } from 'react';
import { ArtifactFrame } from '../../../cards/artifacts/artifact-frame.tsx';
import { api } from '../../../client/api/index.ts';
import { formatDateTime, formatRelative } from '../../../client/format.ts';
import { openViewer } from '../../../client/loading/loaders.ts';
import { selectAgent } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { IconButton } from '../../../ui/controls/button.tsx';
import { StatusDot } from '../../../ui/display/badge.tsx';
import { EllipsisIcon, PinIcon } from '../../../ui/icons.ts';
import { ArtifactKindIcon, artifactKindLabels } from '../../../widgets/records/artifacts.tsx';
import {
  FRESHNESS_LABELS,
  FRESHNESS_TONES,
  freshPulse,
  liveFreshness,
} from '../../../widgets/records/live.ts';
import { ArtifactMenu } from '../actions/artifact-menu.tsx';
import { useLiveThumbnailSlot } from '../slots.ts';

export interface ArtifactGalleryCardProps {
  /** The artifact as it was listed. The store may have a newer version. */
  artifact: Artifact;
  /**
   * The current time, shared by all cards. A new value passes the memo and refreshes the relative
   * times and the badge.
   */
  now: number;
}

/** One artifact of the gallery. Events of other artifacts don't render it again. */
export const ArtifactGalleryCard = memo(function ArtifactGalleryCard({
  artifact: listed,
  now,
}: ArtifactGalleryCardProps) {
  const { id } = listed;
  const stored = useAppStore(({ artifacts }) => artifacts[id]);
  const summary = useAppStore(({ liveArtifacts }) => liveArtifacts?.[id]);
  // The store wins on equal times, and the listed version wins if the store's is older. The times
  // are compared as text, so both must have the same sortable format.
  const artifact = stored && stored.updated >= listed.updated ? stored : listed;
  const { title, kind, version } = artifact;
  // The agent named by the live summary comes first, then the maintainer, then the artifact's own
  // agent id. If the store has no such agent, the card says that it is gone.
  const agentId = summary?.agentId ?? artifact.maintainerId ?? artifact.agentId;
  const agent = useAppStore((state) => selectAgent(state, agentId));
  const slot = useLiveThumbnailSlot();
  // Either source is enough. A record can be marked live without a summary in the store, and the
  // badge then has no freshness to show.
  const live = summary !== undefined || artifact.live === true;
  // Takes the later of the two times. The empty string for a missing summary sorts first, so it
  // can't win. With 10:00 for the artifact and 12:00 for its data, the card shows 12:00.
  const updated = [artifact.updated, summary?.updated ?? ''].sort().at(-1) ?? '';
  // The title button's click area stretches to the nearest positioned ancestor, which must remain
  // this element; a positioned wrapper in between would shrink it. The menu is positioned too and
  // comes later, so it lies above that area and stays clickable. The thumbnail is inert, which
  // keeps the focus and clicks out of its frame.
  return (
    <li className="ui-reveals relative flex flex-col overflow-hidden rounded-card border border-line bg-raised hover:border-line-strong has-aria-expanded:border-line-strong">
      <div ref={slot.ref} className="relative h-40 overflow-hidden border-b border-line bg-quiet">
        {slot.show ? (
          <div inert className="size-full">
            <ArtifactFrame
              compact
              kind={kind}
              url={api.artifactUrl(id, { version })}
              title={title}
              dataUpdated={summary?.updated}
            />
          </div>
        ) : (
          <div className="grid size-full place-items-center text-text-3 [&>.lucide]:size-7">
            <ArtifactKindIcon kind={kind} />
          </div>
        )}
        {live && <LiveBadge summary={summary} now={now} />}
      </div>
      <div className="grid gap-1 py-2.5 pr-11 pl-3">
        <button
          type="button"
          aria-label={`„${title}“ öffnen`}
          onClick={() => openViewer({ type: 'artifact', id })}
          // The button's area covers the whole card.
          className="flex min-w-0 items-center gap-1.5 text-left text-head font-medium outline-none after:absolute after:inset-0 after:rounded-card focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-focus"
        >
          <span className="truncate">{title}</span>
          {summary?.pinned && (
            <span role="img" aria-label="angeheftet" className="flex-none text-text-3">
              <PinIcon aria-hidden className="size-3.5" />
            </span>
          )}
        </button>
        <p className="flex min-w-0 items-center gap-1.5 text-label text-text-3">
          {agent && <AgentAvatar agent={agent} size="xs" status={false} />}
          <span className="truncate">
            {agent?.name ?? 'Agent'}
            {agent ? live && ' pflegt' : ' nicht mehr da'}
          </span>
          <span className="flex-none">
            · <time title={formatDateTime(updated)}>{formatRelative(updated, now)}</time>
            <span className="max-lg:hidden"> · {artifactKindLabels[kind]}</span>
          </span>
        </p>
      </div>
      <span className="ui-reveal absolute right-1.5 bottom-2.5">
        <ArtifactMenu
          target={{
            artifactId: id,
            title,
            pinned: summary?.pinned ?? artifact.pinned ?? false,
            live,
            liveOff: artifact.liveOff ?? false,
          }}
          trigger={
            <IconButton label={`Menü für ${title}`} tooltip={false} size="sm">
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        />
      </span>
    </li>
  );
});

/**
 * Without a summary, the badge reads just "Live", with a sleeping dot that doesn't pulse.
 */
function LiveBadge({
  summary,
  now,
}: {
  summary: (Parameters<typeof liveFreshness>[0] & { updated: string | null }) | undefined;
  now: number;
}) {
  // Derived at each render, so the rating can change as time passes, without any new data.
  const freshness = summary && liveFreshness(summary, now);
  const label = freshness && FRESHNESS_LABELS[freshness];
  // Fresh data adds nothing to the visible text, only to the tooltip; other ratings are written
  // after "Live". The dot's key is the time of the data, so new data mounts a new dot and its
  // animation can start over.
  return (
    <span
      title={label ?? 'Live'}
      className="absolute bottom-2 left-2 flex items-center gap-1.5 rounded-control border border-line bg-raised px-2 py-0.5 text-label font-medium text-text"
    >
      <StatusDot
        key={summary?.updated}
        tone={freshness ? FRESHNESS_TONES[freshness] : 'sleeping'}
        pulse={freshness ? freshPulse(freshness, summary.updated, now) : false}
      />
      Live{freshness && freshness !== 'fresh' && ` · ${label}`}
    </span>
  );
}
