import { errorText } from '@norv/shared/errors';
import type { ProjectFolderCheck } from '@norv/shared/records/project';
import { useEffect, useReducer, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import type { FolderDevices } from '../../../client/api/projects.ts';
import { desktopBridge, isLocalMacHost } from '../../../client/http.ts';
import { useIsOwner } from '../../../client/selectors.ts';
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
  /** Undefined while the list is loaded, and when it could not be loaded. */
  devices: FolderDevices | undefined;
  /** The paired device on which the page runs. */
  thisDevice: string | null;
  /** The name of the chosen device. */
  deviceName: string;
  /** The person may name a folder on the chosen device. On the daemon's machine only the owner may. */
  isAllowed: boolean;
  /** The daemon's machine is one of the devices to choose from. */
  isLocalOffered: boolean;
  /** The system's own dialog can choose a folder on the chosen device. */
  hasSystemDialog: boolean;
  /** That dialog is open. */
  isChoosing: boolean;
  /** Asks the daemon about a path, in place of what it was asked before. */
  check: (path: string) => Promise<void>;
  /** Opens the system's dialog, or else shows the folders that the device shares. */
  browse: () => Promise<void>;
}

/** The choice of a project's folder, with the questions to the daemon that it takes. */
export function useFolderChoice(onFound: (check: ProjectFolderCheck) => void): FolderControls {
  const isOwner = useIsOwner();
  const [choice, change] = useReducer(folderChoice, NO_FOLDER);
  const latest = useRef(choice);
  latest.current = choice;
  const { devices, thisDevice } = useFolderDevices((deviceId) =>
    change({ type: 'suggest-device', deviceId }),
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
    : desktopBridge()?.chooseFolder !== undefined && deviceId === thisDevice;

  async function check(text: string): Promise<void> {
    const path = text.trim();
    checks.current += 1;
    const number = checks.current;
    change({ type: 'check', path, number });
    if (!path) return;
    try {
      const answer = await api.checkFolder(path, latest.current.deviceId);
      // The reducer drops late answers by the same rule.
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
      // Somebody who has gone back to the data folder meanwhile no longer wants it.
      else if (path && latest.current.kind === 'own') await check(path);
    } catch (error) {
      change({ type: 'failed', error: errorText(error) });
    } finally {
      setIsChoosing(false);
    }
  }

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

/** The chosen path, null when the person cancelled, and undefined when no dialog can open. */
async function chooseWithSystem(start: string | undefined): Promise<string | null | undefined> {
  const bridge = desktopBridge();
  if (bridge?.chooseFolder) return bridge.chooseFolder(start ? { start } : {});
  const { path, available } = await api.chooseFolderMac();
  return available ? path : undefined;
}

/** Where a person's own folder can lie. What can't be loaded counts as none. */
function useFolderDevices(suggest: (deviceId: string | null) => void) {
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
      if (list) suggest(firstDevice(list, thisDevice, isOwner));
    });
    return () => {
      isGone = true;
    };
  }, []);
  return { devices: loaded.devices, thisDevice: loaded.thisDevice };
}
