/*
 * Renders the CEO's entry in the sidebar and, unless closed, the first conversations below it.
 * CeoEntry owns the open state, which it keeps in storage, and computes the conversations and the
 * check for new messages that Conversations reuses. The entry itself signals only what the list
 * does not show: waiting decisions when there is no tasks view, and news in conversations that are
 * hidden. While there is no CEO, the chat with the reception takes the place of the conversations'
 * first row.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { memo, useMemo, useState } from 'react';
import { ConversationMenu } from '../../chat/ceo/conversation-menu.tsx';
import type { Route } from '../../client/router.ts';
import { ceoChats, chatTopic, isCeoChat, isMainChat } from '../../client/rules/chats.ts';
import { selectAgent, selectNeedsYou, useTasksView } from '../../client/selectors.ts';
import { readStorage, writeStorage } from '../../client/storage.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { CeoFigure } from '../../figures/agent-figure.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge, CountBadge, StatusDot } from '../../ui/display/badge.tsx';
import { ChevronRightIcon, EllipsisIcon, PinIcon, PlusIcon } from '../../ui/icons.ts';
import { SidebarItem, useSidebar } from '../../ui/layout/sidebar.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { useIsNew } from './chat-state.ts';
import { SidebarLink, useLeaveSidebar } from './link.tsx';

/**
 * Holds 'closed' or 'open'.
 */
const LISTED_KEY = 'norv.ceo.talks';
/**
 * The number of conversations below the entry. It also decides which ones count as hidden, so both
 * uses have to share it.
 */
const LISTED = 5;

/** The CEO's entry, with the latest conversations below it. */
export function CeoEntry({ route }: { route: Route }) {
  // Anything other than 'closed' means open, including a missing value on the first visit. The
  // function form reads the storage only when the component mounts.
  const [listed, setListed] = useState(() => readStorage(LISTED_KEY) !== 'closed');
  const sidebar = useSidebar();
  const ceo = useAppStore((state) => selectAgent(state, CEO_ID));
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  // Memoized because the entry also renders for changes of the route and of the waiting count,
  // which leave the chats as they are.
  const conversations = useMemo(() => ceoChats(chats), [chats]);
  const tasksView = useTasksView();
  // Selects the number and not the list, so a new list of the same length does not count as a
  // change.
  const waiting = useAppStore((state) => selectNeedsYou(state).length);
  // Counted here only without the tasks view, where there is no inbox to show what is waiting.
  const decisions = tasksView ? 0 : waiting;
  const isNew = useIsNew(route.section === 'chats' ? route.id : undefined);
  // With 7 conversations and the list open, slice(5) checks the sixth and seventh. With the list
  // closed, slice(0) checks all of them. News in a visible row is left to that row, so it is not
  // signalled twice.
  const hiddenNews = conversations.slice(listed ? LISTED : 0).some(isNew);
  // Also names the entry while there is no CEO agent.
  const name = ceo?.name ?? 'CEO';

  // Both lines derive from the listed value of this render, so the storage and the state end up
  // the same.
  function toggle(): void {
    writeStorage(LISTED_KEY, listed ? 'closed' : 'open');
    setListed(!listed);
  }

  // On a narrow sidebar the entry leads to the overview of conversations, otherwise to the chats
  // without an id, and either destination marks it as active. At its end there is room for one
  // sign: waiting decisions come before news, and the model's name appears only if there is
  // neither.
  return (
    <SidebarLink
      to={{ section: sidebar?.narrow ? 'ceo' : 'chats' }}
      label={name}
      icon={<CeoFigure className="w-5" />}
      active={route.section === 'ceo' || (route.section === 'chats' && !route.id)}
      strong={hiddenNews}
      trailing={
        decisions > 0 ? (
          <CountBadge
            count={decisions}
            label={decisions === 1 ? 'Entscheidung wartet auf dich' : 'Entscheidungen warten auf dich'}
          />
        ) : hiddenNews ? (
          <StatusDot tone="accent" title="Neue Nachricht vom CEO" />
        ) : (
          // The folded sidebar has no room for text.
          !sidebar?.folded && ceo?.model && <Badge>{capitalised(ceo.model)}</Badge>
        )
      }
      action={
        <IconButton
          label={listed ? 'Gespräche zuklappen' : 'Gespräche zeigen'}
          size="xs"
          side="right"
          aria-expanded={listed}
          onClick={toggle}
        >
          <ChevronRightIcon aria-hidden className={cx('transition-[rotate]', listed && 'rotate-90')} />
        </IconButton>
      }
      sub={listed && <Conversations conversations={conversations} route={route} isNew={isNew} />}
    />
  );
}

