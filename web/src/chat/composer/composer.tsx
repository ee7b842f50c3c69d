import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { MESSAGE_UPLOADS, MESSAGE_WAITS, WishNote } from '../../cards/wish-note.tsx';
import { api } from '../../client/api/index.ts';
import { queueKey, useComposerDraft } from '../../client/draft.ts';
import { reportSpeaking, stopSpeaking } from '../../client/events/speaking.ts';
import { endTyping, reportTyping } from '../../client/events/typing.ts';
import { isMultiPersonChat } from '../../client/rules/chats.ts';
import type { SuggestionChip } from '../../client/rules/suggestions.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useSlow } from '../../client/use-slow.ts';
import { isTouchScreen } from '../../client/viewport.ts';
import { stopKey, useIsSending } from '../../client/wishes/index.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { SparklesIcon } from '../../ui/icons.ts';
import type { AttachmentQueue } from '../attachments/queue.ts';
import { chatColumn } from '../messages/column.ts';
import { ChatProjectPicker, RoundProject } from './chat-project-picker.tsx';
import { ComposerField } from './composer-field.tsx';
import { ComposerTools } from './composer-tools.tsx';
import { takeBack } from './outbox.ts';
import { SendButton, StopButton } from './send-button.tsx';
import { Suggestions } from './suggestions.tsx';
import { useSend } from './use-send.ts';
import { hintOf, placeholderOf, recipientOf, suggestionsOf } from './wording.ts';

const RoundStatusBar = lazyView(async () => (await import('../rounds/round-status-bar.tsx')).RoundStatusBar);

const UploadQueue = lazyView(async () => (await import('../attachments/upload-queue.tsx')).UploadQueue);

const MemoRecorder = lazyView(async () => (await import('./memo-recorder.tsx')).MemoRecorder);

/** Most uploads end sooner. People put their phone away during a longer one, which then stands still. */
const LONG_UPLOAD_MS = 3000;

export interface ComposerProps {
  chat: Chat;
  /** The agent who answers. Missing in rounds, threads, direct messages and the main chat. */
  agent?: Agent | undefined;
  /** An answer is being written and can be stopped. */
  running: boolean;
  /** `useAttachmentQueue` of the same chat and thread. */
  drafts: AttachmentQueue;
  /** Gets picked and pasted files, like the drop zone around the composer. */
  addFiles: (files: readonly File[]) => void;
  /** The message to whose thread the text is sent. */
  threadId?: string | undefined;
  /** The large form of the start screen. */
  hero?: boolean;
  /** Called with the stored message, also when the composer shows another chat by then, but not after it unmounted. */
  onSent?: ((message: Message) => void) | undefined;
  /** Suggestions for the large form. Without them the composer shows its own. */
  suggestions?: readonly SuggestionChip[] | undefined;
  suggestionStyle?: 'chips' | 'cards' | undefined;
  /** Stands right above the field. */
  notice?: ReactNode;
}

/**
 * The composer of a chat or thread: text field, attachments and voice memos. Each chat and thread has its own
 * instance.
 */
export function Composer({ onSent, ...props }: ComposerProps) {
  const latest = useRef<typeof onSent>(undefined);
  useEffect(() => {
    latest.current = onSent;
    // `onSent` usually navigates, so it must not be called after unmounting.
    return () => {
      latest.current = undefined;
    };
  }, [onSent]);
  const sent = useCallback((message: Message) => latest.current?.(message), []);
  return <ChatComposer key={queueKey(props.chat.id, props.threadId)} {...props} onSent={sent} />;
}

