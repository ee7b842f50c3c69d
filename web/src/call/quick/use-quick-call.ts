import type { CallServerMessage } from '@norv/shared/call/protocol';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { postMessage, sendingError, useOutbox, useShowsErrors } from '../../chat/composer/outbox.ts';
import { api } from '../../client/api/index.ts';
import { describeError } from '../../client/desktop.ts';
import { draftOf, handOverDraft, setDraft } from '../../client/draft.ts';
import { selectDirectChat } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { CallClient, type CallClientOptions, CallClose } from '../pipeline/client.ts';
import { NEW_QUICK_CALL, type Notice, nextQuickCall, type QuickCallState } from './quick-call-state.ts';
import { playReadyChime } from './ready-chime.ts';

export interface QuickCall extends QuickCallState {
  /** Null until the first effect has run. */
  client: CallClient | null;
  hideNotice: () => void;
  text: string;
  setText: (text: string) => void;
  /** Sends the text, or keeps it and says why when there is no connection. */
  submit: () => void;
  /** A text is on its way to the chat, because the server is hidden. It returns to the field if that fails. */
  isSending: boolean;
  /** Removes and returns all typed text that the daemon has not received, also if it was submitted. */
  takeUnsentText: () => string;
}

export interface QuickCallOptions {
  agent: Agent;
  initialText: string;
  preroll: CallClientOptions['preroll'];
  /** Hangs up, and drops spoken words that the agent has not begun to answer. */
  isTakenBack: boolean;
  /** The daemon hung up. */
  onHungUp: () => void;
}

/**
 * A quick call that starts when the component mounts and ends when it unmounts. After a lost connection the component
 * stays and shows the reason.
 */
export function useQuickCall({
  agent,
  initialText,
  preroll,
  isTakenBack,
  onHungUp,
}: QuickCallOptions): QuickCall {
  const [client, setClient] = useState<CallClient | null>(null);
  const [call, dispatch] = useReducer(nextQuickCall, NEW_QUICK_CALL);
  const [text, setText] = useState(initialText);
  const connection = useRef<'opening' | 'ready' | 'closed' | 'hidden'>('opening');
  /** Texts that wait for the daemon to be ready. */
  const queue = useRef<string[]>([]);

  /** The number of texts that are on their way to the chat. */
  const [sending, setSending] = useState(0);
  /** The chat that got the last text. */
  const [chatId, setChatId] = useState('');
  const { isWaiting } = useOutbox({ chatId });
  useShowsErrors({ chatId });

  const takeUnsentText = () => {
    setText('');
    return [...queue.current.splice(0), text].filter(Boolean).join(' ');
  };

  const receive = useEffectEvent((message: CallServerMessage, from: CallClient) => {
    dispatch(message);
    if (message.type !== 'ready') return;
    playReadyChime();
    connection.current = 'ready';
    for (const typed of queue.current.splice(0)) from.send({ type: 'input', text: typed });
  });

  const close = useEffectEvent((code: number) => {
    connection.current = code === CallClose.hidden ? 'hidden' : 'closed';
    if (code === CallClose.hungUp) {
      onHungUp();
      return;
    }
    dispatch({ type: 'closed', notice: closeNotice(code) });
    setText(takeUnsentText());
  });

  const acceptSpeech = useEffectEvent(() => !text.trim());
  const takePreroll = useEffectEvent((until: number) => preroll?.(until) ?? Promise.resolve(undefined));

  const sendQueued = useEffectEvent(() => {
    const typed = queue.current.splice(0).join('\n');
    if (typed) void sendAfterCall(agent, typed);
  });

  useEffect(() => {
    let opened: CallClient | undefined;
    let isGone = false;
    // React runs effects twice in development builds; the delay prevents the first run from starting a call.
    queueMicrotask(() => {
      if (isGone) return;
      const newClient = new CallClient({
        agentId: agent.id,
        kind: 'quick-call',
        holdUntilReady: true,
        preroll: (until) => takePreroll(until),
        acceptSpeech: () => acceptSpeech(),
        onMessage: (message) => receive(message, newClient),
        onClose: ({ code }) => close(code),
        onMicError: (error) =>
          dispatch({
            type: 'notice',
            notice: errorNotice(`Kein Zugriff aufs Mikrofon: ${describeError(error)}. Tippen geht.`),
          }),
        onSpeechStart: () => dispatch({ type: 'speech-started' }),
        onSpeechDiscarded: () => dispatch({ type: 'speech-discarded' }),
      });
      opened = newClient;
      setClient(newClient);
    });
    return () => {
      isGone = true;
      opened?.close();
      sendQueued();
    };
  }, [agent.id]);

  useEffect(() => {
    if (isTakenBack) client?.close({ takeBack: true });
  }, [isTakenBack, client]);

  useEffect(() => {
    if (isWaiting) dispatch({ type: 'notice', notice: WAITING });
  }, [isWaiting]);

  function submit(): void {
    const typed = text.trim();
    if (!typed) return;
    if (connection.current === 'hidden') {
      setText('');
      setSending((count) => count + 1);
      void sendToChat(typed).finally(() => setSending((count) => count - 1));
      return;
    }
    const isReady = connection.current === 'ready';
    if (connection.current === 'closed' || (isReady && !client?.open)) {
      dispatch({
        type: 'notice',
        notice: errorNotice('Nicht verbunden — dein Text bleibt stehen. Ruf gleich noch mal.'),
      });
      return;
    }
    // No message needed: a typed text makes the daemon interrupt its answer.
    if (client?.player.isPlaying()) client.player.stop();
    dispatch({ type: 'typed' });
    if (isReady) client?.send({ type: 'input', text: typed });
    else queue.current.push(typed);
    setText('');
  }

  /** Sends the text as a normal message. If the daemon refuses it, it returns to the field. */
  async function sendToChat(typed: string): Promise<void> {
    try {
      const { id: chatId } = await chatWith(agent);
      setChatId(chatId);
      if (await postMessage({ chatId }, typed)) {
        dispatch({ type: 'notice', notice: sentNotice(agent.name) });
        return;
      }
      setDraft(chatId, '');
      dispatch({ type: 'notice', notice: errorNotice(sendingError({ chatId }) ?? 'Nicht gesendet.') });
    } catch (error) {
      dispatch({ type: 'notice', notice: errorNotice(errorText(error)) });
    }
    setText((written) => [typed, written].filter(Boolean).join(' '));
  }

  return {
    ...call,
    client,
    hideNotice: () => dispatch({ type: 'notice', notice: null }),
    text,
    setText,
    submit,
    isSending: sending > 0,
    takeUnsentText,
  };
}

