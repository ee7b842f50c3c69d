import type { CallState } from '@norv/shared/call/protocol';
import type { Agent } from '@norv/shared/records/agent';
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { replaceRoute } from '../../client/router.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentFigure } from '../../figures/agent-figure.tsx';
import { MascotStage } from '../../figures/mascot-stage.tsx';
import type { Mood } from '../../figures/mood.ts';
import { supportsWebGl } from '../../figures/webgl.ts';
import { cx } from '../../ui/cx.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { pickQuickCallAgent } from './agents.ts';
import { type HeadInput, QuickCallCard } from './quick-call-card.tsx';
import { quickCallBridge, usePanelSettings } from './settings.ts';
import { useWakeWord } from './use-wake-word.ts';
import './quick-call.css';

/** Duration of the fade-out, after which the desktop app hides the panel. */
const QUICK_CALL_EXIT_MS = 280;
const NO_AGENT_CLOSE_MS = 3000;

const QUICK_CALL_STATE_MOOD: Record<CallState, Mood> = {
  connecting: 'idle',
  idle: 'idle',
  listening: 'listening',
  thinking: 'thinking',
  speaking: 'answering',
  working: 'working',
  waiting: 'waiting',
  done: 'idle',
  interrupted: 'blocked',
};

const RESTING_HEAD: HeadInput = {
  state: 'connecting',
  nods: 0,
  readLevels: () => ({ input: 0, output: 0 }),
};

type OpenedBy = 'shortcut' | 'wakeword';

interface Session {
  agentId: string;
  /** Used as the card's key, so that each call mounts a new card. */
  nr: number;
  /** The initial content of the text field. */
  text: string;
  via: OpenedBy;
}

/**
 * The page in the desktop app's panel, a transparent window above all other programs. The desktop app says when to
 * open and close. While the panel is hidden, the page listens for the wake word. `isPreview` opens the panel in a
 * browser for trying it out; without it, a browser is redirected to the chats.
 */
export function QuickCallWindow({ isPreview }: { isPreview: boolean }) {
  const isUnavailable = !isPreview && !desktopBridge()?.quickCall;
  useEffect(() => {
    if (isUnavailable) replaceRoute({ section: 'chats' });
  }, [isUnavailable]);
  return isUnavailable ? null : <Panel isPreview={isPreview} />;
}