interface ConversationsProps {
  conversations: readonly Chat[];
  route: Route;
  /**
   * Passed down so that the rows and the entry judge news against the same open chat.
   */
  isNew: (chat: Chat) => boolean;
}

/**
 * The reception appears only once it has a last message, so an unused chat adds no row. The link
 * to all conversations names their number only if some are not listed: 7 give "Alle 7 Gespräche
 * →", while 5 give "Alle Gespräche →".
 */
function Conversations({ conversations, route, isNew }: ConversationsProps) {
  const leave = useLeaveSidebar();
  const openId = route.section === 'chats' ? route.id : undefined;
  // A boolean, so other changes to the CEO agent do not affect this selection.
  const hasCeo = useAppStore((state) => selectAgent(state, CEO_ID) !== undefined);
  // While there is no CEO, list the conversation with the reception instead.
  const main = useAppStore(({ app }) => (hasCeo ? undefined : app?.chats.find(isMainChat)));
  // Keeps the link to all conversations when the list is empty but archived ones exist, which
  // would otherwise have no way in from here.
  const hasArchive = useAppStore(({ app }) => app?.chats.some((chat) => isCeoChat(chat) && chat.archived));
  return (
    <>
      <SidebarItem
        label="Neues Gespräch"
        icon={<PlusIcon aria-hidden />}
        active={route.section === 'chats' && !route.id}
        onClick={() => leave(() => void openCeoChat())}
      />
      {main?.lastMessage && (
        <SidebarLink
          to={{ section: 'chats', id: main.id }}
          label={RECEPTION_NAME}
          active={main.id === openId}
          strong={isNew(main)}
          trailing={isNew(main) && <NewDot />}
        />
      )}
      {conversations.slice(0, LISTED).map((chat) => (
        <SidebarCeoTalkRow key={chat.id} chat={chat} active={chat.id === openId} isNew={isNew(chat)} />
      ))}
      {(conversations.length > 0 || hasArchive) && (
        <SidebarLink
          to={{ section: 'ceo' }}
          label={
            conversations.length > LISTED ? `Alle ${conversations.length} Gespräche →` : 'Alle Gespräche →'
          }
          active={route.section === 'ceo'}
          className="[&>.ui-side-item]:text-text-3"
        />
      )}
    </>
  );
}

interface TalkRowProps {
  chat: Chat;
  active: boolean;
  isNew: boolean;
}

/**
 * Receives isNew as a boolean and not as the function, so memo can skip the row until its chat
 * object or one of the flags changes.
 */
const SidebarCeoTalkRow = memo(function SidebarCeoTalkRow({ chat, active, isNew }: TalkRowProps) {
  // Serves as label, tooltip and part of the menu's name, so that screen readers can tell the
  // menus of several rows apart. In the trailing place, the dot for news takes precedence over the
  // pin.
  const topic = chatTopic(chat);
  return (
    <SidebarLink
      to={{ section: 'chats', id: chat.id }}
      label={topic}
      title={topic}
      active={active}
      strong={isNew}
      trailing={isNew ? <NewDot /> : chat.pinned && <PinIcon aria-hidden className="size-3 opacity-60" />}
      action={
        <ConversationMenu
          chat={chat}
          trigger={
            <IconButton label={`Gespräch „${topic}“: Menü`} size="xs" tooltip={false}>
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        />
      }
    />
  );
});

/**
 * The dot has no title here, so the hidden text carries the meaning for screen readers.
 */
function NewDot() {
  return (
    <>
      <StatusDot tone="accent" />
      <span className="sr-only">neu</span>
    </>
  );
}

/**
 * Changes only the first character: 'fast' becomes 'Fast'. An empty word stays empty, because
 * charAt(0) then returns an empty string.
 */
function capitalised(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1);
}
