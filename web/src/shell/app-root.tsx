import { memo, Suspense, useCallback, useEffect, useState } from 'react';
import { NewRoundDialogHost } from '../chat/rounds/new-round-dialog-host.tsx';
import type { Route, Section } from '../client/router.ts';
import { useAppStore } from '../client/store.ts';
import { useSharedValue } from '../ui/shared-value.ts';
import { SidebarFrame } from '../ui/sidebar.tsx';
import { ArtifactDialogHost } from '../work/artifacts/actions/artifact-dialog-host.tsx';
import { ArtifactPanelHost } from '../work/artifacts/panel/artifact-panel-host.tsx';
import { ProjectDialogHost } from '../work/projects/project-dialog-host.tsx';
import { Connection, Unreachable } from './connection.tsx';
import { pageCovered } from './covered.ts';
import { lazyView } from './lazy-view.tsx';
import { Loading } from './loading.tsx';
import { MobileNav } from './mobile-nav.tsx';
import { PaletteHost } from './palette/palette-host.tsx';
import { SectionScreen } from './sections.tsx';
import { SettingsHost } from './settings/settings-host.tsx';
import { Shortcuts } from './shortcuts.tsx';
import { useShownRoute } from './shown-route.ts';
import { Sidebar } from './sidebar/sidebar.tsx';
import { readSidebarCookie } from './sidebar/sidebar-cookie.ts';
import { OverlayBoundary, ViewBoundary } from './view-boundary.tsx';

const MemorySplitAssistant = lazyView(
  async () => (await import('../work/memory/split-assistant.tsx')).MemorySplitAssistant,
);

/** Sections that have the window to themselves. */
const ALONE: readonly Section[] = ['kiosk', 'quick-call'];

/** Everything that a browser shows which may use the daemon. `onDrawn` tells that the first screen stands. */
export function AppRoot({ onDrawn }: { onDrawn: () => void }) {
  const route = useShownRoute();
  // Null until it was opened once: it costs nothing before.
  const [palette, setPalette] = useState<boolean | null>(null);
  const openPalette = useCallback(() => setPalette(true), []);
  const covered = useSharedValue(pageCovered);
  const ready = useAppStore(({ app }) => app !== null);
  const splitsMemory = useAppStore(({ app }) => app?.memorySplit === 'pending');

  if (ALONE.includes(route.section)) {
    // It lies over other programs, where a sign of loading would only be in the way.
    if (route.section === 'quick-call' && !ready) return null;
    return (
      <main className="flex h-dvh flex-col">
        <Screen route={route} onDrawn={onDrawn} />
      </main>
    );
  }
  return (
    <SidebarFrame defaultOpen={readSidebarCookie()}>
      <Shortcuts onSearch={() => setPalette((open) => !open)} />
      <div className="contents" inert={covered}>
        <Sidebar route={route} onSearch={openPalette} />
      </div>
      <main className="flex min-h-0 flex-col">
        <Connection />
        <Screen route={route} onDrawn={onDrawn} />
        <div className="contents" inert={covered}>
          <MobileNav route={route} />
        </div>
      </main>
      {palette !== null && (
        <OverlayBoundary>
          <PaletteHost open={palette} onOpenChange={setPalette} />
        </OverlayBoundary>
      )}
      {splitsMemory && (
        <OverlayBoundary>
          <MemorySplitAssistant />
        </OverlayBoundary>
      )}
      <SettingsHost />
      <NewRoundDialogHost />
      <ArtifactPanelHost />
      <ArtifactDialogHost />
      <ProjectDialogHost />
    </SidebarFrame>
  );
}

/** Isn't drawn again when the search opens over it, and neither is the sidebar. */
const Screen = memo(function Screen({ route, onDrawn }: { route: Route; onDrawn: () => void }) {
  const ready = useAppStore(({ app }) => app !== null);
  const error = useAppStore((state) => state.error);
  if (!ready) return error === null ? <Loading /> : <Unreachable error={error} />;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ViewBoundary place={`${route.section}/${route.id}`}>
        <Suspense fallback={<Loading />}>
          <SectionScreen {...route} />
          <Drawn tell={onDrawn} />
        </Suspense>
      </ViewBoundary>
    </div>
  );
});

/** Its effect has to wait for all that is drawn beside it. */
function Drawn({ tell }: { tell: () => void }): null {
  useEffect(() => {
    tell();
  }, [tell]);
  return null;
}
