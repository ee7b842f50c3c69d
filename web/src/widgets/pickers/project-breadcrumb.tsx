export interface ProjectBreadcrumbProps {
  projectId: string | null | undefined;
  /** Whether the last name is a link as well. */
  lastClickable?: boolean;
  className?: string;
}

/** A project with those above it, each a link. */
export function ProjectBreadcrumb(_: ProjectBreadcrumbProps): null {
  return null;
}
