/*
 * Renders the scrollable list of chats, with a search field above it and, while no search runs,
 * the entries that need the person. The store's records are gathered into one memoized object,
 * from which chatLines or foundLines computes the lines, depending on whether there is a query.
 * Only the first part of these lines is rendered, and EndMark asks for more. Scroll position and
 * line count live in a module variable, so they outlast the component; a search neither uses nor
 * changes the saved scroll position.
 */
import { ALL_DEPARTMENTS, activeFilter, departmentTree, NO_DEPARTMENT } from '@norv/shared/team/departments';
import { useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { navigate, type Route } from '../../client/router.ts';
import { useHasUnread } from '../../client/seen.ts';
import { selectNeedsYou, useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useToday } from '../../client/use-today.ts';
import { SidebarNeedsYou } from '../../shell/sidebar/needs-you-group.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { ListTreeIcon, MessagesSquareIcon, TagIcon, UserPlusIcon } from '../../ui/icons.ts';
import { EndMark } from '../../ui/layout/end-mark.tsx';
import {
  DepartmentIcon,
  type DepartmentView,
  NoDepartmentIcon,
  setDepartmentView,
  useDepartments,
  useDepartmentView,
} from '../../widgets/departments/departments.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { PageHeader } from '../../widgets/page.tsx';
import { usePeople } from '../../widgets/records/people.tsx';
import { openNewRound } from '../../widgets/records/rounds.tsx';
import { memorySearchRoute } from '../../work/memory/search-route.ts';
import { chatLines, foundLines, type ListRecords } from './lines.ts';
import { ListLine } from './list-line.tsx';

/**
 * One constant object, so that SidebarNeedsYou gets the same route on every render.
 */
const LIST: Route = { section: 'chats' };

/** Number of lines that are rendered at first, and added whenever the person scrolls near the end. */
const STEP = 40;

/** Scroll position and number of rendered lines, restored when the person returns from a chat. */
const savedPosition = { top: 0, rendered: STEP };

/** The list of all chats, for narrow windows without a sidebar. */
export function ChatList({ className }: { className?: string }) {
  // The field shows this text at once, while the query below may lag behind it. The button for the
  // memory search therefore uses the text itself, which also keeps its upper and lower case.
  const [text, setText] = useState('');
  // Deferred, so that typing stays fast with a thousand chats.
  const query = useDeferredValue(text).trim().toLowerCase();
  const records = useListRecords();
  const view = useDepartmentView();
  // Computed again only if the records, the view or the query change, not on each key press or
  // when more lines are rendered. A query of nothing but spaces is trimmed to an empty one and
  // shows the normal list.
  const lines = useMemo(
    () => (query ? foundLines(records, query) : chatLines(records, view)),
    [records, view, query],
  );
  const { rendered, renderMore, list, onScroll } = useRenderedLines(query);
  const today = useToday();
  // The rule hides itself if it is the first child, which happens during a search or when nothing
  // needs the person. EndMark is there only while lines are left: with 100 lines, the list grows
  // from 40 to 80 and then to 120, where slice simply ends at 100 and the mark disappears.
  return (
    <div className={cx('flex min-h-0 flex-1 flex-col', className)}>
      <PageHeader title="Chats" actions={<Actions view={view} />} />
      <div ref={list} onScroll={onScroll} className="min-h-0 flex-1 overflow-auto overscroll-contain">
        <div className="px-3 pt-3 pb-1">
          <SearchInput label="Alle Chats durchsuchen" value={text} onChange={setText} />
        </div>
        {!query && view.view === 'tags' && <DepartmentChips filter={view.filter} />}
        <div className="relative px-1.5 pt-1 pb-4">
          {!query && <SidebarNeedsYou route={LIST} hiddenIfEmpty />}
          <hr className="mx-2.5 my-1.5 border-line first:hidden" />
          {lines.slice(0, rendered).map((line) => (
            <ListLine key={line.id} line={line} today={today} />
          ))}
          {rendered < lines.length && <EndMark onNear={renderMore} />}
          {query && (
            <div className="flex justify-center py-3">
              <Button onClick={() => navigate(memorySearchRoute(text.trim()))}>Im Gedächtnis suchen</Button>
            </div>
          )}
        </div>
      </div>
    </div>
  );
}

/**
 * Each record list has its own subscription. The fallback is the shared emptyList, because a new
 * array on each call would look like a change to the store and to the memo below.
 */
function useListRecords(): ListRecords {
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const departments = useDepartments();
  const needsYou = useAppStore(selectNeedsYou);
  const hasPeople = usePeople().length > 0;
  const myId = useMyUserId();
  const isNew = useHasUnread();
  // The object keeps its identity until one of its parts changes. Without the memo, the lines
  // would be computed on every render, even while the person only types. A new value added to
  // ListRecords has to be listed in the dependencies, too.
  return useMemo(
    () => ({ chats, agents, projects, departments, needsYou, hasPeople, myId, isNew }),
    [chats, agents, projects, departments, needsYou, hasPeople, myId, isNew],
  );
}

/** Controls how many lines are rendered and restores the scroll position. A search starts at the top. */
function useRenderedLines(query: string) {
  const list = useRef<HTMLDivElement>(null);
  // The count is stored with the query it was made for. If the query changes, the count no longer
  // fits and the next line falls back to STEP in the same render, without an effect that resets
  // it.
  const [place, setPlace] = useState({ query, rendered: savedPosition.rendered });
  const rendered = place.query === query ? place.rendered : STEP;

  // Runs before the browser paints, so the list is never seen at the wrong position first. It
  // relies on the saved number of lines being rendered already: with fewer lines, the browser
  // would limit scrollTop to the shorter content.
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = query ? 0 : savedPosition.top;
  }, [query]);
  // The count of a search is not saved, so that returning from a chat brings back the length of
  // the normal list.
  useEffect(() => {
    if (!query) savedPosition.rendered = rendered;
  }, [query, rendered]);

  return {
    list,
    rendered,
    // Counts from the lines of this render, so two calls before the next render add STEP only
    // once.
    renderMore: () => setPlace({ query, rendered: rendered + STEP }),
    onScroll() {
      if (!query && list.current) savedPosition.top = list.current.scrollTop;
    },
  };
}

