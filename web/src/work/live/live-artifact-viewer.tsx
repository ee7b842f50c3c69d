import type { Artifact } from '@norv/shared/records/artifact';
import { sandboxFor } from '@norv/shared/sandbox';
import { useLayoutEffect } from 'react';
import { Button } from '../../ui/button.tsx';
import { useTheme } from '../../ui/theme.ts';
import type { BridgeHost } from './bridge-host.ts';
import { useBridgeHost, useBridgeState } from './use-bridge.ts';

export interface LiveArtifactViewerProps {
  /** A live HTML artifact with its schema. */
  artifact: Artifact;
  /** The page version in the frame, and the newest one. */
  version: number;
  latest: number;
  /** Each new value other than null opens the instruction line and focuses it. */
  focusInstruct?: unknown;
  /** Only the page, which then may change nothing. */
  kiosk?: boolean;
}

/**
 * A live page in its frame, connected to its data. Renaming the artifact, another theme and everything around the page
 * leave the frame as it is; only another version, another seal or "Neu laden" loads the page again.
 */
export function LiveArtifactViewer(props: LiveArtifactViewerProps) {
  return <Viewer key={props.artifact.id} {...props} />;
}

function Viewer({ artifact, version, latest, kiosk = false }: LiveArtifactViewerProps) {
  const theme = useTheme().resolved;
  const host = useBridgeHost();
  // A layout effect, because the link has to exist before the page in the new frame can announce itself.
  useLayoutEffect(
    () => host?.show({ artifact, version, latest, theme, kiosk }),
    [host, artifact, version, latest, theme, kiosk],
  );
  if (!host) return null;
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col">
      <PageFrame host={host} title={artifact.title} />
    </div>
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
          className="block size-full border-0"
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
