/*
 * Points to an unread answer in a thread with a button that opens this thread. Messages, agents
 * and the markers of what was seen come from shared client state, while the open chat supplies the
 * panels that know and set the current thread. The click just switches the thread; no marker is
 * changed here.
 */
import { plainText } from '@norv/shared/messages/plain-text';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { messageUserId, speakerLabel } from '../../client/rules/rounds.ts';
import { useSeen } from '../../client/seen.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { ChevronRightIcon, MessagesSquareIcon } from '../../ui/icons.ts';
import type { OpenChat } from '../view/open-chat.ts';
import { unreadAnswers } from '../view/threads.ts';

/**
 * Length of the quote in characters, and the base for the earlier cut of the raw text.
 */
const QUOTE_MAX = 60;

/**
 * The newest answer in a thread that the person has not opened since, as a line above the field. The thread's message
 * may be far above, so nothing else in the round shows the answer.
 */
export function UnreadAnswer({ view: { chat, panels } }: { view: OpenChat }) {
  // The fallback is a shared list. A new one on each call would be a different reference and make
  // the memo below run again.
  const messages = useAppStore<readonly Message[]>((state) => state.messages[chat.id] ?? emptyList);
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const myId = useMyUserId();
  const seen = useSeen();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the markers decide what is unread
  const answers = useMemo(() => unreadAnswers(chat, messages, myId), [chat, messages, myId, seen]);
  // Skips answers in the thread that is already open and takes the first of the others. If the
  // open thread holds the sole unread answers, nothing is shown.
  const answer = answers.find(({ threadId }) => threadId !== panels.thread);
  if (!answer) return null;

  const threadId = answer.threadId ?? null;
  const writer =
    answer.author === 'human'
      ? speakerLabel(chat, messageUserId(answer, chat))
      : (byId(agents, answer.agentId)?.name ?? 'einem Agenten');
  const question = quote(byId(messages, threadId));
  return (
    <button
      type="button"
      onClick={() => panels.setThread(threadId)}
      className="mb-1.5 flex min-h-9 w-full min-w-0 items-center gap-2 rounded-control border border-line-strong bg-raised px-3 py-1.5 text-left text-label hover:bg-quiet"
    >
      <MessagesSquareIcon aria-hidden className="size-4 flex-none text-text-3" />
      <span className="min-w-0 flex-1 wrap-anywhere">
        Neue Antwort von {writer}
        {question && ` zu „${question}“`}
      </span>
      <ChevronRightIcon aria-hidden className="size-4 flex-none text-text-3" />
    </button>
  );
}

function quote(message: Message | undefined): string {
  // The raw text is cut to 600 characters first, so a very long message isn't converted in full
  // for a short quote. The surplus over 60 leaves room for markup that disappears in the
  // conversion. A message that isn't found is treated as empty text.
  return truncate(singleLine(plainText(cut(message?.text ?? '', 10 * QUOTE_MAX))), QUOTE_MAX);
}
