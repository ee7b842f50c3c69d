import type { CallMode, CallServerMessage } from '@norv/shared/call/protocol';
import { errorText } from '@norv/shared/errors';
import { theAgent } from '@norv/shared/text';
import { useCallback, useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { type Route, replaceRoute } from '../../client/router.ts';
import { selectAgent, selectChat, selectDirectChat } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { CallClient, CallClose } from '../pipeline/client.ts';
import { readCallMode, writeCallMode } from './call-mode.ts';
import { type CallProgress, NEW_CALL, nextProgress } from './call-state.ts';

/** After echoes in this many answers of one call, the call switches to holding a key to talk. */
const ECHO_SWITCH_COUNT = 3;

export interface Call {
  /** Null until the first effect has run. */
  client: CallClient | null;
  progress: CallProgress;
  mode: CallMode;
  /** Changes the mode for this call and all later ones. */
  chooseMode: (mode: CallMode) => void;
  isMuted: boolean;
  toggleMuted: () => void;
  /** Says why the microphone couldn't be opened. Undefined while there is no such problem. */
  microphoneError: string | undefined;
  /** Ends the call and shows its chat. */
  hangUp: () => void;
}

/**
 * A call with an agent, which starts when the component mounts and ends when it unmounts. When the call ends for any
 * other reason, the page opens the chat.
 */
export function useCall(agentId: string): Call {
  const [client, setClient] = useState<CallClient | null>(null);
  const [progress, dispatch] = useReducer(nextProgress, NEW_CALL);
  const [mode, setMode] = useState(readCallMode);
  const [isMuted, setIsMuted] = useState(false);
  const [microphoneError, setMicrophoneError] = useState<string>();
  /** The turns of the agent in which the microphone has heard its voice. */
  const echoes = useRef(new Set<number>());
  const hasEnded = useRef(false);

  const switchMode = useCallback((next: CallMode, on: CallClient | null) => {
    setMode(next);
    if (on) on.holdToTalk = next === 'hold';
  }, []);

  const leave = useEffectEvent(() => leaveCall(agentId, progress.chatId));

  const receive = useEffectEvent((message: CallServerMessage) => {
    dispatch(message);
    if (message.type === 'ready' && message.hint) toast(message.hint);
    if (message.type === 'hint') toast(message.message);
    if (message.type === 'error') toast.error(message.message);
    if (message.type === 'end') hasEnded.current = true;
  });

  const close = useEffectEvent((code: number) => {
    const isExpected = hasEnded.current || code === CallClose.hungUp;
    if (code === CallClose.takenOver) toast('Anruf beendet, weil du woanders einen neuen begonnen hast.');
    else if (!isExpected) toast.error(reasonFor(code, selectAgent(getAppState(), agentId)?.name));
    leave();
  });

  const noteEcho = useEffectEvent((on: CallClient) => {
    // A person who speaks softly during an answer is taken for several echoes.
    echoes.current.add(on.player.turnNr);
    if (echoes.current.size < ECHO_SWITCH_COUNT) return;
    switchMode('hold', on);
    on.send({ type: 'echo' });
    toast(
      'Deine Lautsprecher hallen ins Mikro — umgestellt auf „Halten zum Sprechen“. Mit Kopfhörern geht Freisprechen.',
    );
  });

  useEffect(() => {
    const opened = new CallClient({
      agentId,
      holdToTalk: readCallMode() === 'hold',
      onMessage: (message) => receive(message),
      onClose: ({ code }) => close(code),
      onMicError: (error) => {
        const text = `Kein Zugriff aufs Mikrofon: ${errorText(error)}`;
        setMicrophoneError(text);
        toast.error(text);
      },
      onSpeechStart: () => dispatch({ type: 'speech-started' }),
      onSpeechDiscarded: () => dispatch({ type: 'speech-discarded' }),
      onEcho: () => noteEcho(opened),
    });
    setClient(opened);
    // Pause the wake word, which would otherwise open a quick call during this one.
    desktopBridge()?.quickCall?.holdListening('call', true);
    return () => {
      opened.close();
      setClient(null);
      desktopBridge()?.quickCall?.holdListening('call', false);
    };
  }, [agentId]);

  return {
    client,
    progress,
    mode,
    chooseMode(next) {
      echoes.current.clear();
      switchMode(next, client);
      writeCallMode(next);
    },
    isMuted,
    toggleMuted() {
      if (client) client.mic.muted = !isMuted;
      setIsMuted(!isMuted);
    },
    microphoneError,
    hangUp: () => leaveCall(agentId, progress.chatId),
  };
}

function reasonFor(code: number, agentName = 'dem Agenten'): string {
  switch (code) {
    case CallClose.hidden:
      return `Anrufe gehen nicht, solange dein Server verborgen ist. Schreib ${theAgent(agentName, 'dative')} im Chat.`;
    case CallClose.unreachable:
      return 'Anruf nicht möglich — ist norvd erreichbar?';
    default:
      return 'Anruf getrennt.';
  }
}

/**
 * Replaces the call by its chat in the browser's history, so that going back doesn't start another call. When the
 * chat was deleted during the call, the agent's page opens instead.
 */
function leaveCall(agentId: string, chatId: string | null): void {
  const state = getAppState();
  const chat = selectChat(state, chatId) ?? selectDirectChat(state, agentId);
  const route: Route = chat
    ? { section: 'chats', id: chat.id }
    : { section: 'agents', id: selectAgent(state, agentId)?.id };
  replaceRoute(route);
}
