import { type CardBucket, cardBucket } from '@norv/shared/messages/needs-you';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { ALL_DEPARTMENTS, departmentMatches, needsYouDepartmentId } from '@norv/shared/team/departments';
import { formatDayHeading, startOfDay } from '../../client/format.ts';
import { projectOfItem, sortNeedsYou } from '../../client/rules/needs-you.ts';

export interface InboxFilter {
  bucket: CardBucket | 'all';
  /** `all`, `none` or a project's id. */
  project: string;
  /** `all`, `none` or a department's id. */
  department: string;
}

export type InboxRecords = Pick<AppState, 'agents' | 'chats' | 'tasks' | 'projects' | 'departments'>;

/** Whether an item passes the project filter, which does not include subprojects. */
export function inProject(item: Message, project: string, { chats }: InboxRecords): boolean {
  if (project === 'all') return true;
  return (projectOfItem(item, chats) ?? 'none') === project;
}

export function inDepartment(item: Message, department: string, records: InboxRecords): boolean {
  if (department === ALL_DEPARTMENTS) return true;
  const { agents, chats, tasks, projects = [], departments = [] } = records;
  const own = needsYouDepartmentId(item, { chats, tasks, agents, projects });
  return departmentMatches(own, department, departments);
}

/** Resets those parts of the filter that would hide the item. */
export function filterShowing(item: Message, filter: InboxFilter, records: InboxRecords): InboxFilter {
  return {
    bucket: filter.bucket === cardBucket(item) ? filter.bucket : 'all',
    project: inProject(item, filter.project, records) ? filter.project : 'all',
    department: inDepartment(item, filter.department, records) ? filter.department : ALL_DEPARTMENTS,
  };
}

export interface InboxDay {
  heading: string;
  items: Message[];
}

/** Groups items by day, the newest day first. Within a day decisions come first, then proposals, then results. */
export function inboxDays(items: readonly Message[]): InboxDay[] {
  const days = new Map<number, Message[]>();
  for (const item of sortNeedsYou(items)) {
    const day = startOfDay(Date.parse(item.created)).getTime();
    const same = days.get(day);
    if (same) same.push(item);
    else days.set(day, [item]);
  }
  return [...days]
    .sort(([a], [b]) => b - a)
    .map(([, list]) => ({ heading: formatDayHeading(list[0]?.created ?? ''), items: list }));
}
