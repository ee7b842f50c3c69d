/*
 * Lists on a project's page what waits for the person in that project and in its subprojects. The
 * inbox in the store covers all projects, so the items are matched to the project tree through
 * their chats, sorted and cut to a few rows. Each row links to its item in the inbox, and the card
 * vanishes when nothing is left.
 */
import { cardSummary } from '@norv/shared/messages/needs-you';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { useMemo } from 'react';
import { CardTypeIcon } from '../../../cards/card-type-icon.tsx';
import { formatShortDate } from '../../../client/format.ts';
import { routeHash } from '../../../client/router.ts';
import { needsYouSender, projectOfItem, sortNeedsYou } from '../../../client/rules/needs-you.ts';
import { projectSubtree } from '../../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { CountBadge } from '../../../ui/display/badge.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { CardRows } from './card-rows.tsx';

/**
 * The badge in the title counts all items, not just the rows. With seven items, five rows appear
 * and a last one says "2 weitere"; with exactly five, that last row is missing. It links to the
 * whole inbox, not to a list for this project.
 */
const SHOWN = 5;
const ROW = 'ui-row min-h-10 items-center gap-x-2.5 rounded-control px-2 py-1.5 hover:bg-quiet';

/** The inbox items of a project and all its subprojects. */
export function ProjectNeedsYou({ project }: { project: Project }) {
  const chats = useAppStore<readonly Chat[]>(({ app }) => app?.chats ?? emptyList);
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const needsYou = useAppStore<readonly Message[]>((state) => state.needsYou);
  const items = useMemo(() => {
    // The type admits undefined because an item may belong to no project. The set holds only real
    // ids, so such an item is filtered out.
    const ids = new Set<string | undefined>(projectSubtree(projects, project.id).map(({ id }) => id));
    // Filtering first gives `sortNeedsYou` a new array, so the list in the store keeps its order
    // whatever the sorting does.
    return sortNeedsYou(needsYou.filter((item) => ids.has(projectOfItem(item, chats))));
  }, [needsYou, chats, projects, project.id]);
  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (items.length === 0) return null;
  return (
    <SectionCard
      title={
        <span className="flex items-center gap-2">
          Braucht dich <CountBadge count={items.length} />
        </span>
      }
    >
      <CardRows>
        {items.slice(0, SHOWN).map((item) => (
          <a key={item.id} href={routeHash({ section: 'needs-you', id: item.id })} className={ROW}>
            {item.card && <CardTypeIcon type={item.card.type} className="flex-none" />}
            <span className="ui-row-text truncate font-medium">{cardSummary(item)}</span>
            <span className="flex-none truncate text-label text-text-3 max-sm:max-w-32">
              {needsYouSender(item, chats, agents)} · {formatShortDate(item.created)}
            </span>
          </a>
        ))}
        {items.length > SHOWN && (
          <a href={routeHash({ section: 'needs-you' })} className={`${ROW} text-text-2`}>
            {items.length - SHOWN} weitere
          </a>
        )}
      </CardRows>
    </SectionCard>
  );
}
