/*
 * Assembles the sidebar from its header, groups and footer. Two flags from the store decide what
 * appears: groups once the app state is there, placeholders while it loads, and neither after an
 * error without app state. The folded and the unfolded sidebar share the main entries but show
 * different groups below them. The route is passed down to the entries and groups that mark the
 * open place.
 */
import { memo } from 'react';
import { navItems, type Route } from '../../client/router.ts';
import { useTasksView } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { NorvIcon } from '../../figures/norv-icon.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { SearchIcon } from '../../ui/icons.ts';
import { keyNames } from '../../ui/keys.ts';
import {
  Sidebar as Panel,
  SidebarGroup,
  SidebarItem,
  SidebarToggle,
  useSidebar,
} from '../../ui/layout/sidebar.tsx';
import { lazyView } from '../lazy-view.tsx';
import { SIDEBAR_MAIN_SECTIONS, useNavItems } from '../navigation.ts';
import { OverlayBoundary, ViewBoundary } from '../view-boundary.tsx';
import { AgentsGroup } from './agents-group.tsx';
import { SidebarArtifacts } from './artifacts-group.tsx';
import { CeoEntry } from './ceo-entry.tsx';
import { DirectMessagesGroup } from './direct-messages-group.tsx';
import { FoldedChats } from './folded-chats.tsx';
import { SidebarLink, useLeaveSidebar } from './link.tsx';
import { SidebarMissions } from './missions-group.tsx';
import { NavEntry } from './nav-entry.tsx';
import { SidebarNeedsYou } from './needs-you-group.tsx';
import { SidebarProfileMenu } from './profile-menu.tsx';
import { SidebarProjects, SidebarProjectsMenu } from './projects-group.tsx';
import { RoundsGroup } from './rounds-group.tsx';
import { SidebarRunning } from './running-group.tsx';

/**
 * Loaded as a separate chunk. The overlay boundary around it in the footer provides the Suspense
 * that it needs, and keeps a failure away from the profile menu.
 */
const UpdateNotice = lazyView(
  async () => (await import('../../settings/update/update-notice.tsx')).UpdateNotice,
);

export interface SidebarProps {
  route: Route;
  /**
   * Reaches the header only when the app state is loaded; until then, there is no search entry.
   */
  onSearch: () => void;
}

/** The sidebar, with chats, agents, projects and the navigation to all sections. */
export const Sidebar = memo(function Sidebar({ route, onSearch }: SidebarProps) {
  // Selecting a boolean instead of the app state spares the panel a redraw for each change of the
  // data.
  const ready = useAppStore(({ app }) => app !== null);
  // Matters only while there is no app state: it removes the placeholders. An error after loading
  // leaves the groups in place.
  const failed = useAppStore(({ error }) => error !== null);
  // The empty place of the boundary around the groups means that a failure there shows a message
  // with a reload button, but neither reloads the page automatically nor resets on navigation.
  return (
    <Panel
      label="Norvd"
      header={<Header onSearch={ready ? onSearch : undefined} />}
      footer={
        ready && (
          <>
            <OverlayBoundary>
              <UpdateNotice />
            </OverlayBoundary>
            <ul>
              <SidebarProfileMenu route={route} />
            </ul>
          </>
        )
      }
    >
      {ready ? (
        <ViewBoundary place="">
          <Groups route={route} />
        </ViewBoundary>
      ) : (
        !failed && <GroupsSkeleton />
      )}
    </Panel>
  );
});

/**
 * Without a search handler, only the link at the top and the toggle remain.
 */
function Header({ onSearch }: { onSearch: (() => void) | undefined }) {
  // Can be missing, hence the optional access below. The header then behaves as in a wide,
  // unfolded sidebar.
  const sidebar = useSidebar();
  const leave = useLeaveSidebar();
  const searchTitle = `Suchen (${keyNames('⌘K')})`;
  // The link leads to another section in a narrow sidebar. When folded, the search entry takes the
  // title with the shortcut as its label.
  return (
    <ul>
      <SidebarLink
        to={{ section: sidebar?.narrow ? 'ceo' : 'chats' }}
        label="Norvd"
        text="Deine Belegschaft"
        icon={
          <span className="grid size-7 place-items-center rounded-control bg-strong text-on-strong">
            <NorvIcon />
          </span>
        }
        action={<SidebarToggle />}
        actionVisible
        className="mb-1 [&>.ui-side-item]:font-semibold [&>.ui-side-item]:text-text"
      />
      {onSearch && (
        <SidebarItem
          label={sidebar?.folded ? searchTitle : 'Suchen'}
          title={searchTitle}
          icon={<SearchIcon aria-hidden />}
          trailing={<Kbd>⌘K</Kbd>}
          onClick={() => leave(onSearch)}
        />
      )}
    </ul>
  );
}

/**
 * Chooses the groups by the folded state. Projects get a different component when folded, while
 * artifacts use the same one with a flag.
 */
function Groups({ route }: { route: Route }) {
  // Without a sidebar context, the groups count as unfolded.
  const folded = useSidebar()?.folded ?? false;
  // With the tasks view, the group of running chats is left out.
  const tasksView = useTasksView();
  // Keeps the navigation items that belong in the main part of the sidebar. The inbox is then
  // removed from them only when unfolded, where it would otherwise appear twice.
  const sections = useNavItems(navItems).filter(({ section }) => SIDEBAR_MAIN_SECTIONS.includes(section));
  // The unfolded sidebar shows the inbox as a group of its own.
  const entries = sections.filter(({ section }) => folded || section !== 'needs-you');
  return (
    <>
      <SidebarGroup>
        <CeoEntry route={route} />
        {entries.map((item) => (
          <NavEntry key={item.section} item={item} active={route.section === item.section} />
        ))}
      </SidebarGroup>
      {folded ? (
        <>
          <SidebarProjectsMenu route={route} />
          <SidebarArtifacts route={route} folded />
          <FoldedChats route={route} />
        </>
      ) : (
        <>
          <SidebarNeedsYou route={route} />
          {!tasksView && <SidebarRunning route={route} />}
          <SidebarProjects route={route} />
          <SidebarMissions />
          <SidebarArtifacts route={route} />
          <AgentsGroup route={route} />
          <RoundsGroup route={route} />
          <DirectMessagesGroup route={route} />
        </>
      )}
    </>
  );
}

/** Placeholders for the groups while they are loading. */
function GroupsSkeleton() {
  // The widths also serve as keys, so they have to differ. Hidden from screen readers, and in the
  // folded sidebar too.
  return (
    <div aria-hidden className="grid gap-3 p-2 in-data-folded:hidden">
      {['w-2/3', 'w-1/2', 'w-3/5', 'w-2/5'].map((width) => (
        <Skeleton key={width} className={width} />
      ))}
    </div>
  );
}
