import type { Project } from '@norv/shared/records/project';
import { type ProjectState, projectSubtreeState } from '../../client/rules/project-tree.ts';
import { roundWaitsForMe } from '../../client/rules/rounds.ts';
import { useHasUnread } from '../../client/seen.ts';
import { selectMyUserId, selectNeedsYou } from '../../client/selectors.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { StatusDot, type StatusDotProps } from '../../ui/display/badge.tsx';
import { selectOtherDecider } from './task-words.tsx';

const expanded = sharedValue<ReadonlySet<string>>(new Set());

/** Returns the projects that are expanded in the sidebar's tree. */
export function useExpandedProjects(): ReadonlySet<string> {
  return useSharedValue(expanded);
}

export function setProjectExpanded(projectId: string, open: boolean): void {
  const current = expanded.get();
  if (current.has(projectId) === open) return;
  const next = new Set(current);
  if (open) next.add(projectId);
  else next.delete(projectId);
  expanded.set(next);
}

const STATES: Record<
  Exclude<ProjectState['kind'], 'others'>,
  Pick<StatusDotProps, 'tone' | 'pulse'> & { title: string }
> = {
  error: { tone: 'blocked', title: 'PROJECT.md fehlerhaft' },
  waiting: { tone: 'waiting', title: 'wartet auf dich' },
  blocked: { tone: 'blocked', title: 'blockiert' },
  working: { tone: 'working', title: 'läuft', pulse: true },
  news: { tone: 'accent', title: 'Neue Nachrichten' },
};

/** The state of a project and all projects below it in words, with its colour. Undefined if there is no activity. */
export function useProjectState(
  project: Project,
): (Pick<StatusDotProps, 'tone' | 'pulse'> & { title: string }) | undefined {
  const isUnread = useHasUnread();
  // A text, because a new object would render the dot after each change of the store.
  const state = useAppStore((client) => {
    const { app } = client;
    const myId = selectMyUserId(client);
    const waiting = new Set(selectNeedsYou(client).map(({ chatId }) => chatId));
    const found = projectSubtreeState(
      {
        projects: app?.projects ?? emptyList,
        tasks: app?.tasks ?? emptyList,
        chats: app?.chats ?? emptyList,
        otherDecider: (task) => selectOtherDecider(client, task),
        waitsIn: (chat) => waiting.has(chat.id) || (chat.type === 'group' && roundWaitsForMe(chat, myId)),
        isUnread,
      },
      project,
    );
    return found?.kind === 'others' ? `wartet auf ${found.name}` : found?.kind;
  });
  if (!state) return undefined;
  return Object.hasOwn(STATES, state)
    ? STATES[state as keyof typeof STATES]
    : { tone: 'neutral', title: state };
}

/** Shows the state of a project and all projects below it, or nothing if there is no activity. */
export function ProjectStatusDot({ project, className }: { project: Project; className?: string }) {
  const state = useProjectState(project);
  return state && <StatusDot {...state} className={className} />;
}
