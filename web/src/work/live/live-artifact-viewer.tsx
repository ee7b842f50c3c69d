/**
 * The viewer of live pages. `LiveArtifactViewer` draws the frame that `BridgeHost` names, and everything around it.
 *
 * Keep in mind:
 * - Read the host's state with `useBridgeState` and the smallest selector: values change many times a second and go to
 *   the page directly, so only the status bar may follow them.
 * - React must never move the frame to another place in the tree, because the page would load again and lose what was
 *   typed in it.
 * - Dialogs are opened with `openDialog` of `useLiveScope()` and stand outside of the data menu, whose content is gone
 *   when it closes.
 * - The list of triggers follows the daemon's events and takes no answers.
 */

import type { Artifact } from '@norv/shared/records/artifact';
import { sandboxFor } from '@norv/shared/sandbox';
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { WishNote } from '../../cards/wish-note.tsx';
import { chatUserId } from '../../client/rules/chats.ts';
import { selectChat, selectMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Connection } from '../../shell/connection.tsx';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useTheme } from '../../ui/theme/theme.ts';
import type { BridgeHost } from './bridge-host.ts';
import { LiveInstructionLine } from './instruction-line.tsx';
import { DataMenu } from './menu/data-menu.tsx';
import { type LiveDialog, type LiveScope, LiveScopeContext } from './scope.ts';
import { StatusBar } from './status-bar.tsx';
import { LiveStrip } from './strip.tsx';
import { useArtifactTeam } from './team.ts';
import { useBridgeHost, useBridgeState } from './use-bridge.ts';

const LiveDialogs = lazyView(async () => (await import('./menu/live-dialogs.tsx')).LiveDialogs);

export interface LiveArtifactViewerProps {
  /** A live HTML artifact with its schema. */
  artifact: Artifact;
  /** The page version in the frame, and the newest one. */
  version: number;
  latest: number;
  /** Each new value other than null opens the instruction line and focuses it. */
  focusInstruct?: unknown;
  /** Shows the page alone, which then may change nothing. */
  kiosk?: boolean;
}

/**
 * Shows a live page in a frame and connects it to its data. The page loads again only for another version, another
 * kind of sandbox ("sealed") or after "Neu laden". Changes of the name, the theme or the surrounding controls keep
 * the frame.
 */
export function LiveArtifactViewer(props: LiveArtifactViewerProps) {
  return <Viewer key={props.artifact.id} {...props} />;
}

function Viewer({ artifact, version, latest, focusInstruct, kiosk = false }: LiveArtifactViewerProps) {
  const theme = useTheme().resolved;
  const host = useBridgeHost();
  // A layout effect, because the link has to exist before the page in the new frame can announce itself.
  useLayoutEffect(
    () => host?.show({ artifact, version, latest, theme, kiosk }),
    [host, artifact, version, latest, theme, kiosk],
  );
  if (!host) return null;
  const frame = (
    <>
      {/* The viewer covers the window's own bar, and outdated data look like live ones. */}
      <Connection />
      <PageFrame host={host} title={artifact.title} />
    </>
  );
  if (kiosk) return <div className="flex h-full min-h-0 flex-1 flex-col">{frame}</div>;
  return (
    <Surroundings {...{ host, artifact, version, latest, focusInstruct }}>
      {/* Keep the frame at the same position in the tree: a moved frame loads its page again. */}
      {frame}
    </Surroundings>
  );
}

interface SurroundingsProps extends Omit<LiveArtifactViewerProps, 'kiosk'> {
  host: BridgeHost;
  /** The frame with the page. */
  children: ReactNode;
}

/** The controls around the page: the status bar, requests of the page, and the line for instructions. */
function Surroundings({ host, artifact, version, latest, focusInstruct, children }: SurroundingsProps) {
  const members = useBridgeState(host, (state) => state.members);
  const busy = useBridgeState(host, (state) => state.activities.size > 0);
  const team = useArtifactTeam(artifact, members);
  const canManage = useAppStore((state) => {
    const chat = selectChat(state, artifact.chatId);
    return chat?.type !== 'group' || chatUserId(chat) === selectMyUserId(state);
  });

  const [menuOpen, setMenuOpen] = useState(false);
  const [dialog, setDialog] = useState<{ key: number; content: LiveDialog } | null>(null);
  const openedDialogs = useRef(0);
  /**
   * Closes a dialog only if it is still the open one: the person may have closed it and opened another during a
   * request.
   */
  const closeDialog = (key: number) => setDialog((current) => (current?.key === key ? null : current));
  const maintainerName = team.maintainer?.name;
  const scope = useMemo(
    (): LiveScope => ({
      artifact,
      canManage,
      maintainerName,
      openDialog(content) {
        openedDialogs.current += 1;
        setMenuOpen(false);
        setDialog({ key: openedDialogs.current, content });
      },
    }),
    [artifact, canManage, maintainerName],
  );

  return (
    <LiveScopeContext value={scope}>
      <div className="flex h-full min-h-0 flex-1 flex-col">
        <StatusBar
          host={host}
          version={version}
          latest={latest}
          team={team}
          menu={<DataMenu host={host} open={menuOpen} onOpenChange={setMenuOpen} />}
        />
        <LiveStrip host={host} artifactId={artifact.id} team={team} dialogKey={dialog?.key} />
        {children}
        <WishNote about={artifact.id} className="flex-none border-t border-line px-3 py-1.5" />
        <LiveInstructionLine
          artifact={artifact}
          members={team.members}
          maintainerId={team.maintainer?.id}
          busy={busy}
          focus={focusInstruct}
        />
      </div>
      <OverlayBoundary>
        {dialog && (
          <LiveDialogs key={dialog.key} dialog={dialog.content} onClose={() => closeDialog(dialog.key)} />
        )}
      </OverlayBoundary>
    </LiveScopeContext>
  );
}

function PageFrame({ host, title }: { host: BridgeHost; title: string }) {
  const frame = useBridgeState(host, (state) => state.frame);
  const disconnected = useBridgeState(host, (state) => state.disconnected);
  return (
    <div className="relative min-h-0 flex-1 bg-[white]">
      {frame && (
        <iframe
          key={frame.key}
          ref={host.attach}
          src={frame.src}
          title={title}
          sandbox={sandboxFor(frame.sealed)}
          referrerPolicy="no-referrer"
          // `scheme-light` gives pages without their own background dark text on white, also in the dark theme.
          className="block size-full border-0 scheme-light"
        />
      )}
      {disconnected && (
        <div
          role="alert"
          className="absolute inset-x-0 top-0 flex flex-wrap items-center justify-between gap-x-3 gap-y-1 border-b border-line bg-raised px-3 py-2 text-ui text-text"
        >
          Seite getrennt — sie hat sich selbst neu geladen oder wegnavigiert.
          <Button size="sm" onClick={() => host.reload()}>
            Neu laden
          </Button>
        </div>
      )}
    </div>
  );
}
