/*
 * Lists the CEO conversations from the app store, either the active or the archived ones, grouped
 * by date. The search combines two sources: titles and last messages are matched here on every
 * keystroke, while `useSnippets` asks the daemon after a short pause. Its excerpts both let a
 * conversation pass the filter and replace the text in its row. The chosen list and the search
 * text are local state, so they start afresh when the component is mounted again.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID } from '@norv/shared/team/people';
import { useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { routeHash } from '../../client/router.ts';
import { ceoChats, chatTopic, groupChatsByDate } from '../../client/rules/chats.ts';
import { useHasUnread } from '../../client/seen.ts';
import { selectAgent } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useDebounced } from '../../client/use-debounced.ts';
import { isTouchScreen, useAtLeast } from '../../client/viewport.ts';
import { CeoFigure } from '../../figures/agent-figure.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge, StatusDot } from '../../ui/display/badge.tsx';
import {
  ArchiveIcon,
  EllipsisIcon,
  MessageCircleIcon,
  PinIcon,
  PlusIcon,
  SearchIcon,
} from '../../ui/icons.ts';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { EmptyState, PageHeader } from '../../widgets/page.tsx';
import { SectionLabel } from '../../widgets/panel.tsx';
import { ConversationMenu } from './conversation-menu.tsx';
import { lastMessageText } from './last-message-text.ts';

type Shown = 'active' | 'archive';

/** The list of all conversations with the CEO, with search. */
export function CeoConversations() {
  const [search, setSearch] = useState('');
  const [shown, setShown] = useState<Shown>('active');
  const ceoName = useAppStore((state) => selectAgent(state, CEO_ID)?.name);
  // The shared `emptyList` keeps its identity between renders. A new array for each call would
  // make the two memos below recompute while `app` is not loaded.
  const chats = useAppStore<readonly Chat[]>(({ app }) => app?.chats ?? emptyList);
  const active = useMemo(() => ceoChats(chats), [chats]);
  // Both lists are needed whichever one is shown, because the subtitle and the archive option
  // display their sizes. Those counts ignore the search.
  const archived = useMemo(() => ceoChats(chats, true), [chats]);

  // Affects only the placeholder, which is shortened where the field is narrow.
  const roomy = useAtLeast('large');

  // Input of nothing but spaces becomes an empty query, which shows the whole list. The same
  // normalized text goes to the daemon, so the comparison at the end of `useSnippets` works.
  const query = search.trim().toLowerCase();
  const snippets = useSnippets(query);
  // Any one match is enough. Titles and last messages give results before the daemon answers, and
  // still do if its request fails. Daemon hits merely let through conversations of the shown list:
  // one in the archive doesn't appear under the active ones.
  const list = (shown === 'archive' ? archived : active).filter(
    (chat) =>
      !query ||
      chatTopic(chat).toLowerCase().includes(query) ||
      snippets?.has(chat.id) ||
      chat.lastMessage?.text.toLowerCase().includes(query),
  );

  // A row prefers the daemon's excerpt to the last message, so that people see why it was found.
  // The title says "dem CEO" while the name is unknown or is just "CEO", and the search field
  // takes the focus only without a touch screen, where focus could open the keyboard over the
  // list.
  return (
    <>
      <PageHeader
        leading={<CeoFigure className="w-8" />}
        title={`Gespräche mit ${!ceoName || ceoName === 'CEO' ? 'dem CEO' : ceoName}`}
        subtitle={`${active.length} ${active.length === 1 ? 'Gespräch' : 'Gespräche'}${
          archived.length > 0 ? ` · ${archived.length} archiviert` : ''
        }`}
        actions={
          <Button onClick={() => void openCeoChat()} className="max-sm:px-3">
            <PlusIcon aria-hidden />
            {/* Phones show only the icon, to leave room for the title. */}
            <span className="max-sm:sr-only">Neues Gespräch</span>
          </Button>
        }
      />
      <div className="flex min-h-0 flex-1 flex-col overflow-auto">
        <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col px-4 py-5 md:px-6">
          <div className="mb-5 flex flex-wrap items-center gap-2">
            <SearchInput
              autoFocus={!isTouchScreen()}
              label="Gespräche durchsuchen"
              placeholder={`Gespräche durchsuchen${roomy ? ' — Titel und Inhalt' : ''} …`}
              value={search}
              onChange={setSearch}
              className="min-w-0 flex-[1_1_16rem]"
            />
            <SegmentedChoice<Shown>
              label="Welche Gespräche"
              value={shown}
              onChange={setShown}
              options={[
                { value: 'active', label: 'Aktiv' },
                { value: 'archive', label: `Archiv${archived.length > 0 ? ` ${archived.length}` : ''}` },
              ]}
            />
          </div>
          {groupChatsByDate(list).map(({ key, label, chats: group }) => (
            <section key={key} className="mb-6">
              <SectionLabel className="mb-1.5 px-3">{label}</SectionLabel>
              <ul>
                {group.map((chat) => (
                  <ConversationRow
                    key={chat.id}
                    chat={chat}
                    text={snippets?.get(chat.id) ?? lastMessageText(chat, ceoName)}
                  />
                ))}
              </ul>
            </section>
          ))}
          {list.length === 0 && <Empty searched={query !== ''} shown={shown} />}
        </div>
      </div>
    </>
  );
}

