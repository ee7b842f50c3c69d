import { callPalette } from '@norv/shared/call/palette';
import { mascotLook } from '@norv/shared/mascots/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { type CSSProperties, type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { navigate, parseRoute, replaceRoute } from '../../client/router.ts';
import { selectAgent, selectDirectChat, useIsOwner } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useScreenWakeLock } from '../../client/use-screen-wake-lock.ts';
import { pageCovered } from '../../shell/covered.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { PhoneIcon } from '../../ui/icons.ts';
import { useTheme } from '../../ui/theme/theme.ts';
import { EmptyState } from '../../widgets/page.tsx';
import { CallCards } from './call-cards.tsx';
import { CallControls } from './call-controls.tsx';
import { CallHeader } from './call-header.tsx';
import { CallStage } from './call-stage.tsx';
import { CallSubtitles } from './call-subtitles.tsx';
import { subtitleLines } from './subtitles.ts';
import { type Call, useCall } from './use-call.ts';
import { useCallCards } from './use-call-cards.ts';
import { useHoldToTalk } from './use-hold-to-talk.ts';
import { usePlayback } from './use-playback.ts';

const NO_TURNS: ReadonlySet<number> = new Set();

/**
 * A voice call with an agent, which covers the whole page. The call starts when the view mounts and ends when it
 * unmounts.
 */
export function CallView({ agentId }: { agentId: string | undefined }) {
  const present = useAppStore((state) => selectAgent(state, agentId));
  // Keep the last known agent: when the agent is deleted during the call, the screen stays until the daemon ends the
  // call.
  const [called, setCalled] = useState(present);
  if (present && present !== called) setCalled(present);
  const agent = present ?? (called?.id === agentId ? called : undefined);
  if (agent) return <CallScreen agent={agent} />;
  return (
    <EmptyState
      icon={<PhoneIcon aria-hidden />}
      title="Agent nicht gefunden"
      text="Vielleicht wurde er archiviert."
      action={<Button onClick={() => replaceRoute({ section: 'agents' })}>Alle Agenten</Button>}
    />
  );
}

function CallScreen({ agent }: { agent: Agent }) {
  const root = useRef<HTMLElement>(null);
  const call = useCall(agent.id);
  const { client, progress } = call;
  const hold = useHoldToTalk(client, call.mode === 'hold', root);
  const { playback, readLevels } = usePlayback(client, root);
  // A phone that locks itself ends the call.
  useScreenWakeLock();
  const [hasSubtitles, setHasSubtitles] = useState(true);
  const directChatId = useAppStore((state) => selectDirectChat(state, agent.id)?.id);
  const cards = useCallCards(progress.chatId ?? directChatId ?? null);
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList).filter(
    ({ agentId, status }) => agentId === agent.id && (status === 'running' || status === 'waiting'),
  );

  useLayoutEffect(() => {
    pageCovered.set(true);
    return () => pageCovered.set(false);
  }, []);
  useEffect(() => root.current?.focus({ preventScroll: true }), []);

  /** Moves the focus from a clicked button back to the call, so that the space bar is again the talk key. */
  function takeFocusBack({ detail }: MouseEvent): void {
    const focused = document.activeElement;
    const isClicked = detail > 0 && focused instanceof HTMLButtonElement && root.current?.contains(focused);
    if (isClicked) root.current?.focus({ preventScroll: true });
  }

  /** Opens links beside the call, like buttons that navigate. */
  function followLink(event: MouseEvent): void {
    const link = event.target instanceof Element && event.target.closest('a[href^="#/"]:not([target])');
    if (!link || event.defaultPrevented) return;
    event.preventDefault();
    navigate(parseRoute(link.getAttribute('href') ?? ''));
  }

  const speaks = playback.isAudible && !['listening', 'interrupted'].includes(progress.state);
  const hasCards = tasks.length + cards.length > 0;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a key leaves the focus where it is
    <section
      ref={root}
      tabIndex={-1}
      aria-label={`Anruf mit ${theAgent(agent.name, 'dative')}`}
      // Tells the desktop app to reserve space for its window buttons.
      data-overlay="fullscreen"
      onClick={(event) => {
        followLink(event);
        takeFocusBack(event);
      }}
      style={useCallColors(agent)}
      className="fixed inset-0 z-40 flex flex-col bg-(--call-bg) bg-[radial-gradient(circle_at_50%_40%,var(--call-glow),transparent_65%)] text-(--call-ink) outline-none"
    >
      <CallHeader agent={agent} call={call} />
      <div className="flex min-h-0 flex-1 max-md:flex-col">
        <CallStage
          agent={agent}
          state={speaks ? 'speaking' : progress.state}
          detail={progress.detail}
          nods={progress.nods}
          readLevels={readLevels}
          deafness={useDeafness(call)}
        />
        {hasCards && (
          <ClickGuard
            holdsStill
            className="flex flex-col gap-3 overflow-y-auto overscroll-contain px-4 py-2 max-md:max-h-[55%] md:w-96"
          >
            <CallCards tasks={tasks} cards={cards} progress={progress} />
          </ClickGuard>
        )}
      </div>
      <footer className="flex flex-col items-center gap-4 pb-[max(1.25rem,env(safe-area-inset-bottom))] short:flex-row short:justify-end short:px-4">
        {hasSubtitles && (
          <CallSubtitles
            agentName={agent.name}
            lines={subtitleLines(
              progress.lines,
              playback,
              client?.finishedTurns ?? NO_TURNS,
              Boolean(progress.partial),
            )}
            partial={progress.partial}
          />
        )}
        <CallControls
          call={call}
          hold={hold}
          hasSubtitles={hasSubtitles}
          onToggleSubtitles={() => setHasSubtitles(!hasSubtitles)}
        />
      </footer>
    </section>
  );
}

/** Returns why the agent can't hear the person. The toasts that say so disappear while the call goes on. */
function useDeafness({ microphoneError, progress }: Call): string | undefined {
  const isOwner = useIsOwner();
  const hasNoSpeech = useAppStore(({ app }) => app?.speech?.ready === false);
  const isConnected = useAppStore(({ connected }) => connected);
  if (microphoneError) return `${microphoneError}.`;
  if (progress.state === 'connecting') return undefined;
  // On a line that has gone silent, the call's own socket stays open for minutes.
  if (!isConnected) return 'Verbindung zu norvd unterbrochen. Was du jetzt sagst, kommt vielleicht nicht an.';
  if (!hasNoSpeech) return undefined;
  return isOwner
    ? 'Für die Spracherkennung fehlt ein OpenAI-Key. Trag ihn unter Einstellungen › Sprachmemos ein.'
    : 'Die Spracherkennung ist noch nicht eingerichtet. Das macht der Besitzer.';
}

/** The screen's colours, tinted with the agent's colour. */
function useCallColors(agent: Agent): CSSProperties {
  const { resolved } = useTheme();
  const palette = callPalette(resolved === 'dark', mascotLook(agent).color);
  return {
    '--call-bg': palette.bg,
    '--call-glow': palette.glow,
    '--call-ink': palette.ink,
    '--call-muted': palette.ink2,
    '--call-faint': palette.mute,
    '--call-line': palette.line,
    '--call-surface': palette.glass,
    '--call-panel': palette.panel,
    '--call-btn': palette.btn,
    '--call-btn-hover': palette.btnPressed,
    '--call-on-bg': palette.onBg,
    '--call-on-ink': palette.onInk,
    '--call-red-ink': palette.redInk,
    '--call-amber': palette.amber,
    '--call-green': palette.green,
  };
}
