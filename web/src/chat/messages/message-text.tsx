import type { Message } from '@norv/shared/records/message';
import type { ReactNode } from 'react';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { TypingDots } from '../../widgets/panel.tsx';
import { MentionText } from '../mentions/mention-text.tsx';
import { mentionsToMarkdown } from '../mentions/mentions-to-markdown.ts';
import { useConversation } from './conversation.ts';

/** The Markdown text of an agent's message, also while it streams in. */
export function AgentText({ message: { text, status } }: { message: Message }) {
  const { members, ownerName, people } = useConversation();
  const shown = members ? mentionsToMarkdown(text, members, ownerName, people) : text;
  if (status !== 'error') return <MarkdownView text={shown} caret={status === 'streaming'} />;
  return (
    <MarkdownView
      text={shown}
      className="w-fit rounded-card bg-blocked-ground px-3.5 py-2 text-head text-blocked"
    />
  );
}

/** The text of a person's message: plain text, with mentions highlighted in chats of several members. */
export function PersonText({ text }: { text: string }) {
  const { members, people } = useConversation();
  return (
    <div className="wrap-anywhere whitespace-pre-wrap">
      {members ? <MentionText text={text} agents={members} humans={people} /> : text}
    </div>
  );
}

/** A line with the current activity of an agent whose answer is not finished. */
export function ActivityLine({ children }: { children: ReactNode }) {
  return (
    <p className="flex min-h-8 items-center gap-2.5 text-head text-text-3">
      <TypingDots />
      <span className="min-w-0 truncate">{children}</span>
    </p>
  );
}
