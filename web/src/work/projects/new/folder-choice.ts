import type { FolderDevices } from '@norv/shared/api/projects';
import type { ProjectFolderCheck } from '@norv/shared/records/project';

/** The state of the form that chooses the folder of a new project. */
export interface FolderChoice {
  /** "norv" for the data folder, "own" for a folder of the person. */
  kind: 'norv' | 'own';
  /** Null for the machine on which the daemon runs. */
  deviceId: string | null;
  /** The person has chosen the device, so a default that is loaded later must not replace it. */
  isDeviceChosen: boolean;
  path: string;
  /** The number of the running check. Answers to earlier checks are ignored. */
  running: number | null;
  /** The daemon's answer for exactly this path on this device. */
  check: ProjectFolderCheck | null;
  error: string | null;
  showsBrowser: boolean;
}

export type FolderAction =
  | { type: 'kind'; kind: FolderChoice['kind'] }
  /** The default device, determined when the list of devices has loaded. */
  | { type: 'suggest-device'; deviceId: string | null; hasSystemDialog?: boolean }
  | { type: 'device'; deviceId: string | null }
  | { type: 'path'; path: string }
  | { type: 'check'; path: string; number: number }
  | { type: 'found'; check: ProjectFolderCheck; number: number }
  | { type: 'refused'; error: string; number: number }
  /** An error outside the check, for example in the system's folder dialog. */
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

/** Resets the result of the check when path or device have changed. */
const UNCHECKED = { running: null, check: null, error: null };

export function folderChoice(state: FolderChoice, action: FolderAction): FolderChoice {
  switch (action.type) {
    case 'kind':
      return { ...state, kind: action.kind };
    case 'suggest-device':
      if (state.isDeviceChosen || state.path) return state;
      return {
        ...state,
        deviceId: action.deviceId,
        // The person may have asked for an own folder before the devices were known.
        showsBrowser: state.kind === 'own' && action.deviceId !== null && !action.hasSystemDialog,
      };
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

/** The default device: the one on which the page runs, or else the daemon's machine, or else the first device. */
export function firstDevice(
  { local, devices }: FolderDevices,
  thisDevice: string | null,
  isOwner: boolean,
): string | null {
  if (devices.some(({ deviceId }) => deviceId === thisDevice)) return thisDevice;
  return isOwner && local.mac ? null : (devices[0]?.deviceId ?? null);
}

/** Shortens a git remote, so that its https and ssh forms look the same. */
export function shortRemote(remote: string): string {
  return remote
    .replace(/^https?:\/\//, '')
    .replace(/^git@/, '')
    .replace(/\.git$/, '')
    .replace(':', '/');
}
