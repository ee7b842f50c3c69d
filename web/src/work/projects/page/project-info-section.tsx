import type { ReactNode } from 'react';

export interface ProjectInfoSectionProps {
  title: ReactNode;
  description?: ReactNode;
  /** Shown at the right end of the heading. */
  action?: ReactNode;
  children: ReactNode;
}

/** One section of the card with a project's knowledge. */
export function ProjectInfoSection({ title, description, action, children }: ProjectInfoSectionProps) {
  return (
    <section className="border-t border-line py-3 first:border-t-0 first:pt-0 last:pb-0">
      <header className="mb-2">
        <div className="ui-row min-h-7 items-center gap-x-2">
          <h3 className="ui-row-text text-ui font-semibold">{title}</h3>
          {action}
        </div>
        {description && <p className="text-label text-pretty text-text-3">{description}</p>}
      </header>
      {children}
    </section>
  );
}
