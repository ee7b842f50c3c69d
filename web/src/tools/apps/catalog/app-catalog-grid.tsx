import type { CatalogApp } from '@norv/shared/records/apps';
import { cx } from '../../../ui/cx.ts';
import { KeyRoundIcon } from '../../../ui/icons.ts';
import { BrandLogo } from '../../../widgets/brand-logo.tsx';
import { ToneBadge } from '../../../widgets/status.tsx';

export interface AppCatalogGridProps {
  apps: readonly CatalogApp[];
  onChoice: (app: CatalogApp) => void;
}

export function AppCatalogGrid({ apps, onChoice }: AppCatalogGridProps) {
  if (apps.length === 0) return null;
  return (
    <div className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
      {apps.map((app) => (
        <button
          key={app.id}
          type="button"
          aria-label={app.name}
          onClick={() => onChoice(app)}
          className={cx(
            'flex flex-col gap-2.5 rounded-card border border-line bg-raised p-3.5 text-left outline-none [content-visibility:auto] [contain-intrinsic-block-size:auto_7rem]',
            'hover:border-line-strong hover:bg-quiet focus-visible:outline-2 focus-visible:outline-focus',
            !app.available && 'opacity-60 hover:opacity-100 focus-visible:opacity-100',
          )}
        >
          <span className="flex w-full items-center gap-3">
            <BrandLogo name={app.name} logo={app.logo} />
            <span className="grid min-w-0 flex-1">
              <span className="truncate text-head font-medium">{app.name}</span>
              <span className="truncate text-label text-text-3">
                {app.category}
                {PLACES[app.transport]}
              </span>
            </span>
            <CatalogBadge app={app} />
          </span>
          <span className="line-clamp-2 text-ui text-pretty text-text-2">{app.description}</span>
        </button>
      ))}
    </div>
  );
}

const PLACES: Record<CatalogApp['transport'], string> = {
  http: '',
  stdio: ' · lokal',
  internal: ' · eingebaut',
};

function CatalogBadge({ app }: { app: CatalogApp }) {
  if (app.connectionCount > 0) {
    return (
      <ToneBadge tone="done" title="Klicken, um ein weiteres Konto zu verbinden">
        {app.connectionCount > 1 ? `${app.connectionCount} Konten` : 'verbunden'}
      </ToneBadge>
    );
  }
  if (!app.available) return <ToneBadge>gesperrt</ToneBadge>;
  if (app.auth !== 'oauth') return null;
  const needsOwnApp = app.oauth?.ownApp === 'required';
  return (
    <ToneBadge title={needsOwnApp ? 'Anmeldung mit eigener OAuth-App' : 'Anmeldung mit einem Klick'}>
      <KeyRoundIcon aria-hidden />
      {needsOwnApp ? 'eigene App' : 'Anmelden'}
    </ToneBadge>
  );
}
