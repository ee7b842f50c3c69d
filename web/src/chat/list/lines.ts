/*
 * Turns the loaded records into one flat array of lines, to be drawn from top to bottom.
 * `chatLines` sorts the chats, groups those of projects and, once there are departments, hands
 * both to `taggedLines` or `nestedLines`. A search goes through `foundLines` instead, which gives
 * chat rows without sections. Nesting exists only as the order of the array and the `level`
 * number, so a line that moves can end up under the wrong heading. Nothing is remembered between
 * calls: the filter and the folded sections come in with the `DepartmentView`.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Department, Project } from '@norv/shared/records/project';
import {
  activeFilter,
  chatDepartmentId,
  departmentMatches,
  departmentTree,
  NO_DEPARTMENT,
  rootDepartmentId,
} from '@norv/shared/team/departments';
import { isCeo } from '@norv/shared/team/people';
import { byId, newestFirst } from '../../client/lookup.ts';
import {
  byLatestActivity,
  ceoChats,
  chatDisplayName,
  isDirectMessage,
  isMainChat,
  listedRounds,
} from '../../client/rules/chats.ts';
import type { DepartmentView } from '../../widgets/departments/departments.tsx';

const NOT_FOUND = 'Kein Chat heißt so. Was in Chats steht, findest du im Gedächtnis.';

/** The records from which the chat list is built. */
export interface ListRecords {
  chats: readonly Chat[];
  agents: readonly Agent[];
  projects: readonly Project[];
  departments: readonly Department[];
  /** The inbox items. */
  needsYou: readonly Message[];
  /**
   * Needed only for the search, where it goes into a chat's display name.
   */
  myId: string;
  /** Whether there are other people to write to. */
  hasPeople: boolean;
  /** Whether a chat has messages that the person has not seen. */
  isNew: (chat: Chat) => boolean;
}

/** One line of the chat list. `level` is its indentation. */
export type Line = { id: string; level?: number } & (
  | { kind: 'ceo'; ceo: Agent; talks: readonly Chat[] }
  | { kind: 'chat'; chat: Chat; tagged?: boolean; menu?: boolean; found?: boolean }
  | { kind: 'project'; project: Project; chats: readonly Chat[]; tagged?: boolean; menu?: boolean }
  /** A section that can be folded: a department, or "Ohne Abteilung" when `department` is missing. */
  | { kind: 'section'; department?: Department; count: number; waiting: number; folded: boolean }
  | { kind: 'heading'; label: string; department?: Department; offers?: 'round' | 'message' }
  | { kind: 'first-round' }
  | { kind: 'rule' }
  | { kind: 'nothing'; text: string }
);

/**
 * Has at least one chat, because `projectGroups` creates a group together with its first one. That
 * first chat decides the department of the whole group.
 */
interface ProjectGroup {
  project: Project;
  /** Sorted by activity, the latest first. */
  chats: readonly Chat[];
}

