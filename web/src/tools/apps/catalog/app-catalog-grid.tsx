/*
 * Renders apps of the catalogue as a grid of clickable cards. The grid passes its one callback to
 * each card, and a card calls it with its own app, whether the app is available or not; what the
 * click leads to is up to the parent. `badgeOf` derives the badge from the app's record and is
 * called twice per card, for the badge itself and for the tooltip of the button, so both follow
 * the same decision.
 */
import type { CatalogApp } from '@norv/shared/records/apps';
import { memo } from 'react';
import { cx } from '../../../ui/cx.ts';
import { KeyRoundIcon } from '../../../ui/icons.ts';
import { BrandLogo } from '../../../widgets/brand-logo.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';

export interface AppCatalogGridProps {
  apps: readonly CatalogApp[];
  /**
   * Handed to each card as it is. The cards are memoised, so a parent that passes a new function
   * on each render makes all of them render again.
   */
  onChoice: (app: CatalogApp) => void;
}

export function AppCatalogGrid({ apps, onChoice }: AppCatalogGridProps) {
  if (apps.length === 0) return null;
  return (
    <div className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
      {apps.map((app) => (
        <AppCard key={app.id} app={app} onChoice={onChoice} />
      ))}
    </div>
  );
}

interface AppCardProps extends Pick<AppCatalogGridProps, 'onChoice'> {
  app: CatalogApp;
}

/** Memoised, so that the cards that stay don't render again while the person types a search. */
const AppCard = memo(function AppCard({ app, onChoice }: AppCardProps) {
  // `content-visibility` lets the browser skip cards outside the viewport. The intrinsic size of
  // 7rem stands in for a card that hasn't been laid out yet, so that the scrollbar doesn't jump
  // much.
  return (
    <div
      className={cx(
        'relative flex flex-col gap-2.5 rounded-card border border-line bg-raised p-3.5 [content-visibility:auto] [contain-intrinsic-block-size:auto_7rem]',
        'hover:border-line-strong hover:bg-quiet',
        !app.available && 'opacity-60 focus-within:opacity-100 hover:opacity-100',
      )}
    >
      <div className="ui-row items-center gap-x-3 gap-y-1.5">
        <div className="ui-row-text flex basis-36 items-center gap-3">
          <span aria-hidden className="contents">
            <BrandLogo name={app.name} logo={app.logo} />
          </span>
          <div className="grid min-w-0 flex-1">
            {/* The button's area covers the whole card. */}
            <button
              type="button"
              title={badgeOf(app)?.title}
              onClick={() => onChoice(app)}
              className="truncate text-left text-head font-medium outline-none after:absolute after:inset-0 after:rounded-card focus-visible:after:outline-2 focus-visible:after:outline-focus"
            >
              {app.name}
            </button>
            <span className="truncate text-label text-text-3">
              {app.category}
              {PLACES[app.transport]}
            </span>
          </div>
        </div>
        <CatalogBadge app={app} />
      </div>
      <p className="line-clamp-2 text-ui text-pretty text-text-2">{app.description}</p>
    </div>
  );
});

/**
 * Appended directly to the category, hence the leading space and dot. A remote app adds nothing.
 */
const PLACES: Record<CatalogApp['transport'], string> = {
  http: '',
  stdio: ' · lokal',
  internal: ' · eingebaut',
};

interface Badge {
  label: string;
  title?: string;
  isDone?: boolean;
  hasKey?: boolean;
}

function CatalogBadge({ app }: { app: CatalogApp }) {
  const badge = badgeOf(app);
  if (!badge) return null;
  return (
    <ToneBadge tone={badge.isDone ? 'done' : 'neutral'}>
      {badge.hasKey && <KeyRoundIcon aria-hidden />}
      {badge.label}
    </ToneBadge>
  );
}

/**
 * The order of the checks is the priority: existing connections win over a locked app, and both
 * win over the kind of sign-in. With 3 connections the label is "3 Konten", with 1 it is
 * "verbunden", even if the app is no longer available.
 */
function badgeOf({ connectionCount, available, auth, oauth }: CatalogApp): Badge | null {
  if (connectionCount > 0) {
    return {
      label: connectionCount > 1 ? `${connectionCount} Konten` : 'verbunden',
      title: 'Klicken, um ein weiteres Konto zu verbinden',
      isDone: true,
    };
  }
  if (!available) return { label: 'gesperrt' };
  // Without OAuth and without a connection there is nothing to announce, so the card gets neither
  // a badge nor a tooltip.
  if (auth !== 'oauth') return null;
  // Only "required" asks for an own OAuth app. If `oauth` is missing or has another value, the
  // badge offers the plain sign-in.
  return oauth?.ownApp === 'required'
    ? { label: 'eigene App', title: 'Anmeldung mit eigener OAuth-App', hasKey: true }
    : { label: 'Anmelden', title: 'Anmeldung mit einem Klick', hasKey: true };
}
