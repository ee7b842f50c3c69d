/*
 * Builds the application menu as plain data whose clicks lead back into the opener and the shell.
 * The connections and their check mark are read from the store at build time, so a click acts on
 * the profiles of that moment, whereas the browser entry reads page and origin when clicked.
 * Activating or removing a connection goes through the opener, which changes the store and then
 * has the menu built again.
 */
import { join } from 'node:path';
import { hasOrigin } from './channels/guards.ts';
import type { Profile, ProfileRecord } from './connection/profiles.ts';
import type { Opener } from './opener.ts';
import type { MenuEntry } from './platform/index.ts';

import { NO_ORIGIN, type Shell } from './shell.ts';

/** The application menu. Build it again whenever a connection is added, removed or activated. */
export function applicationMenu(shell: Shell, opener: Opener, store: Profile | null): MenuEntry[] {
  const { system } = shell.platform;
  // This is the data folder of this computer, even while the window shows a server.
  const { dataDir } = shell.settings;
  return [
    ...(shell.platform.name === 'darwin' ? [role('appMenu')] : []),
    role('fileMenu'),
    { type: 'menu', label: 'Verbindung', entries: connectionEntries(shell, opener, store) },
    role('editMenu'),
    {
      type: 'menu',
      label: 'Ansicht',
      entries: [
        role('reload', 'Neu laden'),
        role('forceReload', 'Neu laden (ohne Cache)'),
        role('toggleDevTools', 'Entwicklerwerkzeuge'),
        { type: 'separator' },
        role('resetZoom', 'Originalgröße'),
        role('zoomIn', 'Vergrößern'),
        role('zoomOut', 'Verkleinern'),
        { type: 'separator' },
        role('togglefullscreen', 'Vollbild'),
      ],
    },
    role('windowMenu'),
    {
      type: 'menu',
      label: 'Hilfe',
      role: 'help',
      entries: [
        item('Im Browser öffnen', () => openInBrowser(shell)),
        item('Datenordner zeigen', () => system.openFolder(dataDir)),
        item('norvd-Log zeigen', () => system.openFolder(join(dataDir, 'norvd-app.log'))),
      ],
    },
  ];
}

/**
 * Without a store, as in the first menu at app start, there are no profiles: the separator is left
 * out and removal is disabled.
 */
function connectionEntries(shell: Shell, opener: Opener, store: Profile | null): MenuEntry[] {
  const profiles = store?.list() ?? [];
  const active = store?.active();
  return [
    ...profiles.map(
      (profile): MenuEntry => ({
        ...item(label(profile), () => void opener.activate(profile)),
        checked: profile.id === active?.id,
      }),
    ),
    ...(profiles.length > 0 ? [{ type: 'separator' } as const] : []),
    item('Verbindung wechseln…', () => void opener.showStart()),
    {
      ...item('Diese Verbindung entfernen…', () => active && void removeConnection(shell, opener, active)),
      enabled: active?.kind === 'server',
    },
  ];
}

async function removeConnection(shell: Shell, opener: Opener, profile: ProfileRecord): Promise<void> {
  // Default and cancel are both index 1, so only an explicit choice of index 0 removes anything.
  const answer = await shell.ask({
    kind: 'warning',
    message: `Verbindung zu „${profile.name}“ entfernen?`,
    detail:
      'Das Gerät-Token wird hier gelöscht. Auf dem Server bleibt das Gerät in der Liste, bis du es dort widerrufst (Einstellungen › Geräte oder norvd devices remove). Haben Agenten auf diesem Rechner gearbeitet, liegen hier noch Kopien von Projektordnern. Damit er sie löscht, widerrufe ihn erst dort, und lass die App dabei offen.',
    buttons: ['Entfernen', 'Abbrechen'],
    defaultButton: 1,
    cancelButton: 1,
  });
  if (answer !== 0) return;
  // Remove first: `openActive` reads the store again and would otherwise reopen this profile.
  await opener.removeProfile(profile);
  await opener.openActive();
}

/**
 * A server named "Büro" with route `nostr` becomes "Büro  · verborgen"; with another route it ends
 * in "Server".
 */
function label({ name, kind, route }: ProfileRecord): string {
  if (kind === 'local') return name;
  return `${name}  · ${route === 'nostr' ? 'verborgen' : 'Server'}`;
}

function openInBrowser(shell: Shell): void {
  const address = shell.mainPage()?.address() ?? '';
  const { targetOrigin } = shell;
  // While the connection is being switched, there is nothing to open.
  if (targetOrigin === NO_ORIGIN) return;
  // Keeps the current page if it belongs to the target origin. Without a window the address is
  // empty, so the origin itself is opened.
  shell.platform.system.openOutside(hasOrigin(address, targetOrigin) ? address : targetOrigin);
}

function role(name: Extract<MenuEntry, { type: 'role' }>['role'], label?: string): MenuEntry {
  return { type: 'role', role: name, ...(label && { label }) };
}

/**
 * The narrow return type lets callers spread the entry and add `checked` or `enabled`.
 */
function item(label: string, click: () => void): Extract<MenuEntry, { type: 'item' }> {
  return { type: 'item', label, click };
}