/** Builds the whole list, with headings and in display order. */
export function chatLines(records: ListRecords, view: DepartmentView): Line[] {
  const { chats, agents, projects, departments, hasPeople, isNew } = records;
  const ceo = agents.find(({ id }) => isCeo(id));
  // Chats with a project are left out because they appear in `groups`. `filter` returns a new
  // array, so sorting in place doesn't reorder the records.
  const direct = chats
    .filter(({ type, projectId }) => type === 'direct' && !projectId)
    .sort(byLatestActivity);
  const rounds = listedRounds(chats, projects, isNew);
  const messages = chats.filter(isDirectMessage).sort(byLatestActivity);
  const groups = projectGroups(records);
  const main = chats.find(isMainChat);
  // The CEO's row shows the first conversation. A pinned one may be older than a reminder in another.
  const talks = ceoChats(chats).sort(byLatestActivity);

  // Without departments there is neither a flat nor a nested view, whatever the stored view says.
  const tags = departments.length > 0 && view.view === 'tags';
  const filter = activeFilter(view.filter, departments);
  // Accepts undefined because callers pass `group.chats[0]`, which the type checker can't prove to
  // exist.
  const matches = (chat: Chat | undefined) =>
    chat !== undefined &&
    departmentMatches(chatDepartmentId(chat, records.agents, records.projects), filter, departments);

  // Project groups come at the end only when there are no departments. Otherwise `taggedLines` or
  // `nestedLines` has already placed them, and a second call would list them twice. The invitation
  // to a first round depends on the unfiltered `rounds`: if a filter hides all of them, the
  // heading stays without rows, and no invitation appears.
  return [
    ...(ceo ? [{ id: 'ceo', kind: 'ceo', ceo, talks } as const, rule('after-ceo')] : []),
    ...(departments.length === 0
      ? direct.map((chat) => chatLine(chat))
      : tags
        ? taggedLines(
            direct.filter(matches),
            groups.filter((group) => matches(group.chats[0])),
          )
        : nestedLines(direct, groups, records, view)),

    { id: 'rounds', kind: 'heading', label: 'Runden', offers: 'round' },
    ...(rounds.length === 0
      ? [{ id: 'first-round', kind: 'first-round' } as const]
      : rounds
          .filter((chat) => !tags || matches(chat))
          .map((chat) => chatLine(chat, { menu: true, tagged: tags }))),

    ...(hasPeople || messages.length > 0
      ? [
          { id: 'messages', kind: 'heading', label: 'Direktnachrichten', offers: 'message' } as const,
          ...messages.map((chat) => chatLine(chat)),
        ]
      : []),

    ...(departments.length === 0 ? projectLines('projects', groups) : []),
    ...(main ? [rule('before-main'), chatLine(main)] : []),
  ];
}

/** The search results: chats whose title or project matches. */
export function foundLines(records: ListRecords, query: string): Line[] {
  const { chats, projects, departments, myId } = records;
  // Only the text is put in lower case, so the query must arrive that way: "Plan" would find
  // nothing, "plan" finds "Planung". A missing text never matches, while an empty query matches
  // any text that exists.
  const finds = (text: string | null | undefined) => text?.toLowerCase().includes(query) ?? false;
  const found = chats
    .filter(
      (chat) =>
        chat.type !== 'norv' &&
        (finds(chat.title) ||
          finds(chat.topic) ||
          finds(chatDisplayName(chat, myId)) ||
          finds(byId(projects, chat.projectId)?.name)),
    )
    .sort(byLatestActivity);
  if (found.length === 0) return [{ id: 'nothing', kind: 'nothing', text: NOT_FOUND }];
  return found.map((chat) => chatLine(chat, { found: true, tagged: departments.length > 0 }));
}

/** The flat view, which marks each chat with its department. */
function taggedLines(direct: readonly Chat[], groups: readonly ProjectGroup[]): Line[] {
  if (direct.length === 0 && groups.length === 0) {
    return [{ id: 'nothing', kind: 'nothing', text: 'Keine Chats in dieser Abteilung.' }];
  }
  return [
    ...direct.map((chat) => chatLine(chat, { menu: true, tagged: true })),
    ...projectLines('projects', groups, { tagged: true, menu: true }),
  ];
}