function Panel({ isPreview }: { isPreview: boolean }) {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const { settings, refresh, rememberAgent } = usePanelSettings();
  const [session, setSession] = useState<Session | null>(null);
  const [isLeaving, setLeaving] = useState(false);
  /** The person has closed the panel with Esc. Its call is over while the panel fades out. */
  const [isTakenBack, setTakenBack] = useState(false);
  const [head, setHead] = useState(RESTING_HEAD);
  /** Increased each time the figure comes in, which starts its animation. */
  const [playKey, setPlayKey] = useState(0);
  const wakeWord = useWakeWord(settings, session !== null);
  const sessionCount = useRef(0);
  /** Number of requests to open or close. After waiting, a request continues only if it is still the latest. */
  const requests = useRef(0);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);

  async function open(agentId: string | null, via: OpenedBy): Promise<void> {
    requests.current++;
    const request = requests.current;
    clearTimeout(leaving.current);
    if (via === 'shortcut') wakeWord.forget();
    const current = await refresh();
    if (request !== requests.current) return;
    const agent = agents.find(({ id }) => id === agentId) ?? pickQuickCallAgent(current, agents);
    if (!agent) {
      toast('Noch kein Agent da — leg im Hauptfenster zuerst einen an.');
      setTimeout(() => void quickCallBridge().close?.(), NO_AGENT_CLOSE_MS);
      return;
    }
    setLeaving(false);
    setPlayKey((count) => count + 1);
    if (session?.agentId !== agent.id || isTakenBack) begin(agent.id, '', via);
  }

  function begin(agentId: string, text: string, via: OpenedBy): void {
    sessionCount.current++;
    setTakenBack(false);
    setHead(RESTING_HEAD);
    setSession({ agentId, nr: sessionCount.current, text, via });
    rememberAgent(agentId);
  }

  function close(): void {
    requests.current++;
    clearTimeout(leaving.current);
    if (!session) {
      void quickCallBridge().close?.();
      return;
    }
    setLeaving(true);
    leaving.current = setTimeout(() => {
      setSession(null);
      setLeaving(false);
      setHead(RESTING_HEAD);
      void quickCallBridge().close?.();
    }, QUICK_CALL_EXIT_MS);
  }

  /** Closes the panel, which the wake word may have opened by mistake. */
  function takeBack(): void {
    setTakenBack(true);
    close();
  }

  function openInMain(route: string): void {
    close();
    setTimeout(() => void quickCallBridge().openInMain?.(route), QUICK_CALL_EXIT_MS + 50);
  }

  const openPanel = useEffectEvent(open);
  const closePanel = useEffectEvent(close);
  const toggle = useEffectEvent(() => (session && !isLeaving ? close() : void open(null, 'shortcut')));
  const hasAgents = agents.length > 0;
  const isBrowserPreview = isPreview && !quickCallBridge().onOpen;

  useLayoutEffect(() => {
    const { classList } = document.documentElement;
    classList.add('quick-call-window');
    return () => classList.remove('quick-call-window');
  }, []);

  useEffect(() => {
    const bridge = quickCallBridge();
    const subscriptions = [
      bridge.onOpen?.(({ agentId, via }) => void openPanel(agentId, via)),
      bridge.onCloseRequest?.(() => closePanel()),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe?.();
    };
  }, []);

  useEffect(() => {
    if (isBrowserPreview && hasAgents) void openPanel(null, 'shortcut');
  }, [isBrowserPreview, hasAgents]);

  const pressKey = useEffectEvent((event: KeyboardEvent) => {
    if (isBrowserPreview && event.altKey && event.code === 'Space') toggle();
    else if (!session || event.isComposing) return;
    else if (event.key === 'Escape') takeBack();
    else if ((event.metaKey || event.ctrlKey) && event.shiftKey && event.code === 'KeyA') {
      openInMain(`/call/${session.agentId}`);
    } else return;
    event.preventDefault();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => pressKey(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);

  const called = agents.find(({ id }) => id === session?.agentId);
  const shown = called ?? pickQuickCallAgent(settings, agents);
  const isAgentGone = session !== null && !called;
  useEffect(() => {
    // The called agent was deleted, and the card with it, whose timer would have closed the panel.
    if (isAgentGone) closePanel();
  }, [isAgentGone]);
  return (
    <div
      className={cx(
        'pointer-events-none fixed inset-0 flex flex-col justify-end p-4',
        settings.corner === 'left' ? 'items-start' : 'items-end',
      )}
    >
      <div
        data-open={session !== null && !isLeaving}
        // The transparent window passes mouse events to the programs below, except while the pointer is over this
        // element.
        onPointerEnter={() => quickCallBridge().setInteractive?.(true)}
        onPointerLeave={() => quickCallBridge().setInteractive?.(false)}
        className="quick-call flex max-h-full w-[min(340px,100%)] flex-col"
      >
        {shown && <QuickCallHead agent={shown} head={head} playKey={playKey} isPaused={session === null} />}
        {session && called && (
          <QuickCallCard
            key={session.nr}
            agent={called}
            agents={agents}
            initialText={session.text}
            takesFocus={session.via === 'shortcut'}
            followUpSeconds={settings.followUpSeconds}
            preroll={session.via === 'wakeword' ? wakeWord.takePreroll : undefined}
            onHead={setHead}
            onSwitch={(agentId, text) => begin(agentId, text, 'shortcut')}
            isTakenBack={isTakenBack}
            onClose={close}
            onTakeBack={takeBack}
            onOpenInMain={openInMain}
          />
        )}
      </div>
    </div>
  );
}

interface QuickCallHeadProps {
  agent: Agent;
  head: HeadInput;
  playKey: number;
  isPaused: boolean;
}

/** The agent's figure, in 3D if the browser supports it. */
function QuickCallHead({ agent, head, playKey, isPaused }: QuickCallHeadProps) {
  const [failedFor, setFailedFor] = useState<number | null>(null);
  const fail = useCallback(() => setFailedFor(playKey), [playKey]);
  return (
    <div className="quick-call-head pointer-events-auto mx-auto size-36 flex-none">
      {supportsWebGl() && failedFor !== playKey ? (
        <MascotStage
          agent={agent}
          state={head.state}
          nod={head.nods}
          level={head.readLevels}
          playKey={playKey}
          paused={isPaused}
          onFail={fail}
          compact
        />
      ) : (
        <AgentFigure agent={agent} large disc={false} mood={QUICK_CALL_STATE_MOOD[head.state]} />
      )}
    </div>
  );
}