/**
 * One conversation as a link with a menu. `text` is the second line, already chosen by the list.
 */
function ConversationRow({ chat, text }: { chat: Chat; text: string }) {
  // The hook returns a test function, which is applied to this chat right away. The hook itself
  // must run on every render, so don't move it behind a condition.
  const isNew = useHasUnread()(chat);
  const topic = chatTopic(chat);
  // The menu sits beside the link, not inside it, because a button must not be nested in a link
  // and opening the menu should not navigate. It is positioned over the row, and the link's right
  // padding keeps text from running under it.
  return (
    <li className="ui-reveals relative flex items-center rounded-control hover:bg-quiet has-aria-expanded:bg-quiet">
      <a
        href={routeHash({ section: 'chats', id: chat.id })}
        className="grid min-w-0 flex-1 gap-0.5 rounded-control py-2.5 pr-11 pl-3"
      >
        <span className="flex min-w-0 items-center gap-2">
          {isNew && <StatusDot tone="accent" size="sm" title="neu" />}
          <span className={cx('truncate text-head', isNew ? 'font-semibold' : 'font-medium')}>{topic}</span>
          {chat.pinned && (
            <span role="img" aria-label="angeheftet" title="angeheftet" className="flex-none text-text-3">
              <PinIcon aria-hidden className="size-3.5" />
            </span>
          )}
          {chat.purpose === 'weekly' && <Badge>Herzschlag</Badge>}
          {chat.lastMessage && (
            <time className="ml-auto flex-none text-label text-text-3">
              {formatShortDate(chat.lastMessage.created)}
            </time>
          )}
        </span>
        <span className="truncate text-ui text-text-3">{text}</span>
      </a>
      <span className="ui-reveal absolute right-1.5">
        <ConversationMenu
          chat={chat}
          trigger={
            <IconButton label={`Gespräch „${topic}“: Menü`} tooltip={false} size="sm">
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        />
      </span>
    </li>
  );
}

function Empty({ searched, shown }: { searched: boolean; shown: Shown }) {
  // Comes first, so that a fruitless search in either list says that nothing was found instead of
  // claiming that the list is empty.
  if (searched) {
    return (
      <EmptyState
        icon={<SearchIcon aria-hidden />}
        title="Nichts gefunden"
        text="Weder im Titel noch im Inhalt eines Gesprächs."
      />
    );
  }
  return shown === 'archive' ? (
    <EmptyState
      icon={<ArchiveIcon aria-hidden />}
      title="Nichts im Archiv"
      text="Archivierte Gespräche erscheinen hier und lassen sich wiederherstellen."
    />
  ) : (
    <EmptyState
      icon={<MessageCircleIcon aria-hidden />}
      title="Noch keine Gespräche"
      text="Fang mit „Neues Gespräch“ an."
    />
  );
}

/**
 * Pause in typing before the daemon is asked, so that a quickly typed word doesn't cause a request
 * per letter.
 */
const SEARCH_AFTER_MS = 250;
/**
 * Shorter queries are matched only against titles and last messages.
 */
const SHORTEST_SEARCH = 2;

/**
 * Searches the conversations on the daemon. Returns the matching excerpts by chat id, or undefined until the answer
 * for the current query has arrived.
 */
function useSnippets(query: string): ReadonlyMap<string, string> | undefined {
  // A query that is too short becomes null, which never equals the query text. For "a" the
  // function therefore returns undefined, and the list falls back to its local matches.
  const searched = useDebounced(query.length < SHORTEST_SEARCH ? null : query, SEARCH_AFTER_MS, null);
  const { data } = useLoaded(searched, async () => {
    // A failed request counts as one without hits, so the search goes on with local matches and
    // shows no error.
    const hits = await api
      .searchCeoChats(searched ?? '')
      .then(listOf)
      .catch(() => []);
    // If a chat occurs more than once among the hits, its last snippet wins.
    return new Map(hits.map(({ chatId, snippet }) => [chatId, snippet]));
  });
  // The debounced text lags behind the typed one. After "ab" is extended to "abc", `searched` is
  // still "ab" for a moment, and its excerpts must not be shown for the new query.
  return searched === query ? data : undefined;
}
