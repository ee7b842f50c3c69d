/*
 * Shows the messages that wait for the person, grouped by day and narrowed by bucket, project and
 * department. The store supplies the messages and records; project and department are applied
 * first, then the bucket, and the result is split into days. When the address names an item, the
 * filters hiding it are reset before the page scrolls to it and highlights it for a moment.
 * Rounds, notices and blocked tasks, which are not among these messages, appear as links below the
 * list, or inside the empty state when there are no messages.
 */
import { type CardBucket, cardBucket } from '@norv/shared/messages/needs-you';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { useEffect, useMemo, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { routeHash } from '../../client/router.ts';
import {
  blockedTasks,
  CARD_BUCKET_LABELS,
  projectOfItem,
  roundsWaitingFor,
} from '../../client/rules/needs-you.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { type NewNotice, useNewNotices } from '../../shell/sidebar/chat-state.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Select, SelectItem, SelectSeparator } from '../../ui/controls/select.tsx';
import { cx } from '../../ui/cx.ts';
import { CheckCheckIcon, InboxIcon } from '../../ui/icons.ts';
import { scrollBehavior } from '../../ui/theme/motion.ts';
import { DepartmentFilter } from '../../widgets/departments/department-filter.tsx';
import { useDepartmentFilter } from '../../widgets/departments/departments.tsx';
import { ItemBoundary } from '../../widgets/item-boundary.tsx';
import { EmptyState, PageHeader } from '../../widgets/page.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { InboxItem, itemElementId } from './inbox-item.tsx';
import {
  filterShowing,
  type InboxFilter,
  type InboxRecords,
  inboxDays,
  inDepartment,
  inProject,
} from './items.ts';
import { useNextCardFocus } from './use-next-card-focus.ts';

/**
 * Used until the app state is there. A constant keeps the reference stable: an object built inside
 * the selector would count as a change each time and make the memoized filtering below run again.
 */
const NO_RECORDS: InboxRecords = { agents: [], chats: [], tasks: [], projects: [] };

