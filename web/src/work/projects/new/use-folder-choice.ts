import type { FolderDevices } from '@norv/shared/api/projects';
import { errorText } from '@norv/shared/errors';
import type { ProjectFolderCheck } from '@norv/shared/records/project';
import { useEffect, useReducer, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { desktopBridge } from '../../../client/desktop-bridge.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { isMacPlatform } from '../../../ui/keys.ts';
import {
  type FolderAction,
  type FolderChoice,
  firstDevice,
  folderChoice,
  NO_FOLDER,
} from './folder-choice.ts';

export interface FolderControls {
  choice: FolderChoice;
  change: (action: FolderAction) => void;
  /** Undefined while the list is loading, and when it could not be loaded. */
  devices: FolderDevices | undefined;
  /** The paired device on which the page runs. */
  thisDevice: string | null;
  /** The name of the chosen device. */
  deviceName: string;
  /** The person may use a folder on the chosen device. Only the owner may use the daemon's machine. */
  isAllowed: boolean;
  /** The daemon's machine can be chosen. */
  isLocalOffered: boolean;
  /** The system's folder dialog is available for the chosen device. */
  hasSystemDialog: boolean;
  /** The system's folder dialog is open. */
  isChoosing: boolean;
  /** Lets the daemon check a path. Replaces an earlier check. */
  check: (path: string) => Promise<void>;
  /** Opens the system's folder dialog if available, or else a list of the device's shared folders. */
  browse: () => Promise<void>;
}

/**
 * The state and the actions of the form that chooses a project's folder. `onFound` gets the result of each successful
 * check. A closed form keeps its state until the next one opens.
 */
export function useFolderChoice(
  isOpen: boolean,
  onFound: (check: ProjectFolderCheck) => void,
): FolderControls {
  const isOwner = useIsOwner();
  const [choice, change] = useReducer(folderChoice, NO_FOLDER);
  const latest = useRef(choice);
  latest.current = choice;
  const { devices, thisDevice } = useFolderDevices((deviceId, ownDevice) =>
    change({ type: 'suggest-device', deviceId, hasSystemDialog: hasDialogFor(deviceId, ownDevice) }),
  );
  const [isChoosing, setIsChoosing] = useState(false);
  const [isRefused, setIsRefused] = useState(false);
  const checks = useRef(0);

  const { deviceId } = choice;
  const device = devices?.devices.find((one) => one.deviceId === deviceId);
  const isLocal = deviceId === null;
  const hasSystemDialog = isLocal
    ? !isRefused &&
      (desktopBridge()?.chooseFolder !== undefined || isLocalMacHost()) &&
      devices?.local.mac === true
    : hasDialogFor(deviceId, thisDevice);

  async function check(text: string): Promise<void> {
    const path = text.trim();
    checks.current += 1;
    const number = checks.current;
    change({ type: 'check', path, number });
    if (!path) return;
    try {
      const answer = await api.checkFolder(path, latest.current.deviceId);
      // The reducer ignores outdated answers, too.
      if (latest.current.running !== number) return;
      change({ type: 'found', check: answer, number });
      onFound(answer);
    } catch (error) {
      change({ type: 'refused', error: errorText(error), number });
    }
  }

  async function browse(): Promise<void> {
    if (!hasSystemDialog) {
      change({ type: 'browser', open: !latest.current.showsBrowser && latest.current.deviceId !== null });
      return;
    }
    setIsChoosing(true);
    try {
      const path = await chooseWithSystem(latest.current.check?.path);
      if (path === undefined) setIsRefused(true);
      // Ignore the result if the person has switched back to the data folder meanwhile.
      else if (path && latest.current.kind === 'own') await check(path);
    } catch (error) {
      change({ type: 'failed', error: errorText(error) });
    } finally {
      setIsChoosing(false);
    }
  }

  // The person may have asked for an own folder before the devices were known.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the devices have loaded
  useEffect(() => {
    if (devices && isOpen && choice.kind === 'own' && !choice.path && hasSystemDialog) void browse();
  }, [devices]);

  return {
    choice,
    change,
    devices,
    thisDevice,
    deviceName: isLocal ? (devices?.local.name ?? 'Dieser Mac') : (device?.name ?? 'Gerät'),
    isAllowed: isOwner || !isLocal,
    isLocalOffered: isOwner && devices?.local.mac === true,
    hasSystemDialog,
    isChoosing,
    check,
    browse,
  };
}

/** Whether the desktop app can open a folder dialog on this device, which is the one it runs on. */
function hasDialogFor(deviceId: string | null, thisDevice: string | null): boolean {
  return desktopBridge()?.chooseFolder !== undefined && deviceId === thisDevice;
}

/**
 * Opens the system's folder dialog. Resolves to the path, to null when the person has cancelled, and to undefined
 * when no dialog can open.
 */
async function chooseWithSystem(start: string | undefined): Promise<string | null | undefined> {
  const bridge = desktopBridge();
  if (bridge?.chooseFolder) return bridge.chooseFolder(start ? { start } : {});
  const { path, available } = await api.chooseFolderMac();
  return available ? path : undefined;
}

/** Loads the devices on which a person's own folder can lie. After an error there are none. */
function useFolderDevices(suggest: (deviceId: string | null, thisDevice: string | null) => void) {
  const isOwner = useIsOwner();
  const [loaded, setLoaded] = useState<{ devices?: FolderDevices; thisDevice: string | null }>({
    thisDevice: null,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening of the dialog
  useEffect(() => {
    let isGone = false;
    const devices = api.folderDevices().catch(() => undefined);
    const current = api.currentDevice().catch(() => undefined);
    void Promise.all([devices, current]).then(([list, me]) => {
      if (isGone) return;
      const thisDevice = me?.device?.id ?? null;
      setLoaded({ thisDevice, ...(list && { devices: list }) });
      if (list) suggest(firstDevice(list, thisDevice, isOwner), thisDevice);
    });
    return () => {
      isGone = true;
    };
  }, []);
  return { devices: loaded.devices, thisDevice: loaded.thisDevice };
}

/** Whether the page is open on the Mac that the daemon runs on. */
function isLocalMacHost(): boolean {
  return isMacPlatform() && ['127.0.0.1', 'localhost', '[::1]'].includes(location.hostname);
}
