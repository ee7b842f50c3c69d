/*
 * Assembles the open chat: it collects the chat, its agent, its project and the state of the
 * panels in one `view` object, which the header, messages, composer and side area all receive.
 * They share the panels through it, so a click in the header can open the side area. Files dropped
 * on the chat and files added in the composer go through the same addFiles function. Opening a
 * chat also sets up marking it as seen and the shortcut for calls.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { useEffect } from 'react';
import { navigate } from '../../client/router.ts';
import { dmPartner, isDirectMessage } from '../../client/rules/chats.ts';
import { selectAgent, selectProject, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { useAttachmentQueue } from '../attachments/queue.ts';
import { Composer } from '../composer/composer.tsx';
import { recipientOf } from '../composer/wording.ts';
import { ChatHeader } from './chat-header.tsx';
import { ChatMessages } from './chat-messages.tsx';
import { useModeratorLines } from './moderator-lines.ts';
import { chatKind, type OpenChat } from './open-chat.ts';
import { usePanels } from './panels.ts';
import { isCovered, SideArea } from './side-area.tsx';
import { useAddFiles } from './use-add-files.ts';
import { DropHint, useFileDrop } from './use-file-drop.tsx';
import { useMarkSeen } from './use-mark-seen.ts';

/**
 * Loaded on demand, for agents whose computer use isn't off.
 */
const OwnComputerBanner = lazyView(
  async () => (await import('../../agents/own/own-computer-banner.tsx')).OwnComputerBanner,
);

/**
 * These two are needed just in groups and in direct messages without a partner, so other chats
 * don't wait for their code.
 */
const UnreadAnswer = lazyView(async () => (await import('../rounds/unread-answer.tsx')).UnreadAnswer);
const NoReader = lazyView(async () => (await import('./no-reader.tsx')).NoReader);

/** The open chat. Render it with the chat's id as `key`. */
export function ChatView({ chat }: { chat: Chat }) {
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const project = useAppStore((state) => selectProject(state, chat.projectId));
  const panels = usePanels();
  const moderatorLines = useModeratorLines();
  // A new object on each render; what should survive a render is kept in the hooks above.
  const view: OpenChat = { chat, kind: chatKind(chat), agent, project, panels, moderatorLines };

  const addFiles = useAddFiles(chat.id);
  const { dragging, area } = useFileDrop(addFiles);
  // Names the recipient for the hint that appears while files are dragged over the chat.
  const target = recipientOf({ ...view, myId: useMyUserId(), empty: false });
  useMarkSeen(chat);
  useCallShortcut(agent);

  // The side area stands outside of the section, so it stays usable while the section is inert
  // beneath it.
  return (
    <div className="relative flex min-h-0 flex-1">
      <section
        {...area}
        aria-label="Chat"
        inert={isCovered(view)}
        className="relative flex min-h-0 min-w-0 flex-1 flex-col"
      >
        <ChatHeader view={view} />
        <ChatMessages view={view} />
        {agent && agent.computerUse !== 'off' && (
          <OverlayBoundary>
            <OwnComputerBanner agent={agent} />
          </OverlayBoundary>
        )}
        <ChatComposer view={view} addFiles={addFiles} />
        {dragging && <DropHint target={target} />}
      </section>
      <SideArea view={view} />
    </div>
  );
}

interface ChatComposerProps {
  view: OpenChat;
  addFiles: (files: readonly File[]) => void;
}

/** A component of its own: it subscribes to the messages, which change with every frame while an answer streams in. */
function ChatComposer({ view, addFiles }: ChatComposerProps) {
  const { chat, agent } = view;
  // Reduces the messages to one boolean, which is false as long as none have loaded.
  const running = useAppStore(
    ({ messages }) => messages[chat.id]?.some(({ status }) => status === 'streaming') ?? false,
  );
  const drafts = useAttachmentQueue(chat.id);
  const myId = useMyUserId();
  // A direct message without a partner has nobody to read it, so a notice replaces the composer.
  // The return stands after the hooks, because React needs the same hooks in each render.
  if (isDirectMessage(chat) && !dmPartner(chat, myId)) {
    return (
      <OverlayBoundary>
        <NoReader chatId={chat.id} />
      </OverlayBoundary>
    );
  }
  const notice = chat.type === 'group' && (
    <OverlayBoundary>
      <UnreadAnswer view={view} />
    </OverlayBoundary>
  );
  return (
    <Composer
      chat={chat}
      agent={agent}
      running={running}
      drafts={drafts}
      addFiles={addFiles}
      notice={notice}
    />
  );
}

/** The shortcut ⌘⇧A, which calls the agent from anywhere in the page. */
function useCallShortcut(agent: Agent | undefined): void {
  // The effect depends on the id alone, so a new agent object with the same id, such as after a
  // change of status, doesn't attach the listener again.
  const agentId = agent?.id;
  useEffect(() => {
    if (!agentId) return;
    const press = (event: KeyboardEvent) => {
      // Ctrl works as well as ⌘. With Shift held the key usually arrives as "A", hence the lower
      // case.
      if (!(event.metaKey || event.ctrlKey) || !event.shiftKey || event.key.toLowerCase() !== 'a') return;
      event.preventDefault();
      navigate({ section: 'call', id: agentId });
    };
    window.addEventListener('keydown', press);
    // Must get the same function that was added, otherwise the old listener would stay and open
    // the previous agent's call.
    return () => window.removeEventListener('keydown', press);
  }, [agentId]);
}
