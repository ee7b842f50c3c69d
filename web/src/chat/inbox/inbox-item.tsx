/*
 * Draws one entry of the inbox: a line with its origin, date and a link into the chat, and below
 * it the message's card. The entry keeps no state; the caller decides through `marked` whether it
 * is highlighted. The origin is looked up in the app store from the message's chat id, so it
 * follows changes to the chat or project.
 */
import type { Message } from '@norv/shared/records/message';
import { CardTypeIcon } from '../../cards/card-type-icon.tsx';
import { MessageCard } from '../../cards/message-card.tsx';
import { formatShortDate } from '../../client/format.ts';
import { routeHash } from '../../client/router.ts';
import { isMainChat } from '../../client/rules/chats.ts';
import { selectChat, selectProject } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { ArrowRightIcon, FolderIcon } from '../../ui/icons.ts';
import { showMessage } from '../../widgets/show-message.ts';

/** The element id of an inbox item. */
export function itemElementId(messageId: string): string {
  // The inbox screen finds the element to scroll to through this same function, so a change of the
  // format stays consistent as long as both sides call it. The message `m1` gets `bd-m1`.
  return `bd-${messageId}`;
}

/** One inbox item: where it comes from, and its card with all actions. */
export function InboxItem({ item, marked }: { item: Message; marked: boolean }) {
  // The outline is present in both states and changes only its colour, so marking an entry can
  // fade and does not move the layout.
  return (
    <article
      id={itemElementId(item.id)}
      className={cx(
        'w-full max-w-lg scroll-my-4 rounded-card outline-2 outline-offset-8 transition-[outline-color] duration-300',
        marked ? 'outline-waiting-dot' : 'outline-transparent',
      )}
    >
      <p className="mb-2 flex items-center gap-x-2 max-xs:flex-wrap text-label text-text-3">
        {item.card && <CardTypeIcon type={item.card.type} className="flex-none" />}
        <span className="flex min-w-0 items-center gap-x-1 max-xs:flex-[1_1_75%] max-xs:flex-wrap">
          <Origin item={item} />
          <span className="flex-none">· {formatShortDate(item.created)}</span>
        </span>
        <a
          href={routeHash({ section: 'chats', id: item.chatId })}
          onClick={() => showMessage(item)}
          className="relative ml-auto flex flex-none items-center gap-1 after:absolute after:-inset-2 hover:text-text"
        >
          Im Chat ansehen
          <ArrowRightIcon aria-hidden className="size-3.5" />
        </a>
      </p>
      <MessageCard message={item} />
    </article>
  );
}

/**
 * Prefers the project to the chat: an entry from a project's chat links to the project, another
 * one shows its chat's name without a link.
 */
function Origin({ item }: { item: Message }) {
  const chat = useAppStore((state) => selectChat(state, item.chatId));
  const project = useAppStore((state) => selectProject(state, chat?.projectId));
  if (project) {
    return (
      <a
        href={routeHash({ section: 'projects', id: project.id })}
        className="flex min-w-0 items-center gap-1 hover:text-text"
      >
        <FolderIcon aria-hidden className="size-3.5 flex-none" />
        <span className="truncate">{project.name}</span>
      </a>
    );
  }
  // The message can be there while its chat is not in the store, and then there is no title to
  // show.
  if (!chat) return <span>Chat</span>;
  return <span className="truncate">{isMainChat(chat) ? 'Norvd-Chat' : `Chat mit ${chat.title}`}</span>;
}
