export interface RemoteFolderBrowserProps {
  deviceId: string;
  deviceName: string;
  onChoose: (path: string) => void;
}

/** Chooses a folder among those that another device shares. */
export function RemoteFolderBrowser(_: RemoteFolderBrowserProps): null {
  return null;
}
