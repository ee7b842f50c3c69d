/*
 * Lists the chats between people in the sidebar, the one with the latest activity first, and
 * offers a menu to start another. DirectMessagesGroup reads the chats from the store, works out
 * the open, unread and typing state of each one and hands it to a row as plain booleans. The rows
 * are memoized on these props, so a change in one chat's typing state doesn't force the other rows
 * to render again.
 */
import type { Chat } from '@norv/shared/records/chat';
import { memo } from 'react';
import { DirectMessageMenu } from '../../chat/rounds/direct-message-menu.tsx';
import { useTypingByChat } from '../../client/events/typing.ts';
import { memoizePerList } from '../../client/lookup.ts';
import type { Route } from '../../client/router.ts';
import { byLatestActivity, chatDisplayName, isDirectMessage } from '../../client/rules/chats.ts';
import { personInitials } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Avatar } from '../../ui/display/avatar.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { MessageCircleIcon, PlusIcon } from '../../ui/icons.ts';
import { SidebarGroup, SidebarItem } from '../../ui/layout/sidebar.tsx';
import { usePeople } from '../../widgets/records/people.tsx';
import { useIsNew } from './chat-state.ts';
import { SidebarLink } from './link.tsx';

/**
 * filter makes a new array, so the in-place sort leaves the store's list untouched. Without the
 * memo, each store read would produce a different array even when no chat had changed.
 */
const selectDirectMessages = memoizePerList((chats: readonly Chat[]) =>
  chats.filter(isDirectMessage).sort(byLatestActivity),
);

/** Conversations between people. Renders nothing when there are no other people. */
export function DirectMessagesGroup({ route }: { route: Route }) {
  const people = usePeople();
  const chats = useAppStore(({ app }) => selectDirectMessages(app?.chats ?? emptyList));
  // Undefined outside the chats section, so no row is active there and no chat is exempt from the
  // unread mark.
  const openId = route.section === 'chats' ? route.id : undefined;
  const isNew = useIsNew(openId);
  const typingIn = useTypingByChat();
  // Existing chats keep the group visible even when the list of people is empty. The check has to
  // come after all hooks, which must run on every render.
  if (people.length === 0 && chats.length === 0) return null;
  return (
    <SidebarGroup
      label="Direktnachrichten"
      action={
        <DirectMessageMenu
          trigger={
            <IconButton
              label="Neue Direktnachricht"
              tooltip="Direktnachricht an einen Menschen im Team"
              size="xs"
              side="right"
            >
              <PlusIcon aria-hidden />
            </IconButton>
          }
        />
      }
    >
      {chats.map((chat) => (
        <PersonRow
          key={chat.id}
          chat={chat}
          active={chat.id === openId}
          isNew={isNew(chat)}
          isTyping={typingIn(chat.id).length > 0}
        />
      ))}
      {chats.length === 0 && (
        <SidebarItem
          label="Jemandem aus dem Team schreiben"
          icon={<MessageCircleIcon aria-hidden />}
          menu={(trigger) => <DirectMessageMenu trigger={trigger} align="start" />}
          className="[&_.ui-side-label]:whitespace-normal [&>.ui-side-item]:h-auto [&>.ui-side-item]:min-h-(--control) [&>.ui-side-item]:py-1"
        />
      )}
    </SidebarGroup>
  );
}

interface PersonRowProps {
  chat: Chat;
  active: boolean;
  isNew: boolean;
  /**
   * Takes the trailing place before isNew: a chat with both shows only the typing dot, while its
   * label stays strong.
   */
  isTyping: boolean;
}

const PersonRow = memo(function PersonRow({ chat, active, isNew, isTyping }: PersonRowProps) {
  // The name depends on who is looking, hence the own user id. The avatar's initials and the
  // typing title are derived from the same name.
  const name = chatDisplayName(chat, useMyUserId());
  return (
    <SidebarLink
      to={{ section: 'chats', id: chat.id }}
      label={name}
      icon={<Avatar size="sm">{personInitials(name)}</Avatar>}
      active={active}
      strong={isNew}
      trailing={
        isTyping ? (
          <StatusDot tone="working" pulse title={`${name} schreibt …`} />
        ) : (
          isNew && <StatusDot tone="accent" title="Neue Nachrichten" />
        )
      }
    />
  );
});
