import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { ArtifactFrame } from '../../../cards/artifacts/artifact-frame.tsx';
import { api } from '../../../client/api/index.ts';
import { navigateBack } from '../../../client/router.ts';
import { useScreenWakeLock } from '../../../client/use-screen-wake-lock.ts';
import { Loading } from '../../../shell/loading.tsx';
import { IconButton } from '../../../ui/controls/button.tsx';
import { cx } from '../../../ui/cx.ts';
import { Maximize2Icon, Minimize2Icon, XIcon } from '../../../ui/icons.ts';
import { LiveArtifactViewer } from '../../live/live-artifact-viewer.tsx';
import { useArtifact } from '../use-artifact.ts';
import { useFullScreen } from './use-full-screen.ts';

/** Time without pointer movement after which the controls fade out. */
const KIOSK_CONTROLS_HIDE_MS = 2500;
/** Failed loads are repeated automatically, because nobody is there to press a button. */
const RETRY_MS = 10_000;

/** Shows one artifact in the whole window, for a screen on a wall. */
export function ArtifactKiosk({ artifactId }: { artifactId: string | undefined }) {
  useScreenWakeLock();
  const { artifact, gone, error, hasFailed, reload } = useArtifact(artifactId ?? null);
  const retry = useEffectEvent(reload);
  useEffect(() => {
    if (!hasFailed) return;
    const timer = setTimeout(() => retry(), RETRY_MS);
    return () => clearTimeout(timer);
  }, [hasFailed]);

  const controls = useFadingControls();
  const notice = !artifactId ? 'Kein Artefakt gewählt.' : (gone ?? (artifact ? null : error));
  return (
    <div
      // Tells the desktop app to reserve space for its window buttons.
      data-overlay="fullscreen"
      onPointerMove={controls.show}
      onPointerDown={controls.show}
      className={cx(
        'fixed inset-0 z-40 flex flex-col',
        artifact?.kind === 'html' && !notice ? 'bg-[white]' : 'bg-ground',
      )}
    >
      {notice ? (
        <p className="m-auto max-w-md p-6 text-center text-read text-text-2">{notice}</p>
      ) : !artifact ? (
        <Loading />
      ) : artifact.kind === 'html' && artifact.live && artifact.schema ? (
        <LiveArtifactViewer kiosk artifact={artifact} version={artifact.version} latest={artifact.version} />
      ) : (
        <div className="min-h-0 flex-1">
          <ArtifactFrame
            key={artifact.version}
            kind={artifact.kind}
            url={api.artifactUrl(artifact.id, { version: artifact.version })}
            title={artifact.title}
          />
        </div>
      )}
      <KioskControls controls={controls} />
    </div>
  );
}

interface FadingControls {
  isVisible: boolean;
  show: () => void;
}

function useFadingControls(): FadingControls {
  const [isVisible, setIsVisible] = useState(true);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const show = useCallback(() => {
    setIsVisible(true);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setIsVisible(false), KIOSK_CONTROLS_HIDE_MS);
  }, []);
  useEffect(() => {
    show();
    return () => clearTimeout(timer.current);
  }, [show]);
  return { isVisible, show };
}

/**
 * The buttons to use full screen and to leave. The artifact's frame fills the window and catches all pointer events,
 * so the invisible controls keep their place and appear when the pointer, a finger or the focus reaches them.
 */
function KioskControls({ controls: { isVisible, show } }: { controls: FadingControls }) {
  const screen = useFullScreen();
  const onlyReveals = useRef(false);

  async function exit(): Promise<void> {
    await screen.leave();
    navigateBack({ section: 'artifacts' });
  }

  const exitByKey = useEffectEvent((event: KeyboardEvent) => {
    // In full screen, Escape only leaves full screen.
    if (event.key === 'Escape' && !event.defaultPrevented && !screen.isFull) void exit();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => exitByKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);

  return (
    <div
      role="toolbar"
      aria-label="Kiosk"
      onPointerEnter={({ pointerType }) => {
        // A finger can't hover, so its first tap only shows the buttons.
        onlyReveals.current = pointerType === 'touch' && !isVisible;
        show();
      }}
      onClickCapture={(event) => {
        if (!onlyReveals.current) return;
        onlyReveals.current = false;
        event.stopPropagation();
      }}
      onFocus={show}
      className={cx(
        'absolute top-0 right-0 flex gap-1.5 p-4 transition-opacity duration-300 has-focus-visible:opacity-100',
        !isVisible && 'opacity-0',
      )}
    >
      {screen.isSupported && (
        <IconButton
          label={screen.isFull ? 'Vollbild beenden' : 'Vollbild'}
          variant="outline"
          side="bottom"
          onClick={() => void screen.toggle()}
        >
          {screen.isFull ? <Minimize2Icon aria-hidden /> : <Maximize2Icon aria-hidden />}
        </IconButton>
      )}
      <IconButton
        label="Kiosk beenden"
        tooltip="Kiosk beenden (Esc)"
        variant="outline"
        side="bottom"
        onClick={() => void exit()}
      >
        <XIcon aria-hidden />
      </IconButton>
    </div>
  );
}
