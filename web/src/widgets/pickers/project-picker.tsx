import type { Project } from '@norv/shared/records/project';
import { useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { canHaveSubproject, projectAncestors } from '../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Combobox, type ComboboxOption } from '../../ui/controls/combobox.tsx';
import { FolderIcon } from '../../ui/icons.ts';

const NONE = 'Keins — eigenes Projekt';

export interface ProjectPickerProps {
  /** The id of a project, or an empty string for none. */
  value: string;
  onChange: (projectId: string) => void;
  /** The id of a project that isn't offered, and neither are the projects below it. */
  exclude?: string | undefined;
  disabled?: boolean;
  /** The accessible name, needed when neither a `Field` nor a label element gives one. */
  label?: string;
  className?: string;
}

/** Chooses the parent project of another project, or none. */
export function ProjectPicker({ value, onChange, exclude, ...control }: ProjectPickerProps) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const options = useMemo(
    (): ComboboxOption[] => [
      { value: '', keywords: 'keins eigenes', label: NONE },
      ...parentCandidates(projects, exclude).map(({ id, name, goal, depth }) => ({
        value: id,
        keywords: `${name} ${goal}`,
        label: name,
        icon: <FolderIcon aria-hidden />,
        level: depth,
      })),
    ],
    [projects, exclude],
  );
  const chain = projectAncestors(projects, value);
  const chosen = chain.length > 0;
  return (
    <Combobox
      {...control}
      value={chosen ? value : ''}
      onChange={onChange}
      options={options}
      search="Projekt suchen…"
      noMatch="Kein Projekt gefunden."
      isEmpty={!chosen}
      display={
        <>
          <FolderIcon aria-hidden className="flex-none text-text-3" />
          <span className="truncate">{chosen ? chain.map(({ name }) => name).join(' / ') : NONE}</span>
        </>
      }
    />
  );
}

/** Returns the projects that may have further sub-projects, without `exclude` and the projects below it. */
export function parentCandidates(projects: readonly Project[], exclude?: string): Project[] {
  const top = byId(projects, exclude);
  return projects.filter(
    (project) =>
      canHaveSubproject(project) && !(top && (project === top || project.path.startsWith(`${top.path}/`))),
  );
}
