/*
 * Gathers everything that waits for the person into one sidebar group: inbox items, rounds,
 * blocked tasks and unread notices, in this order. SidebarNeedsYou derives the four lists from the
 * store on render, and ItemRow draws a single inbox item. Whether the tasks view is on decides
 * which items are listed, what the group is called and where an item leads: to its entry in the
 * needs-you section, or to its message in the chat.
 */
import { cardSummary } from '@norv/shared/messages/needs-you';
import type { Message } from '@norv/shared/records/message';
import { counted } from '@norv/shared/text';
import { useState } from 'react';
import { CardTypeIcon } from '../../cards/card-type-icon.tsx';
import { formatShortDate } from '../../client/format.ts';
import { byId, memoizePerList } from '../../client/lookup.ts';
import { navigate, type Route } from '../../client/router.ts';
import { chatDisplayName } from '../../client/rules/chats.ts';
import { taskDecisionMessage } from '../../client/rules/decisions.ts';
import {
  blockedTasks,
  chatNeedsYouItems,
  needsYouSender,
  projectOfItem,
  roundsWaitingFor,
  sortNeedsYou,
} from '../../client/rules/needs-you.ts';
import { useMyUserId, useTasksView } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { CountBadge } from '../../ui/display/badge.tsx';
import { BellIcon, CheckIcon, ChevronRightIcon, TriangleAlertIcon, UsersIcon } from '../../ui/icons.ts';
import { SidebarGroup, SidebarItem } from '../../ui/layout/sidebar.tsx';
import { showMessage } from '../../widgets/show-message.ts';
import { useNewNotices } from './chat-state.ts';
import { SECONDARY_HIGHLIGHT, SidebarLink, useLeaveSidebar } from './link.tsx';

/**
 * Applies to inbox items, blocked tasks and notices separately. Rounds are not cut.
 */
const SIDEBAR_NEEDS_YOU_LIMIT = 3;

/**
 * Both sorters live at module level so that their memoized results outlast a render. The store
 * selector below can then return the same array for an unchanged inbox.
 */
const sorted = memoizePerList(sortNeedsYou);
const sortedInChats = memoizePerList((items: readonly Message[]) => sortNeedsYou(chatNeedsYouItems(items)));

/**
 * The group "Wartet auf dich": the inbox items, the most urgent first, rounds, blocked tasks, and unread notices. An
 * empty group says that everything is done, unless it is `hiddenIfEmpty`.
 */