/** The inbox: everything that waits for the person, with the actions to settle it here. */
export function NeedsYouScreen({ focusId }: { focusId: string | undefined }) {
  const items = useAppStore<readonly Message[]>((state) => state.needsYou);
  const records = useAppStore(({ app }): InboxRecords => app ?? NO_RECORDS);
  const myId = useMyUserId();
  const blocked = blockedTasks(records.tasks, records.chats, myId).length;
  const rounds = roundsWaitingFor(records.chats, myId);
  const notices = useNewNotices(undefined);
  // Either `false` or the element with the links. It is used below the list and in the empty
  // state, where it also decides the title: with links the person reads "Nichts zu entscheiden.",
  // without them "Alles erledigt."
  const elsewhere = blocked + rounds.length + notices.length > 0 && (
    <Elsewhere rounds={rounds} notices={notices} blocked={blocked} />
  );
  // Bucket and project start at `all` whenever the screen is mounted, while the department comes
  // from a hook under the key `needsYou`.
  const [bucket, setBucket] = useState<InboxFilter['bucket']>('all');
  const [project, setProject] = useState('all');
  const [department, setDepartment] = useDepartmentFilter('needsYou');

  // The bucket is left out here because `Buckets` counts these items: its numbers say what each
  // bucket would show under the chosen project and department.
  const filtered = useMemo(
    () =>
      items.filter((item) => inProject(item, project, records) && inDepartment(item, department, records)),
    [items, project, department, records],
  );
  const shown = bucket === 'all' ? filtered : filtered.filter((item) => cardBucket(item) === bucket);
  // Taken from the shown items, so the button that marks results as seen leaves alone those hidden
  // by a filter.
  const results = shown.filter(({ card }) => card?.type === 'result');
  // Counted over the unfiltered items, so the badge in the header keeps its number when a filter
  // changes.
  const decisions = items.filter((item) => cardBucket(item) === 'decide').length;
  const days = inboxDays(shown);

  // Runs when a focused item is found. Filters that already let the item through keep their value,
  // for example a project filter of `all` or of the item's own project.
  const marked = useFocusedItem(focusId, items, (item) => {
    const filter = filterShowing(item, { bucket, project, department }, records);
    setBucket(filter.bucket);
    setProject(filter.project);
    if (filter.department !== department) setDepartment(filter.department);
  });
  // Flattened across the days, so the ids stand in the order of the cards on the screen, which
  // differs from the order in `items`.
  const list = useNextCardFocus(days.flatMap((day) => day.items.map(({ id }) => id)));

  return (
    <>
      <PageHeader
        title="Braucht dich"
        subtitle={
          // Phones have no room for this text beside the button.
          <span className={cx(results.length > 1 && 'max-sm:hidden')}>
            Freigaben, Rückfragen, Vorschläge und Ergebnisse
            <span className="max-lg:hidden"> — direkt erledigbar</span>
          </span>
        }
        actions={
          <>
            {decisions > 0 && (
              <ToneBadge tone="waiting" className="mr-1 max-sm:hidden">
                {decisions} zu entscheiden
              </ToneBadge>
            )}
            {results.length > 1 && (
              <Button onClick={() => results.forEach(({ id }) => void api.markSeen(id).catch(() => {}))}>
                <CheckCheckIcon aria-hidden />
                Alle Ergebnisse gesehen
              </Button>
            )}
          </>
        }
      />
      <div className="flex min-h-0 flex-1 flex-col overflow-auto">
        <div className="mx-auto flex w-full max-w-[35rem] flex-1 flex-col px-4 py-5 max-xs:px-2 md:px-6">
          {items.length === 0 ? (
            <EmptyState
              icon={<InboxIcon aria-hidden />}
              title={elsewhere ? 'Nichts zu entscheiden.' : 'Alles erledigt.'}
              text="Hier landen Freigaben, Rückfragen, fertige Ergebnisse und Probleme — jeweils direkt erledigbar, ohne den Chat zu öffnen."
              action={elsewhere}
            />
          ) : (
            <div className="mb-6 flex flex-wrap items-center gap-2">
              <Buckets items={filtered} value={bucket} onChange={setBucket} />
              <div className="ml-auto flex min-w-0 flex-wrap gap-2">
                <DepartmentFilter value={department} onChange={setDepartment} compact />
                <ProjectFilter items={items} value={project} onChange={setProject} />
              </div>
            </div>
          )}
          {items.length > 0 && shown.length === 0 && (
            <p className="py-8 text-center text-ui text-text-3">Nichts in dieser Auswahl.</p>
          )}
          <ClickGuard ref={list}>
            {days.map(({ heading, items: ofDay }) => (
              <section key={heading} className="mb-8">
                <h2 className="mb-3 text-ui font-medium text-text-3">{heading}</h2>
                <div className="grid gap-6">
                  {ofDay.map((item) => (
                    <ItemBoundary key={item.id} item={item} text={item.text}>
                      <InboxItem item={item} marked={item.id === marked} />
                    </ItemBoundary>
                  ))}
                </div>
              </section>
            ))}
          </ClickGuard>
          {items.length > 0 && elsewhere}
        </div>
      </div>
    </>
  );
}

interface ElsewhereProps {
  rounds: readonly Chat[];
  notices: readonly NewNotice[];
  /** The number of blocked tasks. */
  blocked: number;
}

/** Links to what waits for the person without a card. Phones have no sidebar that shows it. */
function Elsewhere({ rounds, notices, blocked }: ElsewhereProps) {
  // Rounds and notices get one link each, to their chat. Blocked tasks share a single link to the
  // task list, however many there are.
  return (
    <div className="grid justify-items-center gap-2">
      {rounds.map(({ id, title }) => (
        <Button key={id} asChild>
          <a href={routeHash({ section: 'chats', id })}>
            <span className="truncate">{title}</span> wartet auf dich
          </a>
        </Button>
      ))}
      {notices.map(({ id, chat, text }) => (
        <Button key={id} asChild>
          <a href={routeHash({ section: 'chats', id: chat.id })} title={text}>
            <span className="truncate">{text}</span>
          </a>
        </Button>
      ))}
      {blocked > 0 && (
        <Button asChild>
          <a href={routeHash({ section: 'tasks' })}>
            {counted(blocked, 'Auftrag', 'Aufträge')} blockiert — ansehen
          </a>
        </Button>
      )}
    </div>
  );
}

interface BucketsProps {
  items: readonly Message[];
  value: InboxFilter['bucket'];
  onChange: (bucket: InboxFilter['bucket']) => void;
}

/**
 * Offers the buckets with their counts. An empty bucket is disabled unless it is the chosen one,
 * which can become empty when its last item is settled or another filter changes.
 */
