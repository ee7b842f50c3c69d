import type { ReactNode } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { SectionLabel } from '../../../widgets/panel.tsx';

export interface MenuSectionProps {
  title: string;
  /** A button at the right end of the heading. */
  action?: ReactNode;
  children: ReactNode;
}

/** One block of the data menu. */
export function MenuSection({ title, action, children }: MenuSectionProps) {
  return (
    <section className="grid grid-cols-[minmax(0,1fr)] gap-1.5 px-3.5 py-3">
      <header className="flex min-h-6 items-center justify-between gap-2">
        <SectionLabel>{title}</SectionLabel>
        {action}
      </header>
      {children}
    </section>
  );
}

/** Shown in a section whose data couldn't be loaded, so that existing entries don't seem to be missing. */
export function SectionLoadFailure({ error, onRetry }: { error: string; onRetry: () => void }) {
  return (
    <p role="alert" className="flex flex-wrap items-center justify-between gap-2 text-label text-blocked">
      <span className="min-w-0 wrap-anywhere">{error}</span>
      <Button size="xs" onClick={onRetry}>
        Noch einmal
      </Button>
    </p>
  );
}

/** A short explanation in a section. */
export function SectionNote({ children }: { children: ReactNode }) {
  return <p className="text-label text-pretty text-text-3">{children}</p>;
}
