import { memo, Suspense, useCallback, useEffect, useState } from 'react';
import { NewRoundDialogHost } from '../chat/rounds/new-round-dialog-host.tsx';
import type { Route, Section } from '../client/router.ts';
import { useSharedValue } from '../client/shared-value.ts';
import { useAppStore } from '../client/store.ts';
import { SidebarFrame } from '../ui/layout/sidebar.tsx';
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

/** Sections that are shown without sidebar and navigation. */
const ALONE: readonly Section[] = ['kiosk', 'quick-call'];

/**
 * The root of the page for a browser that is allowed to use the daemon. `onDrawn` is called when the first screen has
 * been rendered.
 */
export function AppRoot({ onDrawn }: { onDrawn: () => void }) {
  const route = useShownRoute();
  // Null until the palette is first opened, so that its code isn't loaded before.
  const [palette, setPalette] = useState<boolean | null>(null);
  const openPalette = useCallback(() => setPalette(true), []);
  const covered = useSharedValue(pageCovered);
  const ready = useAppStore(({ app }) => app !== null);
  const splitsMemory = useAppStore(({ app }) => app?.memorySplit === 'pending');

  if (ALONE.includes(route.section)) {
    // The quick call lies above other programs, so it shows no loading indicator.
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

/** Memoised, so that opening the search doesn't render the screen again. */
const Screen = memo(function Screen({ route, onDrawn }: { route: Route; onDrawn: () => void }) {
  const ready = useAppStore(({ app }) => app !== null);
  const error = useAppStore((state) => state.error);
  if (!ready) return error === null ? <Loading /> : <Unreachable error={error} />;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ViewBoundary place={`${route.section}/${route.id}`}>
        <Suspense fallback={<Loading />}>
          <SectionScreen {...route} />
          <RenderObserver tell={onDrawn} />
        </Suspense>
      </ViewBoundary>
    </div>
  );
});

/**
 * Calls `tell` after mounting. As a sibling of the screen inside its `Suspense`, it mounts only when the screen has
 * loaded.
 */
function RenderObserver({ tell }: { tell: () => void }): null {
  useEffect(() => {
    tell();
  }, [tell]);
  return null;
}
