import type { Chat } from '@norv/shared/records/chat';
import type { Department } from '@norv/shared/records/project';
import {
  ALL_DEPARTMENTS,
  chatDepartmentId,
  type DepartmentSymbol,
  validDepartmentFilter,
} from '@norv/shared/team/departments';
import { useCallback } from 'react';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { readStoredJson, writeStorage } from '../../client/storage.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { isAtLeast } from '../../client/viewport.ts';
import {
  BookOpenIcon,
  BriefcaseIcon,
  Building2Icon,
  CodeIcon,
  DumbbellIcon,
  FolderIcon,
  GraduationCapIcon,
  HeartIcon,
  HouseIcon,
  type Icon,
  MusicIcon,
  PlaneIcon,
  RocketIcon,
  SquareDashedIcon,
  StarIcon,
  UserIcon,
  UsersIcon,
  WalletIcon,
} from '../../ui/icons.ts';

/** The symbols for departments, in the order in which they are offered. */
export const DEPARTMENT_ICONS = {
  folder: FolderIcon,
  briefcase: BriefcaseIcon,
  'building-2': Building2Icon,
  rocket: RocketIcon,
  house: HouseIcon,
  heart: HeartIcon,
  user: UserIcon,
  users: UsersIcon,
  code: CodeIcon,
  'book-open': BookOpenIcon,
  wallet: WalletIcon,
  'graduation-cap': GraduationCapIcon,
  plane: PlaneIcon,
  dumbbell: DumbbellIcon,
  music: MusicIcon,
  star: StarIcon,
} satisfies Record<DepartmentSymbol, Icon>;

/** Entries of the department pickers that mean "inherit" and "none". The pickers report both as null. */
export const INHERIT_VALUE = '__inherit';
export const NO_DEPARTMENT_VALUE = '__none';

/** The icon for "Ohne Abteilung". */
export const NoDepartmentIcon = SquareDashedIcon;

export interface DepartmentIconProps {
  department?: Pick<Department, 'symbol'> | null;
  className?: string;
}

export function DepartmentIcon({ department, className }: DepartmentIconProps) {
  const symbol = department?.symbol ?? '';
  // `departments.yaml` can be edited by hand and may contain any symbol.
  const Glyph = Object.hasOwn(DEPARTMENT_ICONS, symbol)
    ? DEPARTMENT_ICONS[symbol as keyof typeof DEPARTMENT_ICONS]
    : FolderIcon;
  return <Glyph aria-hidden className={className} />;
}

export function useDepartments(): readonly Department[] {
  return useAppStore(({ app }) => app?.departments ?? emptyList);
}

/** Returns a function that gives the department of a chat. */
export function useChatDepartment(): (chat: Chat) => string | null {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  return useCallback((chat) => chatDepartmentId(chat, agents, projects), [agents, projects]);
}

/** How the chat list and the sidebar show departments. */
export interface DepartmentView {
  /** `nested` groups the chats by department, and `tags` shows a flat list with a mark on each chat. */
  view: 'nested' | 'tags';
  /** The filter of the flat list: `all`, `none` or the id of a top-level department. */
  filter: string;
  /** By department id, or `none` for chats without a department: whether the group is folded. */
  collapsed: Readonly<Record<string, boolean>>;
}

const VIEW_KEY = 'norv.departments.view';
const departmentView = sharedValue(readView());

export function useDepartmentView(): DepartmentView {
  return useSharedValue(departmentView);
}

export function setDepartmentView(
  change: Partial<DepartmentView> | ((view: DepartmentView) => Partial<DepartmentView>),
): void {
  const current = departmentView.get();
  const next = { ...current, ...(typeof change === 'function' ? change(current) : change) };
  writeStorage(VIEW_KEY, JSON.stringify(next));
  departmentView.set(next);
}

export function toggleDepartmentCollapsed(id: string): void {
  setDepartmentView(({ collapsed }) => ({ collapsed: { ...collapsed, [id]: !collapsed[id] } }));
}

function readView(): DepartmentView {
  const defaults: DepartmentView = {
    view: typeof matchMedia === 'function' && !isAtLeast('tablet') ? 'tags' : 'nested',
    filter: ALL_DEPARTMENTS,
    collapsed: {},
  };
  const stored = readStoredJson(VIEW_KEY) as Partial<DepartmentView> | null;
  if (stored?.view !== 'nested' && stored?.view !== 'tags') return defaults;
  return {
    view: stored.view,
    filter: typeof stored.filter === 'string' ? stored.filter : defaults.filter,
    collapsed: stored.collapsed && typeof stored.collapsed === 'object' ? stored.collapsed : {},
  };
}

/** The lists that each remember their own department filter. */
export type FilteredList = 'needsYou' | 'tasks';

const FILTERS_KEY = 'norv.departments.filters';
const filters = sharedValue(readFilters());

/**
 * Returns the filter of a list and its setter. The filter for a deleted department counts as "all", but stays stored.
 */
export function useDepartmentFilter(list: FilteredList): [string, (value: string) => void] {
  const departments = useDepartments();
  const stored = useSharedValue(filters)[list];
  const set = useCallback((value: string) => setDepartmentFilter(list, value), [list]);
  return [validDepartmentFilter(stored, departments), set];
}

export function setDepartmentFilter(list: FilteredList, value: string): void {
  const current = filters.get();
  if (current[list] === value) return;
  const next = { ...current, [list]: value };
  writeStorage(FILTERS_KEY, JSON.stringify(next));
  filters.set(next);
}

function readFilters(): Record<FilteredList, string> {
  const stored = readStoredJson(FILTERS_KEY) as Partial<Record<FilteredList, unknown>> | null;
  const text = (value: unknown) => (typeof value === 'string' ? value : ALL_DEPARTMENTS);
  return { needsYou: text(stored?.needsYou), tasks: text(stored?.tasks) };
}
