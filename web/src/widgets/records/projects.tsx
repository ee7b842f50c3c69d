import type { Project } from '@norv/shared/records/project';
import { projectSubtreeState } from '../../client/rules/project-tree.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { StatusDot, type StatusDotProps } from '../../ui/display/badge.tsx';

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
  NonNullable<ReturnType<typeof projectSubtreeState>>,
  Pick<StatusDotProps, 'tone' | 'pulse' | 'title'>
> = {
  error: { tone: 'blocked', title: 'PROJECT.md fehlerhaft' },
  waiting: { tone: 'waiting', title: 'wartet auf dich' },
  blocked: { tone: 'blocked', title: 'blockiert' },
  working: { tone: 'working', title: 'läuft', pulse: true },
};

/** Shows the state of a project and all projects below it, or nothing if there is no activity. */
export function ProjectStatusDot({ project, className }: { project: Project; className?: string }) {
  const state = useAppStore(({ app }) =>
    projectSubtreeState(app?.projects ?? emptyList, app?.tasks ?? emptyList, project),
  );
  return state && <StatusDot {...STATES[state]} className={className} />;
}
