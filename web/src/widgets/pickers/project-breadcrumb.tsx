/*
 * Turns a project id into a row of names separated by slashes, read from the projects in the app
 * store. Clicking a name opens that project's page through the router, and the click goes no
 * further than the button.
 */
import { Fragment } from 'react';
import { navigate } from '../../client/router.ts';
import { projectAncestors } from '../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { FolderOpenIcon } from '../../ui/icons.ts';

export interface ProjectBreadcrumbProps {
  projectId: string | null | undefined;
  /** Whether the last name is a link as well. */
  lastClickable?: boolean;
  className?: string;
}

/** Shows a project and its ancestors, each as a link to its page. */
export function ProjectBreadcrumb({ projectId, lastClickable = true, className }: ProjectBreadcrumbProps) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  // The last entry counts as the project itself. With three entries and `lastClickable` false, the
  // indexes 0 and 1 are below 2 and become buttons, while index 2 is plain text.
  const chain = projectAncestors(projects, projectId);
  // Without a chain the folder icon is left out too, so no lone icon remains.
  if (chain.length === 0) return null;
  return (
    <span className={cx('inline-flex min-w-0 items-center gap-1 text-label text-text-3', className)}>
      <FolderOpenIcon aria-hidden className="size-3.5 flex-none" />
      {chain.map(({ id, name }, index) => (
        <Fragment key={id}>
          {index > 0 && <span aria-hidden>/</span>}
          {lastClickable || index < chain.length - 1 ? (
            <button
              type="button"
              className="min-w-0 truncate rounded-small hover:text-text hover:underline"
              onClick={(event) => {
                // The breadcrumb may be part of a clickable row.
                event.stopPropagation();
                navigate({ section: 'projects', id });
              }}
            >
              {name}
            </button>
          ) : (
            <span className="min-w-0 truncate">{name}</span>
          )}
        </Fragment>
      ))}
    </span>
  );
}
