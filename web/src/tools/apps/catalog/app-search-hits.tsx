/*
 * Lists hits of a registry search and decides for each one where its button leads. A click tries
 * three targets in turn: the existing connection, the matching app of the catalogue, and finally a
 * custom app whose template is first built from the hit. The parent supplies the callbacks and
 * opens the dialogs; a row keeps no state except whether its template is being prepared.
 */
import type { AppTemplate, CatalogApp, RegistryHit } from '@norv/shared/records/apps';
import { useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { cx } from '../../../ui/cx.ts';
import { ExternalLinkIcon, ShieldCheckIcon, TerminalIcon } from '../../../ui/icons.ts';
import { BrandLogo } from '../../../widgets/brand-logo.tsx';
import { isSafeLink } from '../../../widgets/links.ts';
import { useMachineName } from '../../../widgets/records/machine-name.ts';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { quoteCommand } from '../connect/command-words.ts';
import { templateFromHit } from '../templates.ts';

export interface AppSearchHitsProps {
  hits: readonly RegistryHit[];
  catalog: readonly CatalogApp[];
  /** Called for a result that is an app from the catalogue. */
  onCatalog: (app: CatalogApp) => void;
  /** Called for a result that is already connected. */
  onDetail?: (connectionId: string) => void;
  /** Called for any other result, with a template for a custom app. */
  onCustom: (template: AppTemplate) => void;
  /**
   * Shortens the description to one line and leaves out the address or command and the link to the
   * website.
   */
  compact?: boolean;
}

/** Results of the public registry. Their texts and addresses are untrusted. */
export function AppSearchHits({ hits, ...rest }: AppSearchHitsProps) {
  return (
    <ul className="grid gap-2">
      {hits.map((hit) => (
        <SearchHit key={hit.id} hit={hit} {...rest} />
      ))}
    </ul>
  );
}

type SearchHitProps = Omit<AppSearchHitsProps, 'hits'> & { hit: RegistryHit };

function SearchHit({ hit, catalog, onCatalog, onDetail, onCustom, compact }: SearchHitProps) {
  const machine = useMachineName();
  const [isPreparing, setPreparing] = useState(false);
  const { name, url, command, connectable } = hit;
  // An address takes precedence over a command: a hit with both counts as remote and gets no
  // "lokal" badge. Only a hit with a command and no address is shown as a local package.
  const local = !url && command ? command : null;
  // The repository steps in when there is no website. Either one comes from the registry, so it
  // has to pass `isSafeLink` before it is rendered as a link.
  const website = hit.website ?? hit.repo;

  // Goes from the most specific target to the most general. A hit that is connected and also in
  // the catalogue opens its connection, not the dialog for another account.
  async function choose(): Promise<void> {
    // Without `onDetail`, a connected hit falls through and is treated like one that isn't
    // connected yet.
    if (hit.connectionId && onDetail) return onDetail(hit.connectionId);
    // An id that the loaded catalogue doesn't contain gives undefined here, and the hit then
    // continues as a custom app.
    const app = hit.appId ? catalog.find(({ id }) => id === hit.appId) : undefined;
    if (app) return onCatalog(app);
    // Only this path has to wait, so only it makes the button busy. The two returns above happen
    // at once.
    setPreparing(true);
    try {
      onCustom(await templateFromHit(hit));
    } finally {
      // Runs after a failure too, so the button doesn't stay busy when no template could be built.
      setPreparing(false);
    }
  }

  // A hit that can't be connected stays in the list, but dimmed, with a disabled button and with
  // the reason in place of its description. For the others, an empty description is replaced by
  // the address.
  return (
    <li
      className={cx(
        'flex items-center gap-3 rounded-card border border-line p-3 max-sm:flex-wrap',
        !connectable && 'opacity-60',
      )}
    >
      <BrandLogo name={name} logo={hit.logo} size="sm" className="self-start" />
      <div className="grid min-w-0 flex-1 gap-0.5 max-sm:basis-[60%]">
        <div className="flex flex-wrap items-center gap-1.5">
          <span className="min-w-0 text-ui font-medium wrap-anywhere">{name}</span>
          {hit.appId && <ToneBadge tone="done">im Katalog</ToneBadge>}
          {hit.connectionId && <ToneBadge tone="done">verbunden</ToneBadge>}
          {hit.verified && (
            <ToneBadge title="Der Namespace im Registry passt zur Domain der Adresse — der Eintrag stammt vom Betreiber dieser Domain.">
              <ShieldCheckIcon aria-hidden />
              Domain geprüft
            </ToneBadge>
          )}
          {local && (
            <ToneBadge title={`Paket, das Norvd lokal auf deinem ${machine} startet`}>
              <TerminalIcon aria-hidden />
              lokal
            </ToneBadge>
          )}
        </div>
        <p className={cx('text-label wrap-anywhere text-text-2', compact ? 'line-clamp-1' : 'line-clamp-2')}>
          {connectable ? hit.description || url : hit.reason}
        </p>
        {!compact && (url || local) && (
          <p className="truncate font-mono text-label text-text-3" title={url ?? undefined}>
            {url ?? (local && `lokal: ${quoteCommand(local)}`)}
          </p>
        )}
      </div>
      <div className="ml-auto flex flex-none items-center gap-1">
        {!compact && isSafeLink(website) && (
          <Button asChild size="sm" variant="ghost">
            <a href={website} target="_blank" rel="noreferrer" aria-label="Webseite" title="Webseite">
              <ExternalLinkIcon aria-hidden />
            </a>
          </Button>
        )}
        <Button size="sm" busy={isPreparing} disabled={!connectable} onClick={() => void choose()}>
          {hit.connectionId ? 'Öffnen' : 'Verbinden'}
        </Button>
      </div>
    </li>
  );
}
