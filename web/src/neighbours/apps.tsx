import type { AppTemplate, CatalogApp, RegistryHit } from '@norv/shared/records/apps';

// Apps can't be connected yet: the views draw nothing, and a sign-in is refused.

export interface AppSearchHitsProps {
  hits: readonly RegistryHit[];
  catalog: readonly CatalogApp[];
  /** For a hit that is an app of the catalogue … */
  onCatalog: (app: CatalogApp) => void;
  /** … one that is connected already … */
  onDetail: (connectionId: string) => void;
  /** … and any other. */
  onCustom: (template: AppTemplate) => void;
  compact?: boolean;
}

export function AppSearchHits(_: AppSearchHitsProps): null {
  return null;
}

export interface ConnectAppDialogProps {
  /** Missing for an own app, which `template` may fill in. */
  app?: CatalogApp | undefined;
  template?: AppTemplate | undefined;
  onClose: () => void;
  /** Without an id when several apps were connected at once. */
  onDone: (connectionId?: string) => void;
  /** Offers to take over the connections of the desktop assistant. */
  offerClaude?: boolean;
}

export function ConnectAppDialog(_: ConnectAppDialogProps): null {
  return null;
}

/** The window for a sign-in, opened in the click itself; null when the browser blocks it. */
export function openOAuthPopup(): Window | null {
  return null;
}

/** Signs a connection in. Resolves when the provider has let the person in. */
export async function signInConnection(_connectionId: string, _popup: Window | null): Promise<void> {
  throw new Error('Apps lassen sich in diesem norvd noch nicht anmelden.');
}
