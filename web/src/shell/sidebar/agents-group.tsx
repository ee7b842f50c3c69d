/*
 * Lists the agents other than the CEO in the sidebar, either nested by department or as a flat
 * list. AgentsGroup reads agents, departments and the chosen view once and hands them down, while
 * the rows look up their own agent. Whether a row is active or new is computed here by a function
 * from useRowState, since it depends on the open chat. That function is passed through the groups
 * to Rows, which turns it into plain props. The menu beside the heading changes the view, which
 * comes back through useDepartmentView.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import {
  ALL_DEPARTMENTS,
  departmentMatches,
  departmentTree,
  NO_DEPARTMENT,
} from '@norv/shared/team/departments';
import { isCeo } from '@norv/shared/team/people';
import { useMemo } from 'react';
import type { Route } from '../../client/router.ts';
import { selectDirectChat } from '../../client/selectors.ts';
import { emptyList, getAppState, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { CountBadge, StatusDot } from '../../ui/display/badge.tsx';
import { MessagesSquareIcon, PlusIcon, UserPlusIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { SidebarFold, SidebarGroup, SidebarItem, useSidebar } from '../../ui/layout/sidebar.tsx';
import {
  setDepartmentView,
  toggleDepartmentCollapsed,
  useDepartments,
  useDepartmentView,
} from '../../widgets/departments/departments.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { openNewRound } from '../../widgets/records/rounds.tsx';
import { SidebarAgentRow } from './agent-row.tsx';
import { selectWaiting, useIsNew } from './chat-state.ts';
import { useLeaveSidebar } from './link.tsx';
import { useFirstRows } from './use-first-rows.ts';

/** The part of a row's state that depends on the open chat and on read messages. */
interface RowState {
  active: boolean;
  isNew: boolean;
}

/** All agents, grouped by department or in one list. */
export function AgentsGroup({ route }: { route: Route }) {
  // The fallback is a shared constant. A new array in each call would look like a change to the
  // store subscription and to the memo below.
  const everybody = useAppStore(({ app }) => app?.agents ?? emptyList);
  // The CEO has an entry of its own in the sidebar.
  const agents = useMemo(() => everybody.filter(({ id }) => !isCeo(id)), [everybody]);
  const departments = useDepartments();
  const { view, collapsed } = useDepartmentView();
  // A new function on each render. That does not disturb the memoized rows, because they receive
  // its results and not the function.
  const stateOf = useRowState(route);
  const leave = useLeaveSidebar();
  // Without departments both flags are false, so the list is flat and untagged whatever view is
  // stored. In the nested view an extra group without a root follows the tree and collects the
  // agents without a department.
  const nested = departments.length > 0 && view === 'nested';
  const tagged = departments.length > 0 && view === 'tags';
  return (
    <SidebarGroup label={nested ? undefined : 'Chats'} action={<ChatsMenu />}>
      {nested ? (
        [...departmentTree(departments), { root: undefined, children: [] }].map(({ root, children }) => (
          <SidebarDepartmentGroup
            key={root?.id ?? NO_DEPARTMENT}
            root={root}
            subs={children}
            agents={agents}
            departments={departments}
            folded={collapsed[root?.id ?? NO_DEPARTMENT] === true}
            stateOf={stateOf}
          />
        ))
      ) : (
        <Rows agents={agents} tagged={tagged} stateOf={stateOf} />
      )}
      {agents.length === 0 && (
        <SidebarItem
          label="Ersten Agenten anlegen"
          icon={<PlusIcon aria-hidden />}
          onClick={() => leave(() => void openCeoChat())}
        />
      )}
    </SidebarGroup>
  );
}

/**
 * Returns a function instead of being a hook per agent, so that it can be called in loops and
 * conditions, as the rows and the folded groups do.
 */
function useRowState(route: Route): (agentId: string) => RowState {
  // Subscribe to the chats, which are read below without a subscription.
  useAppStore(({ app }) => app?.chats);
  // Undefined outside the chats, and also in the chats when no particular one is open.
  const openId = route.section === 'chats' ? route.id : undefined;
  const isNew = useIsNew(openId);
  return (agentId) => {
    // Reads the current state at the time of the call. The subscription above is what makes the
    // component render again when the chats change.
    const chat = selectDirectChat(getAppState(), agentId);
    // The check for undefined is needed: without it, an agent without a chat would count as active
    // whenever no chat is open, because both ids would be undefined.
    return { active: chat !== undefined && chat.id === openId, isNew: isNew(chat) };
  };
}

interface RowsProps {
  agents: readonly Agent[];
  stateOf: (agentId: string) => RowState;
  tagged?: boolean;
  level?: number;
}

/**
 * A component and not a plain helper, so that useFirstRows runs separately for each list of
 * agents.
 */
