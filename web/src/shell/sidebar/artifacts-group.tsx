/*
 * Lists live artifacts in the sidebar, with a link to all artifacts below them. The summaries come
 * from the store, are sorted and cut by listedArtifacts, and each becomes a row. A row derives its
 * freshness from the summary and the current time, and that one value decides the tooltip, the
 * colour and pulse of the dot, and the text at the end. Opening a row sets the viewer, which in
 * turn marks the row as active.
 */
import type { LiveSummary } from '@norv/shared/records/live';
import { useMemo } from 'react';
import { formatRelative } from '../../client/format.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import type { Route } from '../../client/router.ts';
import { emptyMap, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { EllipsisIcon, LayoutTemplateIcon, PinIcon } from '../../ui/icons.ts';
import { SidebarGroup, SidebarItem, useSidebar } from '../../ui/layout/sidebar.tsx';
import {
  FRESHNESS_LABELS,
  FRESHNESS_TONES,
  freshPulse,
  liveFreshness,
  sortLiveArtifacts,
  useNow30s,
} from '../../widgets/records/live.ts';
import { ArtifactContextMenu, ArtifactMenu } from '../../work/artifacts/actions/artifact-menu.tsx';
import { SidebarLink, useLeaveSidebar } from './link.tsx';

/**
 * A limit for the list as a whole, which pinned artifacts may exceed.
 */
const SIDEBAR_LIVE_LIMIT = 5;

/** The live artifacts. */
export function SidebarArtifacts({ route, folded }: { route: Route; folded?: boolean }) {
  // The shared empty map keeps the same identity between renders, so the memo below is not
  // recomputed while nothing is loaded.
  const summaries = useAppStore(({ liveArtifacts }) => liveArtifacts ?? emptyMap);
  const live = useMemo(() => listedArtifacts(Object.values(summaries)), [summaries]);
  // Folding removes only the rows. The heading and the style of the link still depend on live, so
  // they do not change with it.
  const rows = folded ? [] : live;
  return (
    <SidebarGroup label={live.length > 0 ? 'Live' : 'Artefakte'}>
      {rows.map((summary) => (
        <SidebarLiveArtifactRow key={summary.artifactId} summary={summary} />
      ))}
      <SidebarLink
        to={{ section: 'artifacts' }}
        label="Alle Artefakte"
        icon={<LayoutTemplateIcon aria-hidden />}
        active={route.section === 'artifacts'}
        className={live.length > 0 ? '[&>.ui-side-item]:text-text-3' : undefined}
      />
    </SidebarGroup>
  );
}

/** The artifacts to list: all pinned ones, and the latest others up to the limit. */
export function listedArtifacts(summaries: readonly LiveSummary[]): LiveSummary[] {
  const sorted = sortLiveArtifacts(summaries);
  // Counting is enough only because the sorted list is expected to start with the pinned
  // artifacts. If the sort order changed, the slice below could cut off a pinned one.
  const pinned = sorted.filter((summary) => summary.pinned).length;
  // With 2 pinned and 6 others, max(2, 5) keeps 5 rows: both pinned and 3 others. With 7 pinned it
  // keeps those 7 and no others. A shorter list is returned whole.
  return sorted.slice(0, Math.max(pinned, SIDEBAR_LIVE_LIMIT));
}

function SidebarLiveArtifactRow({ summary }: { summary: LiveSummary }) {
  // One time value serves freshness, pulse and relative time, so that they agree within a render.
  const now = useNow30s();
  const leave = useLeaveSidebar();
  // Selects a boolean, so opening another artifact changes the value only for the rows that gain
  // or lose the mark.
  const active = useAppStore(({ viewer }) => viewer?.type === 'artifact' && viewer.id === summary.artifactId);
  const { title, updated, pinned } = summary;
  // An error or an overdue artifact shows that word at the end of the row instead of its age.
  // Otherwise the age appears, or a dash if there has been no update.
  const freshness = liveFreshness(summary, now);
  const label = FRESHNESS_LABELS[freshness];
  const sidebar = useSidebar();
  // Shared by the context menu and the menu button, so both act on the same target with the same
  // options. The live flags are constants because the rows come only from the live summaries.
  const menu = {
    target: { artifactId: summary.artifactId, title, pinned, live: true, liveOff: false },
    // Does nothing where there is no sidebar context.
    onOpen: () => sidebar?.closeSheet(),
  };
  return (
    <SidebarItem
      menu={(trigger) => <ArtifactContextMenu {...menu} trigger={trigger} />}
      action={
        <ArtifactMenu
          {...menu}
          trigger={
            <IconButton label={`Menü für ${title}`} tooltip={false} size="sm">
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        />
      }
      label={title}
      title={`${title} — ${label}`}
      active={active}
      icon={
        // A new key mounts a new dot, whose animation starts again.
        <StatusDot
          key={updated}
          tone={FRESHNESS_TONES[freshness]}
          pulse={freshPulse(freshness, updated, now)}
        />
      }
      onClick={() => leave(() => openViewer({ type: 'artifact', id: summary.artifactId }))}
      trailing={
        <>
          {pinned && <PinIcon aria-hidden className="size-3 opacity-60" />}
          {freshness === 'error'
            ? 'Fehler'
            : freshness === 'overdue'
              ? label
              : updated
                ? formatRelative(updated, now)
                : '—'}
        </>
      }
    />
  );
}
