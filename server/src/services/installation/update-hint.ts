/** Tells people that a newer release can be installed, and with which command. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { UPDATE_GUIDE_URL } from '@norv/shared/installation/publisher';
import { fields, isRecord, parseJson } from '@norv/shared/json';
import type { UpdateInfo } from '@norv/shared/records/state';
import { compareVersions, VERSION } from '@norv/shared/version';
import { isServer } from '#base/mode.ts';
import { rootPath } from '#base/root.ts';
import type { EnvEntries } from './env-file.ts';
import { findInstallation } from './record.ts';
import { askNewestVersion, isVersion, releaseServer } from './releases.ts';

const FOUND_MS = 6 * 3_600_000;
const FAILED_MS = 10 * 60_000;
const REQUEST_MS = 8_000;

type Found = Pick<UpdateInfo, 'available' | 'channel' | 'checked' | 'latest'>;

const NONE: Found = { available: null, channel: null, checked: null, latest: null };

interface CachedRequest {
  answer: Promise<Found>;
  expires: number;
}

/** The latest request by server and channel. Calls during a request share it. */
const requests = new Map<string, CachedRequest>();

/**
 * Information about a newer release that a command installs here. Uses the record of the nightly check if there is one,
 * and otherwise asks the release server now and then. Never rejects.
 */
export async function updateInfo(dataDir: string): Promise<UpdateInfo> {
  const found = comesWithApp() ? NONE : ((await recordedUpdate(dataDir)) ?? (await newestRelease()));
  return { ...found, current: VERSION, command: updateCommand(), docs: UPDATE_GUIDE_URL };
}

/**
 * Whether this daemon is the one inside the desktop app, which updates it together with itself. The app also shows
 * daemons that were installed on the same machine, and those need the command.
 */
function comesWithApp(): boolean {
  return existsSync(rootPath('runtime')) && !basename(rootPath()).startsWith('package-');
}

/** The configured channel, or else the channel of the running version: a pre-release searches for pre-releases. */
export function updateChannel(env: EnvEntries = process.env, version = VERSION): string {
  const { NORV_CHANNEL: channel } = env;
  if (channel === 'stable' || channel === 'beta') return channel;
  return version.includes('-') ? 'beta' : 'stable';
}

function updateCommand(env: EnvEntries = process.env): string {
  if (isServer(env)) return 'sudo norvd update';
  const { kind } = findInstallation(env);
  if (kind === 'source') return existsSync(rootPath('.git')) ? 'git pull && npm install' : 'norvd update';
  return kind === 'mac' ? 'norvd update' : 'sudo norvd update';
}

/**
 * The release that the nightly check has found. Null without a record, and for a record of a release that is not
 * newer than this one, which may come from a backup made before an update.
 */
export async function recordedUpdate(dataDir: string): Promise<Found | null> {
  const text = await readFile(join(dataDir, 'update-available.json'), 'utf8').catch(() => null);
  const recorded = parseJson(text);
  if (!isRecord(recorded)) return null;
  const { version, channel, checked } = fields(recorded);
  const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
  const latest = textOrNull(version);
  if (latest !== null && compareVersions(latest, VERSION) <= 0) return null;
  return { available: latest, latest, channel: textOrNull(channel), checked: textOrNull(checked) };
}

function newestRelease(): Promise<Found> {
  const [server, channel] = [releaseServer(process.env), updateChannel()];
  const key = `${server} ${channel}`;
  const present = requests.get(key);
  if (present && Date.now() < present.expires) return present.answer;

  const request: CachedRequest = { expires: Number.POSITIVE_INFINITY, answer: ask() };
  requests.set(key, request);
  return request.answer;

  async function ask(): Promise<Found> {
    const answer = await askNewestVersion(server, channel, REQUEST_MS);
    const latest = answer !== null && isVersion(answer) ? answer : null;
    request.expires = Date.now() + (latest ? FOUND_MS : FAILED_MS);
    return {
      available: latest && compareVersions(latest, VERSION) > 0 ? latest : null,
      channel,
      checked: latest && new Date().toISOString(),
      latest,
    };
  }
}
