/** Lists the apps from which a person selects those that an agent may operate. */

import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { InstalledApps } from '@norv/shared/api/computers';
import { isBlockedApp } from '@norv/shared/computer-use/apps';
import type { InstalledApp } from '@norv/shared/computer-use/settings';
import { fields, parseJson } from '@norv/shared/json';
import { lazily } from '@norv/shared/lazily';
import { cut } from '@norv/shared/text';
import type { ComputerUseDevice } from './device.ts';

const LIST_LIMIT_MS = 20_000;
const ICON_START = 'data:image/png;base64,';
const ICON_MAX = 40_000;
/** A limit for the list, which is untrusted. No Mac has as many apps. */
const APPS_MAX = 2000;

const APP_FOLDERS = [
  '/Applications',
  '/Applications/Utilities',
  '/System/Applications',
  '/System/Applications/Utilities',
  join(homedir(), 'Applications'),
];

const collator = lazily(() => new Intl.Collator('de'));

/**
 * Returns the apps. `ownMac` says whether the daemon runs on the asking person's own Mac; its folders are then
 * searched if no helper answers.
 */
export async function installedApps(
  device: ComputerUseDevice | null,
  ownMac: boolean,
  folders: readonly string[] = APP_FOLDERS,
): Promise<InstalledApps> {
  const apps = device && (await appsOfHelper(device));
  if (apps) return { source: 'helper', device: device.hello.name, apps: sorted(apps) };
  return ownMac
    ? { source: 'local', apps: sorted(await appsInFolders(folders)) }
    : { source: null, apps: [] };
}

/** Returns null if the helper cannot list apps. */
async function appsOfHelper(device: ComputerUseDevice): Promise<InstalledApp[] | null> {
  const answer = await device.helperCall('installed_apps', {}, undefined, LIST_LIMIT_MS);
  const block = answer.content.find(({ type }) => type === 'text');
  const list = block?.type === 'text' ? parseJson(block.text) : [];
  if (answer.isError || !Array.isArray(list)) return null;
  return list.slice(0, APPS_MAX).flatMap(appOf);
}

function appOf(entry: unknown): InstalledApp[] {
  const { name, bundleId, icon, running, blocked } = fields(entry);
  if (typeof name !== 'string') return [];
  const isIcon = typeof icon === 'string' && icon.startsWith(ICON_START) && icon.length < ICON_MAX;
  return [
    {
      name: cut(name, 80),
      ...(typeof bundleId === 'string' && { bundleId }),
      ...(isIcon && { icon }),
      ...(running === true && { running }),
      ...((blocked === true || isBlockedApp(name)) && { blocked: true }),
    },
  ];
}

async function appsInFolders(folders: readonly string[]): Promise<InstalledApp[]> {
  const listings = await Promise.all(folders.map((folder) => readdir(folder).catch((): string[] => [])));
  const names = listings.flat().flatMap((entry) => (entry.endsWith('.app') ? [entry.slice(0, -4)] : []));
  return [...new Set(names)].map((name) => ({ name, ...(isBlockedApp(name) && { blocked: true }) }));
}

/** Sorts running apps first and blocked ones last. */
function sorted(apps: InstalledApp[]): InstalledApp[] {
  const rank = ({ running, blocked }: InstalledApp) => (blocked ? 2 : running ? 0 : 1);
  return apps.sort((a, b) => rank(a) - rank(b) || collator().compare(a.name, b.name));
}