function Rows({ agents, stateOf, tagged, level }: RowsProps) {
  // Spreading the state gives each row two booleans, so memo can skip the rows whose values stayed
  // the same.
  return useFirstRows(agents).map(({ id }) => (
    <SidebarAgentRow key={id} agentId={id} tagged={tagged} level={level} {...stateOf(id)} />
  ));
}

/**
 * The choice of view appears only if there are departments, since both views would otherwise give
 * the same list. Choosing the flat view also resets the department filter to all; choosing the
 * nested one leaves the filter alone.
 */
function ChatsMenu() {
  const departments = useDepartments();
  const { view } = useDepartmentView();
  // Undefined without a sidebar context, which is treated like a wide one.
  const narrow = useSidebar()?.narrow;
  const leave = useLeaveSidebar();
  return (
    <DropdownMenu
      side={narrow ? 'bottom' : 'right'}
      align={narrow ? 'end' : 'start'}
      trigger={
        <IconButton label="Chats-Menü" tooltip="Chats: neuer Agent, Ansicht" size="xs" side="right">
          <PlusIcon aria-hidden />
        </IconButton>
      }
    >
      <MenuItem icon={<UserPlusIcon aria-hidden />} onSelect={() => leave(() => void openCeoChat())}>
        Neuer Agent über den CEO
      </MenuItem>
      <MenuItem icon={<MessagesSquareIcon aria-hidden />} onSelect={() => leave(openNewRound)}>
        Neue Runde
      </MenuItem>
      {departments.length > 0 && (
        <>
          <MenuSeparator />
          <MenuHeading>Ansicht</MenuHeading>
          <MenuItem checked={view === 'nested'} onSelect={() => setDepartmentView({ view: 'nested' })}>
            Nach Abteilungen
          </MenuItem>
          <MenuItem
            checked={view === 'tags'}
            onSelect={() => setDepartmentView({ view: 'tags', filter: ALL_DEPARTMENTS })}
          >
            Flach mit Abteilungs-Symbol
          </MenuItem>
        </>
      )}
    </DropdownMenu>
  );
}

interface DepartmentGroupProps {
  /** Undefined for agents without a department. */
  root: Department | undefined;
  /**
   * The departments directly below root; empty for the group without a department.
   */
  subs: readonly Department[];
  /**
   * The whole list, not only the members. The group picks out its own agents.
   */
  agents: readonly Agent[];
  departments: readonly Department[];
  folded: boolean;
  stateOf: (agentId: string) => RowState;
}

/**
 * Renders one top-level department with its subdepartments, or the agents without a department.
 * Its own agents come first, then a titled list for each subdepartment that has members.
 */
function SidebarDepartmentGroup({ root, subs, agents, departments, folded, stateOf }: DepartmentGroupProps) {
  // Must be formed like the key that AgentsGroup uses to look up collapsed, or toggling would
  // store the state under a name that is not read.
  const key = root?.id ?? NO_DEPARTMENT;
  // A root takes only agents assigned directly to it; those of its subdepartments follow in
  // groups. Without a root, departmentMatches decides, and it needs the full list of departments
  // for that.
  const direct = agents.filter(({ departmentId }) =>
    root ? departmentId === root.id : departmentMatches(departmentId, NO_DEPARTMENT, departments),
  );
  // Subdepartments without agents are dropped, so no empty headings appear.
  const groups = subs
    .map((sub) => ({ sub, members: agents.filter(({ departmentId }) => departmentId === sub.id) }))
    .filter(({ members }) => members.length > 0);
  // With one direct agent, two in the first subdepartment and none in the second, this holds three
  // members and groups holds one entry. The badge and the dot for new messages cover all three, so
  // nothing is lost from view when the group is folded.
  const members = [...direct, ...groups.flatMap((group) => group.members)];
  const ids = members.map(({ id }) => id);
  // Counted before the early return, because a hook must not be skipped in some renders.
  const waiting = useAppStore((state) => selectWaiting(state, members));
  // A department without any agents, its subdepartments included, does not appear at all.
  if (members.length === 0) return null;
  return (
    <li data-department-section={key} className="mb-2">
      <SidebarFold
        label={root?.name ?? 'Ohne Abteilung'}
        open={!folded}
        onToggle={() => toggleDepartmentCollapsed(key)}
        trailing={
          <>
            <CountBadge count={waiting} label={waiting === 1 ? 'wartet auf dich' : 'warten auf dich'} />
            {folded && ids.some((id) => stateOf(id).isNew) && (
              <StatusDot tone="accent" title="Neue Nachrichten" />
            )}
          </>
        }
      />
      {!folded && (
        <ul>
          <Rows agents={direct} stateOf={stateOf} />
          {groups.map(({ sub, members }) => (
            <li key={sub.id} data-department-section={sub.id}>
              <h3 className="px-2 pt-1.5 pb-0.5 text-label text-text-3">{sub.name}</h3>
              <ul>
                <Rows agents={members} stateOf={stateOf} level={1} />
              </ul>
            </li>
          ))}
        </ul>
      )}
    </li>
  );
}
