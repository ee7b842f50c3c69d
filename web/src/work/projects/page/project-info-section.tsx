import type { ReactNode } from 'react';

export interface ProjectInfoSectionProps {
  title: ReactNode;
  description?: ReactNode;
  /** At the right end of the heading. */
  action?: ReactNode;
  children: ReactNode;
}

/** One part of what is known about a project. */
export function ProjectInfoSection({ title, description, action, children }: ProjectInfoSectionProps) {
  return (
    <section className="border-t border-line py-3 first:border-t-0 first:pt-0 last:pb-0">
      <header className="mb-1.5 flex min-h-7 items-start gap-2">
        <div className="min-w-0 flex-1">
          <h3 className="text-ui font-semibold">{title}</h3>
          {description && <p className="text-label text-pretty text-text-3">{description}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}