function ChatComposer(props: ComposerProps & { onSent: (message: Message) => void }) {
  const { chat, agent, running, drafts, addFiles, threadId, hero = false, onSent } = props;
  const myId = useMyUserId();
  const empty = useAppStore(({ messages }) => !(messages[chat.id]?.length ?? chat.lastMessage));
  const [text, setText] = useComposerDraft(chat.id, threadId);
  const place = { chatId: chat.id, threadId };
  const sending = useSend(place, onSent);
  const [recording, setRecording] = useState(false);
  const [recordingRequests, setRecordingRequests] = useState(0);

  // The other files belong to messages that were sent off.
  const files = drafts.list.filter(({ isTaken, status }) => !isTaken && status !== 'sending');
  // Uploads don't hold up the person: the message is sent once its files are uploaded.
  const canSend = text.trim() !== '' || files.some(({ status }) => status !== 'error');
  // A message that waits for a file has no button to take it back: removing the file does that.
  const isWaiting =
    sending.isWaiting || drafts.list.some(({ isTaken, status }) => isTaken && status === 'waiting');
  const isLongUpload = useSlow(
    drafts.list.some(({ isTaken, status }) => isTaken && status === 'loading'),
    LONG_UPLOAD_MS,
  );
  const missionAsks = useAppStore(({ needsYou }) =>
    needsYou.some(({ chatId, card }) => chatId === chat.id && card?.type === 'mission-check'),
  );
  const here = { chat, agent, threadId, myId, empty, missionAsks };
  const recipient = recipientOf(here);
  const isStopping = useIsSending(stopKey(chat.id));
  const field = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    if (!recording) return;
    // Not on touch screens: the keyboard would cover the message that was just recorded.
    return () => void (!isTouchScreen() && field.current?.focus());
  }, [recording]);

  function write(next: string): void {
    setText(next);
    reportSpeaking(agent?.id, next.length);
    if (isMultiPersonChat(chat)) reportTyping(chat.id, next.trim() !== '');
  }

  function leave(): void {
    stopSpeaking();
    endTyping(chat.id);
  }

  /** Moves the focus to the field when it is on a button that is about to disappear. */
  function returnToField(): void {
    if (document.activeElement instanceof HTMLButtonElement) field.current?.focus();
  }

  return (
    <div className={cx('pb-3 md:pb-4', hero ? 'w-full' : chatColumn(chat))}>
      {!hero && chat.type === 'norv' && empty && (
        <Suggestions
          list={suggestionsOf(chat)}
          style="chips"
          onPick={sending.sendText}
          className="mb-3 justify-center"
        />
      )}
      <WishNote about={stopKey(chat.id)} className="mb-2 px-1" />
      {(isWaiting || isLongUpload) && (
        <p role="status" className="mb-2 px-1 text-label text-text-2">
          {isWaiting ? MESSAGE_WAITS : MESSAGE_UPLOADS}{' '}
          {sending.isWaiting && (
            <Button
              variant="link"
              onClick={() => {
                takeBack(place);
                returnToField();
              }}
            >
              Zurückholen
            </Button>
          )}
        </p>
      )}
      {sending.error && (
        <p role="alert" className="mb-2 px-1 text-label text-blocked">
          {sending.error}
        </p>
      )}
      {chat.type !== 'norv' && agent && <ChatProjectPicker chat={chat} agent={agent} />}
      {chat.type === 'group' && chat.projectId && !threadId && <RoundProject projectId={chat.projectId} />}
      {chat.type === 'group' && <RoundStatus chat={chat} threadId={threadId} />}
      {props.notice}
      <div className="relative rounded-[1.25rem] border border-line-strong bg-raised shadow-raised transition-colors focus-within:border-text-3/60">
        <OverlayBoundary>
          <MemoRecorder
            place={place}
            recipient={recipient}
            requests={recordingRequests}
            onRecording={setRecording}
            onMemo={sending.sendDraft}
          />
        </OverlayBoundary>
        <div hidden={recording}>
          {drafts.list.length > 0 && (
            <OverlayBoundary>
              <ClickGuard buttons=".ui-chip-remove">
                <UploadQueue queue={drafts} />
              </ClickGuard>
            </OverlayBoundary>
          )}
          <div className="flex items-start">
            {hero && (
              <SparklesIcon
                aria-hidden
                className={cx(
                  'mt-4 -mr-1.5 ml-4 flex-none text-text-3',
                  // The icon keeps its space while hidden, so that the text does not jump at the first letter.
                  (text !== '' || drafts.list.length > 0) && 'invisible',
                )}
              />
            )}
            <ComposerField
              ref={field}
              chat={chat}
              text={text}
              onText={write}
              placeholder={placeholderOf(here)}
              hero={hero}
              addFiles={addFiles}
              onSend={() => canSend && sending.sendDraft()}
              onLeave={leave}
            />
          </div>
          <ComposerTools
            // The tools appear anew after a recording, so that a double click on its end doesn't stop the answer.
            key={String(recording)}
            field={field}
            addFiles={addFiles}
            onRecord={() => setRecordingRequests((count) => count + 1)}
          >
            {running && text === '' && files.length === 0 ? (
              <StopButton
                busy={isStopping}
                onStop={() => {
                  // A failure stands above the field.
                  api.stop(chat.id).catch(() => {});
                  returnToField();
                }}
              />
            ) : (
              <SendButton
                enabled={canSend}
                slow={sending.slow}
                hint={hintOf(chat)}
                onSend={() => {
                  sending.sendDraft();
                  returnToField();
                }}
              />
            )}
          </ComposerTools>
        </div>
      </div>
      {hero && (
        <Suggestions
          list={props.suggestions ?? suggestionsOf(chat)}
          style={props.suggestionStyle ?? 'cards'}
          onPick={sending.sendText}
          className="mt-4 justify-center"
        />
      )}
    </div>
  );
}

/** A component of its own, because the messages change with every frame while an answer streams in. */
function RoundStatus({ chat, threadId }: { chat: Chat; threadId: string | undefined }) {
  const messages = useAppStore((state) => state.messages[chat.id] ?? emptyList);
  return (
    <div className="mb-1.5 min-h-6">
      <OverlayBoundary>
        <RoundStatusBar chat={chat} messages={messages} threadId={threadId} />
      </OverlayBoundary>
    </div>
  );
}
