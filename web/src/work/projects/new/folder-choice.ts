import type { ProjectFolderCheck } from '@norv/shared/records/project';
import type { FolderDevices } from '../../../client/api/projects.ts';

/** Where the new project is to lie, as far as the person has said. */
export interface FolderChoice {
  /** In the data folder, or a folder of the person's own. */
  kind: 'norv' | 'own';
  /** Null is the machine that runs the daemon. */
  deviceId: string | null;
  /** The person has chosen the device, so a list that comes later doesn't change it. */
  isDeviceChosen: boolean;
  path: string;
  /** The number of the running check; answers to other ones are out of date. */
  running: number | null;
  /** The daemon's answer for exactly this path on this device. */
  check: ProjectFolderCheck | null;
  error: string | null;
  showsBrowser: boolean;
}

export type FolderAction =
  | { type: 'kind'; kind: FolderChoice['kind'] }
  /** The device that is offered first, once the list is there. */
  | { type: 'suggest-device'; deviceId: string | null }
  | { type: 'device'; deviceId: string | null }
  | { type: 'path'; path: string }
  | { type: 'check'; path: string; number: number }
  | { type: 'found'; check: ProjectFolderCheck; number: number }
  | { type: 'refused'; error: string; number: number }
  /** Something else than a check went wrong, such as the system's folder dialog. */
  | { type: 'failed'; error: string }
  | { type: 'browser'; open: boolean };

export const NO_FOLDER: FolderChoice = {
  kind: 'norv',
  deviceId: null,
  isDeviceChosen: false,
  path: '',
  running: null,
  check: null,
  error: null,
  showsBrowser: false,
};

/** Without what is known about a path that no longer holds. */
const UNCHECKED = { running: null, check: null, error: null };

export function folderChoice(state: FolderChoice, action: FolderAction): FolderChoice {
  switch (action.type) {
    case 'kind':
      return { ...state, kind: action.kind };
    case 'suggest-device':
      return state.isDeviceChosen || state.path ? state : { ...state, deviceId: action.deviceId };
    case 'device':
      return {
        ...state,
        ...UNCHECKED,
        deviceId: action.deviceId,
        isDeviceChosen: true,
        showsBrowser: false,
      };
    case 'path':
      return { ...state, ...UNCHECKED, path: action.path };
    case 'check':
      return { ...state, ...UNCHECKED, path: action.path, running: action.path ? action.number : null };
    case 'found':
      if (state.running !== action.number) return state;
      return { ...state, ...UNCHECKED, check: action.check, path: action.check.path, showsBrowser: false };
    case 'refused':
      return state.running === action.number ? { ...state, ...UNCHECKED, error: action.error } : state;
    case 'failed':
      return { ...state, error: action.error };
    case 'browser':
      return { ...state, showsBrowser: action.open };
  }
}

/** The device that is offered first: the one the page runs on, then the daemon's machine, then any. */
export function firstDevice(
  { local, devices }: FolderDevices,
  thisDevice: string | null,
  isOwner: boolean,
): string | null {
  if (devices.some(({ deviceId }) => deviceId === thisDevice)) return thisDevice;
  return isOwner && local.mac ? null : (devices[0]?.deviceId ?? null);
}

/** A git remote without what all remotes have, so that both forms of one repository read the same. */
export function shortRemote(remote: string): string {
  return remote
    .replace(/^https?:\/\//, '')
    .replace(/^git@/, '')
    .replace(/\.git$/, '')
    .replace(':', '/');
}