async function chatWith({ id, name }: Agent): Promise<Chat> {
  if (isCeo(id)) return api.newCeoChat();
  const chat = selectDirectChat(getAppState(), id);
  if (!chat) throw new Error(`Mit ${name} gibt es keinen Chat.`);
  return chat;
}

/** Sends texts to the chat that were submitted before the daemon was ready, because the call is over. */
async function sendAfterCall(agent: Agent, typed: string): Promise<void> {
  try {
    const { id: chatId } = await chatWith(agent);
    if (await postMessage({ chatId }, typed)) return;
    // A refused text has returned to the field of the chat, which only the main window shows.
    const refused = draftOf(chatId);
    setDraft(chatId, '');
    handOverDraft(chatId, refused);
  } catch (error) {
    const description = `${errorText(error)} Dein Text: „${typed}“`;
    toast.error('Dein Zuruf wurde nicht gesendet', { description, duration: Number.POSITIVE_INFINITY });
  }
}

const WAITING: Notice = {
  text: 'Keine Antwort von norvd. Dein Text geht raus, sobald die Verbindung wieder steht.',
  isError: true,
};

function sentNotice(agentName: string): Notice {
  return { text: `Geschickt. ${theAgent(agentName, 'start')} antwortet im Chat.`, isError: false };
}

function closeNotice(code: number): Notice {
  switch (code) {
    case CallClose.busy:
      return { text: 'Du bist gerade in einem Anruf — ruf danach noch mal.', isError: false };
    case CallClose.takenOver:
      return errorNotice('Zuruf beendet, weil du woanders einen neuen Anruf begonnen hast.');
    case CallClose.hidden:
      return errorNotice(
        'Zuruf geht nicht, solange dein Server verborgen ist. Enter schickt deinen Text in den Chat.',
      );
    case CallClose.unreachable:
      return errorNotice('Zuruf nicht möglich — ist norvd erreichbar?');
    default:
      return errorNotice('Zuruf getrennt.');
  }
}

function errorNotice(text: string): Notice {
  return { text, isError: true };
}