/** The nested view: a section for each top-level department, and one for chats without a department. */
function nestedLines(
  direct: readonly Chat[],
  groups: readonly ProjectGroup[],
  records: ListRecords,
  { collapsed }: DepartmentView,
): Line[] {
  // These are all chats, not just the direct ones, since an inbox item can belong to a chat of
  // another type.
  const { departments, chats, needsYou } = records;
  // The last section has no `root` and takes the chats without a department, so it comes after the
  // real ones.
  const sections: { root?: Department; children: Department[] }[] = [
    ...departmentTree(departments),
    { children: [] },
  ];
  // An id that isn't among the departments counts as none. Without this lookup, such a chat would
  // match no section and vanish from the list.
  const idOf = (chat: Chat | undefined) =>
    byId(departments, chat && chatDepartmentId(chat, records.agents, records.projects))?.id ?? NO_DEPARTMENT;
  // Holds the top-level department's id once per inbox item. Two items in a chat of a
  // subdepartment add the id of its root twice, so that section shows 2 waiting. Items whose chat
  // isn't found are dropped.
  const waitingIn = needsYou.flatMap(({ chatId }) => {
    const chat = byId(chats, chatId);
    return chat && chat.type !== 'norv' ? (rootDepartmentId(idOf(chat), departments) ?? NO_DEPARTMENT) : [];
  });

  return sections.flatMap(({ root, children }): Line[] => {
    const key = root?.id ?? NO_DEPARTMENT;
    // Compares the exact id, so the chats of a subdepartment don't also appear directly under its
    // parent.
    const inside = (id: string) => ({
      direct: direct.filter((chat) => idOf(chat) === id),
      groups: groups.filter((group) => idOf(group.chats[0]) === id),
    });
    const top = inside(key);
    const below = children.map((department) => ({ department, ...inside(department.id) }));
    // Counts rows, not chats: two direct chats at the top, plus one direct chat and one project
    // with five chats in a subdepartment, make 4.
    const count = [top, ...below].reduce((sum, part) => sum + part.direct.length + part.groups.length, 0);
    if (count === 0) return [];

    // A section that has no entry in `collapsed` is open.
    const folded = collapsed[key] === true;
    const waiting = waitingIn.filter((id) => id === key).length;
    const head: Line = {
      id: `section ${key}`,
      kind: 'section',
      ...(root && { department: root }),
      count,
      waiting,
      folded,
    };
    // Comes after both counts, because a folded heading still shows them.
    if (folded) return [head];
    // The department's id is part of the heading's id, since several open sections can each have a
    // heading for projects.
    const chatsAt = (part: ReturnType<typeof inside>, id: string, level: number) => [
      ...part.direct.map((chat) => chatLine(chat, { menu: true, level })),
      ...projectLines(`projects ${id}`, part.groups, { menu: true, level }),
    ];
    return [
      head,
      ...chatsAt(top, key, 1),
      ...below.flatMap(({ department, ...part }): Line[] =>
        part.direct.length + part.groups.length === 0
          ? []
          : [
              {
                id: `heading ${department.id}`,
                kind: 'heading',
                label: department.name,
                department,
                level: 1,
              },
              ...chatsAt(part, department.id, 2),
            ],
      ),
    ];
  });
}

/**
 * The heading gets only the level from `more`; the rows below it get all of it. `id` must differ
 * between calls whose lines end up in the same list.
 */
function projectLines(
  id: string,
  groups: readonly ProjectGroup[],
  more: { tagged?: boolean; menu?: boolean; level?: number } = {},
): Line[] {
  if (groups.length === 0) return [];
  return [
    { id, kind: 'heading', label: 'In Projekten', ...(more.level && { level: more.level }) },
    ...groups.map(
      (group): Line => ({ id: `project ${group.project.id}`, kind: 'project', ...group, ...more }),
    ),
  ];
}

/** The projects that have chats, sorted by their latest activity. */
function projectGroups({ chats, projects }: ListRecords): ProjectGroup[] {
  // A Map keeps the order of insertion, and the chats arrive with the latest first. Chats of A at
  // 12, B at 11 and A at 10 o'clock give A with 12 and 10, then B with 11. Both the groups and the
  // chats in them are thus sorted without a second pass.
  const groups = new Map<Project, Chat[]>();
  for (const chat of chats.toSorted((a, b) => newestFirst(a.updated, b.updated))) {
    const project = byId(projects, chat.projectId);
    // Skips chats without a project as well as those whose project isn't in the records.
    if (!project) continue;
    const group = groups.get(project);
    if (group) group.push(chat);
    else groups.set(project, [chat]);
  }
  return [...groups].map(([project, group]) => ({ project, chats: group }));
}

function chatLine(
  chat: Chat,
  more: { tagged?: boolean; menu?: boolean; found?: boolean; level?: number } = {},
): Line {
  return { id: chat.id, kind: 'chat', chat, ...more };
}

function rule(id: string): Line {
  return { id, kind: 'rule' };
}
