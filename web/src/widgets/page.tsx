import type { ReactNode } from 'react';
import { useCostsVisible } from '../client/selectors.ts';
import { IconButton } from '../ui/controls/button.tsx';
import { cx } from '../ui/cx.ts';
import { Skeleton } from '../ui/display/skeleton.tsx';
import { ArrowLeftIcon, CircleAlertIcon, LockIcon } from '../ui/icons.ts';
import { Tooltip } from '../ui/layers/tooltip.tsx';
import { Alert, Card } from '../ui/layout/card.tsx';
import { SidebarToggle, useSidebar } from '../ui/layout/sidebar.tsx';

export interface PageHeaderProps {
  title: ReactNode;
  subtitle?: ReactNode;
  onBack?: () => void;
  /** Shows the back button only on narrow screens, where the list before this page isn't visible. */
  backOnNarrowOnly?: boolean;
  /** Content before the title, such as an avatar. */
  leading?: ReactNode;
  /** Makes the title a button; `titleHint` is its tooltip. */
  onTitleClick?: () => void;
  titleHint?: string;
  actions?: ReactNode;
  /** Moves actions that don't fit beside the title below it on narrow windows. */
  wrapActions?: boolean;
  className?: string;
}

/** The bar at the top of a screen. */
export function PageHeader(props: PageHeaderProps) {
  const { title, subtitle, onBack, leading, onTitleClick, titleHint, actions } = props;
  const sidebar = useSidebar();
  return (
    <header
      data-page-header=""
      className={cx(
        'flex h-16 flex-none items-center gap-2 border-b border-line bg-ground px-3 md:px-4',
        // With enlarged text, the actions move to a second row to leave room for the title.
        'max-xs:h-auto max-xs:flex-wrap max-xs:gap-0 max-xs:px-1 max-xs:py-1',
        props.wrapActions && 'max-lg:h-auto max-lg:min-h-16 max-lg:flex-wrap max-lg:py-2',
        props.className,
      )}
    >
      {sidebar?.folded && (
        <>
          <SidebarToggle />
          <span aria-hidden className="mr-1 h-4 w-px bg-line-strong" />
        </>
      )}
      {onBack && (
        <IconButton
          label="Zurück"
          onClick={onBack}
          className={props.backOnNarrowOnly ? 'md:hidden' : undefined}
        >
          <ArrowLeftIcon aria-hidden />
        </IconButton>
      )}
      <div
        className={cx(
          'relative -my-1 flex min-w-0 items-center gap-3 rounded-control px-2 py-1 max-xs:flex-[1_1_6rem]',
          props.wrapActions && 'max-lg:flex-[1_1_12rem]',
          onTitleClick && 'hover:bg-quiet',
        )}
      >
        <div className="contents max-xs:hidden">{leading}</div>
        <div className="grid min-w-0">
          <h1 className="truncate text-read/5 font-semibold">
            {onTitleClick ? (
              <Tooltip text={titleHint} side="bottom">
                {/* The button's area covers the whole block. */}
                <button
                  type="button"
                  onClick={onTitleClick}
                  className="block max-w-full truncate outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:outline-focus"
                >
                  {title}
                </button>
              </Tooltip>
            ) : (
              title
            )}
          </h1>
          {subtitle && <p className="truncate text-label text-text-3">{subtitle}</p>}
        </div>
      </div>
      {actions && (
        <div className="ml-auto flex max-w-full flex-none flex-wrap items-center justify-end gap-1">
          {actions}
        </div>
      )}
    </header>
  );
}

export interface SectionCardProps {
  title: ReactNode;
  description?: ReactNode;
  /** Content at the right end of the header. */
  action?: ReactNode;
  footer?: ReactNode;
  /** Why this person can't change anything here. Disables all controls. */
  lock?: string | null;
  className?: string;
  bodyClassName?: string;
  children?: ReactNode;
}

export function SectionCard(props: SectionCardProps) {
  return (
    <Card className={props.className}>
      <header className="ui-row items-start gap-x-3 gap-y-1.5 px-4 py-3.5">
        <div className="ui-row-text basis-48">
          <h2 className="text-head font-semibold wrap-anywhere">{props.title}</h2>
          {props.description && (
            <p className="mt-0.5 text-pretty wrap-anywhere text-text-3">{props.description}</p>
          )}
        </div>
        {props.action}
      </header>
      {props.lock && <LockNote>{props.lock}</LockNote>}
      <fieldset disabled={Boolean(props.lock)} className="contents">
        {props.children && <div className={cx('px-4 pb-4', props.bodyClassName)}>{props.children}</div>}
        {props.footer && (
          <footer className="flex flex-wrap gap-2 border-t border-line px-4 py-3">{props.footer}</footer>
        )}
      </fieldset>
    </Card>
  );
}

/** Says why this person can't change something. */
function LockNote({ children }: { children: ReactNode }) {
  return (
    <p className="flex items-start gap-1.5 px-4 pb-3 text-pretty text-text-2">
      <LockIcon aria-hidden className="mt-0.5 size-3.5 flex-none text-text-3" />
      {children}
    </p>
  );
}

export interface EmptyStateProps {
  icon?: ReactNode;
  title: ReactNode;
  text?: ReactNode;
  action?: ReactNode;
  className?: string;
}

/** The content of a page or list that is still empty. */
export function EmptyState({ icon, title, text, action, className }: EmptyStateProps) {
  return (
    <div
      className={cx(
        'flex h-full min-h-48 flex-1 flex-col items-center justify-center gap-1 p-6 text-center',
        className,
      )}
    >
      {icon && (
        <div className="mb-3 grid size-11 place-items-center rounded-card border border-line bg-raised text-text-2 [&>.lucide]:size-5">
          {icon}
        </div>
      )}
      <p className="text-read font-medium">{title}</p>
      {text && <p className="max-w-sm text-balance text-ui text-text-3">{text}</p>}
      {action && <div className="mt-4">{action}</div>}
    </div>
  );
}

/** An error message. Shows nothing without a text, so an error state can be passed directly. */
export function ErrorNote({ text, className }: { text?: string | null; className?: string }) {
  if (!text) return null;
  return (
    <Alert
      live
      ref={showInDialog}
      tone="blocked"
      icon={<CircleAlertIcon aria-hidden />}
      className={className}
    >
      {text}
    </Alert>
  );
}

/** On a phone, the end of a form is often below the visible part, and the click would seem to do nothing. */
function showInDialog(note: HTMLElement | null): void {
  if (note?.closest('.ui-dialog-body')) note.scrollIntoView({ block: 'nearest' });
}

export function LoadingSkeleton() {
  return (
    <div className="grid gap-3">
      <Skeleton className="w-2/3" />
      <Skeleton className="h-20" />
      <Skeleton className="h-20" />
    </div>
  );
}

export interface MonoNumberProps {
  children: ReactNode;
  title?: string;
  className?: string;
}

/** Numbers with digits of equal width, for columns and for values that change in place. */
export function MonoNumber({ children, title, className }: MonoNumberProps) {
  return (
    <span title={title} className={cx('font-mono text-label tabular-nums text-text-3', className)}>
      {children}
    </span>
  );
}

/** Renders its children only if the person has chosen to see costs. */
export function CostsOnly({ children }: { children: ReactNode }) {
  return useCostsVisible() ? children : null;
}