function Buckets({ items, value, onChange }: BucketsProps) {
  // Needs an entry for every value that `cardBucket` returns, since adding 1 to a missing one
  // gives `NaN`. Two decisions and one result give `all` 3, `decide` 2, `proposal` 0 and `result`
  // 1.
  const counts = { all: items.length, decide: 0, proposal: 0, result: 0 };
  for (const item of items) counts[cardBucket(item)] += 1;
  // `all` is written first and therefore becomes the first button. The cast is needed because
  // `Object.entries` types the keys as plain strings.
  const buckets = Object.entries({ all: 'Alle', ...CARD_BUCKET_LABELS }) as ['all' | CardBucket, string][];
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields
    <div role="group" aria-label="Art" className="flex flex-wrap max-sm:-mx-1">
      {buckets.map(([bucket, label]) => (
        <Button
          key={bucket}
          variant="ghost"
          size="sm"
          aria-pressed={bucket === value}
          disabled={counts[bucket] === 0 && bucket !== value}
          onClick={() => onChange(bucket)}
          className="rounded-full aria-pressed:bg-pressed aria-pressed:text-text max-sm:px-1.5"
        >
          {label} <span className="font-normal tabular-nums text-text-3">{counts[bucket]}</span>
        </Button>
      ))}
    </div>
  );
}

interface ProjectFilterProps {
  items: readonly Message[];
  value: string;
  onChange: (project: string) => void;
}

/**
 * Gets the unfiltered items, so choosing one project does not remove the others from the list.
 */
function ProjectFilter({ items, value, onChange }: ProjectFilterProps) {
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  // Items without a project share the entry `none`. Three items, two from `prj_1` and one without
  // a project, give `prj_1` and `none`.
  const ids = new Set(items.map((item) => projectOfItem(item, chats) ?? 'none'));
  // The chosen entry stays in the list, also when its last inbox item is gone.
  if (value !== 'all') ids.add(value);
  // With no named project there is nothing to tell apart, so the filter is left out. It stays
  // while a value other than `all` is chosen, because otherwise the person could not get back to
  // `all` here.
  const named = [...ids].filter((id) => id !== 'none');
  if (named.length === 0 && value === 'all') return null;
  return (
    <Select
      value={value}
      onChange={onChange}
      label="Nach Projekt filtern"
      size="sm"
      className="w-auto max-w-52 text-ui"
    >
      <SelectItem value="all" label="Alle Projekte" />
      <SelectSeparator />
      {named.map((id) => (
        <SelectItem key={id} value={id} label={byId(projects, id)?.name ?? 'Projekt'} />
      ))}
      {ids.has('none') && <SelectItem value="none" label="Ohne Projekt" />}
    </Select>
  );
}

/**
 * Resetting the filters takes another render before a hidden item is in the page, so looking up
 * its element has to wait.
 */
const SCROLL_AFTER_MS = 50;
/**
 * Runs from the same moment as the scroll delay, so the highlight remains for about 2150 ms after
 * scrolling has begun.
 */
const MARKED_MS = 2200;

/** Scrolls to the item that the address names, as soon as it has loaded. Returns its id while it is highlighted. */
function useFocusedItem(
  focusId: string | undefined,
  items: readonly Message[],
  reveal: (item: Message) => void,
): string | undefined {
  const [marked, setMarked] = useState<string>();
  const latest = useRef(reveal);
  // Has no dependency list and stands before the effect that reads the ref. React runs a
  // component's effects in their order, so that effect calls the `reveal` of the current render,
  // with the current filters.
  useEffect(() => {
    latest.current = reveal;
  });
  const item = byId(items, focusId);
  // The effect depends on the id, not on the object, so a fresh copy of the same message does not
  // scroll again. It is undefined until the item has loaded, and an item that goes and comes back
  // is focused anew.
  const found = item?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once per item; later changes of the list don't scroll back to it
  useEffect(() => {
    if (!item) return;
    latest.current(item);
    setMarked(item.id);
    const scroll = setTimeout(() => {
      // The element can be missing, for instance when the item was settled during the delay, hence
      // the optional calls.
      const element = document.getElementById(itemElementId(item.id));
      element?.scrollIntoView({ block: 'center', behavior: scrollBehavior() });
      // Keyboard users continue at the card. `preventScroll` keeps the focus from jumping to it
      // and disturbing the scrolling started just before.
      element?.querySelector<HTMLElement>('[data-card]')?.focus({ preventScroll: true });
    }, SCROLL_AFTER_MS);
    const unmark = setTimeout(() => setMarked(undefined), MARKED_MS);
    // Also runs when the address names another item, so the timer of the former one cannot end the
    // new highlight early.
    return () => {
      clearTimeout(scroll);
      clearTimeout(unmark);
    };
  }, [found]);
  return marked;
}