/**
 * The two buttons for the department view appear only if there are departments; the buttons for a
 * new round and a new agent are always there.
 */
function Actions({ view }: { view: DepartmentView }) {
  const departments = useDepartments();
  return (
    <>
      {departments.length > 0 && (
        <>
          <IconButton
            label="Verschachtelt nach Abteilungen"
            side="bottom"
            aria-pressed={view.view === 'nested'}
            onClick={() => setDepartmentView({ view: 'nested' })}
          >
            <ListTreeIcon aria-hidden />
          </IconButton>
          <IconButton
            label="Flach mit Tags"
            side="bottom"
            aria-pressed={view.view === 'tags'}
            onClick={() => setDepartmentView({ view: 'tags' })}
          >
            <TagIcon aria-hidden />
          </IconButton>
        </>
      )}
      <IconButton
        label="Neue Runde"
        tooltip="Neue Runde — mehrere Agenten in einem Chat"
        side="bottom"
        onClick={openNewRound}
      >
        <MessagesSquareIcon aria-hidden />
      </IconButton>
      <IconButton
        label="Neuen Agenten über den Norvd-Chat anlegen"
        side="bottom"
        onClick={() => void openCeoChat()}
      >
        <UserPlusIcon aria-hidden />
      </IconButton>
    </>
  );
}

/** Buttons of the flat view that filter the list by department. */
function DepartmentChips({ filter }: { filter: string }) {
  const departments = useDepartments();
  if (departments.length === 0) return null;
  const active = activeFilter(filter, departments);
  // Only root departments get a chip. Chats of a department below are found under its root, as the
  // test for the filter "arbeit" in lines.test.ts shows.
  const chips = [
    { id: ALL_DEPARTMENTS, name: 'Alle', icon: null },
    ...departmentTree(departments).map(({ root }) => ({
      id: root.id,
      name: root.name,
      icon: <DepartmentIcon department={root} />,
    })),
    { id: NO_DEPARTMENT, name: 'Ohne', icon: <NoDepartmentIcon aria-hidden /> },
  ];
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields
    <div
      role="group"
      aria-label="Abteilung"
      data-scrolls-sideways=""
      className="flex gap-1.5 overflow-x-auto px-3 py-2 [scrollbar-width:none]"
    >
      {chips.map(({ id, name, icon }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === active}
          onClick={() => setDepartmentView({ filter: id })}
          className="flex h-8 flex-none items-center gap-1.5 rounded-full border border-line px-3 text-ui font-medium text-text-2 aria-pressed:border-strong aria-pressed:bg-strong aria-pressed:text-on-strong [&>.lucide]:size-3.5"
        >
          {icon}
          {name}
        </button>
      ))}
    </div>
  );
}