export function SidebarNeedsYou({ route, hiddenIfEmpty }: { route: Route; hiddenIfEmpty?: boolean }) {
  const tasksView = useTasksView();
  // With the tasks view the whole inbox is listed, otherwise only the items that chatNeedsYouItems
  // keeps.
  const items = useAppStore(({ needsYou }) => (tasksView ? sorted : sortedInChats)(needsYou));
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList);
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  const myId = useMyUserId();
  // A blocked task whose decision is already among the items would appear twice. The check uses
  // all items and not just the displayed ones, so such a task may be represented only in the
  // number of further items.
  const blocked = blockedTasks(tasks, chats, myId).filter(({ id }) => !taskDecisionMessage(items, id));
  const rounds = roundsWaitingFor(chats, myId);
  // Notices of the open chat are left out, so opening a chat removes its notices from this group.
  const notices = useNewNotices(route.section === 'chats' ? route.id : undefined);
  // Nothing sets this back to false, so the notices stay expanded until the group unmounts.
  const [showsAllNotices, setShowsAllNotices] = useState(false);
  // Five notices show three rows and an entry for two more. After a click on it both lengths are
  // equal and the entry disappears.
  const shownNotices = showsAllNotices ? notices : notices.slice(0, SIDEBAR_NEEDS_YOU_LIMIT);
  const leave = useLeaveSidebar();
  // Negative for fewer than three items, which is why the row for the rest checks for more than
  // zero. Five items give 2.
  const more = items.length - SIDEBAR_NEEDS_YOU_LIMIT;
  // Takes in all four lists, whereas the badge in the heading counts only items and rounds. With a
  // single blocked task the badge gets 0, yet the group isn't empty.
  const isEmpty = items.length + rounds.length + blocked.length + notices.length === 0;
  if (isEmpty && hiddenIfEmpty) return null;
  return (
    <SidebarGroup
      label={
        <span className="flex items-center gap-2">
          {tasksView ? 'Braucht dich' : 'Wartet auf dich'}
          <CountBadge count={items.length + rounds.length} />
        </span>
      }
      action={
        tasksView && items.length > 0 ? (
          <button
            type="button"
            title="Alle anzeigen"
            onClick={() => leave(() => navigate({ section: 'needs-you' }))}
            className="rounded-small px-1 text-label hover:text-text"
          >
            Alle
          </button>
        ) : undefined
      }
    >
      {items.slice(0, SIDEBAR_NEEDS_YOU_LIMIT).map((item) => (
        <ItemRow key={item.id} item={item} route={route} tasksView={tasksView} />
      ))}
      {more > 0 &&
        (tasksView ? (
          <SidebarLink
            to={{ section: 'needs-you' }}
            label={`${more} weitere`}
            trailing={<ChevronRightIcon aria-hidden />}
          />
        ) : (
          <li className="px-2 py-1 text-label text-text-3">{more} weitere</li>
        ))}
      {rounds.map(({ id, title }) => (
        <SidebarLink
          key={id}
          to={{ section: 'chats', id }}
          label={title}
          text="wartet auf dich"
          icon={<UsersIcon aria-hidden />}
        />
      ))}
      {blocked.slice(0, SIDEBAR_NEEDS_YOU_LIMIT).map(({ id, title }) => (
        <SidebarLink
          key={id}
          to={{ section: 'tasks', id }}
          label={title}
          text="blockiert"
          icon={<TriangleAlertIcon aria-hidden />}
        />
      ))}
      {shownNotices.map(({ id, chat, text, created }) => (
        <SidebarLink
          key={id}
          to={{ section: 'chats', id: chat.id }}
          label={text}
          title={text}
          text={`${chatDisplayName(chat, myId)} · ${formatShortDate(created)}`}
          icon={<BellIcon aria-hidden />}
        >
          <span className="line-clamp-2 whitespace-normal wrap-anywhere">{text}</span>
        </SidebarLink>
      ))}
      {notices.length > shownNotices.length && (
        <SidebarItem
          label={counted(notices.length - shownNotices.length, 'weiterer Hinweis', 'weitere Hinweise')}
          icon={<BellIcon aria-hidden />}
          onClick={() => setShowsAllNotices(true)}
        />
      )}
      {isEmpty &&
        (tasksView ? (
          <SidebarLink
            to={{ section: 'needs-you' }}
            label="Alles erledigt"
            icon={<CheckIcon aria-hidden />}
            active={route.section === 'needs-you'}
          />
        ) : (
          <li className="flex h-(--control) items-center gap-2.5 px-2 text-text-3">
            <CheckIcon aria-hidden className="mx-0.5" />
            Alles erledigt
          </li>
        ))}
    </SidebarGroup>
  );
}

function ItemRow({ item, route, tasksView }: { item: Message; route: Route; tasksView: boolean }) {
  // Looked up here and not in the group, so each row subscribes to just the sender and project
  // name it displays.
  const sender = useAppStore(({ app }) =>
    needsYouSender(item, app?.chats ?? emptyList, app?.agents ?? emptyList),
  );
  // Undefined when no project is found. The line below the summary drops missing parts, so no
  // stray separator remains.
  const project = useAppStore(
    ({ app }) => byId(app?.projects, projectOfItem(item, app?.chats ?? emptyList))?.name,
  );
  // The same route serves as link target and for the active check. Without the tasks view, all
  // items of the open chat therefore count as active, and SECONDARY_HIGHLIGHT keeps that highlight
  // quiet.
  const to: Route = tasksView ? { section: 'needs-you', id: item.id } : { section: 'chats', id: item.chatId };
  // Serves as label, title and visible text. Opening the row without the tasks view also calls
  // showMessage before the navigation, since the route names only the chat and not the message.
  const summary = cardSummary(item);
  return (
    <SidebarLink
      to={to}
      onOpen={() => tasksView || showMessage(item)}
      label={summary}
      title={summary}
      text={[sender, project, formatShortDate(item.created)].filter(Boolean).join(' · ')}
      icon={item.card && <CardTypeIcon type={item.card.type} />}
      active={route.section === to.section && route.id === to.id}
      className={SECONDARY_HIGHLIGHT}
    >
      {/* The last line often has the sum or the subject, by which two cards differ. A long address takes two lines. */}
      <span className="line-clamp-3 whitespace-normal wrap-anywhere">{summary}</span>
    </SidebarLink>
  );
}
