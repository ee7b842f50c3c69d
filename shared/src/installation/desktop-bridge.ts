/**
 * The functions that the desktop app provides to the pages of a daemon, as `window.norvDesktop`. The object is missing
 * in a plain browser, and single members may be missing in an older app, so all of them are optional here. The shell
 * declares its object as `Required<DesktopBridge>` and therefore has to implement them all. The error message of a
 * rejected call starts with a prefix of the platform, which `bridgeErrorText` of the web interface removes.
 */
export interface DesktopBridge {
  /** Opens the system's folder dialog and resolves to the chosen path, or to null if the person cancels. */
  chooseFolder?(options?: { start?: string }): Promise<string | null>;

  /**
   * Returns the state of the app's update. `retry` starts a failed download again. Returns null for a page that isn't
   * the web interface.
   */
  updateStatus?(options?: { retry?: boolean }): Promise<AppUpdateState | null>;
  onUpdate?(listener: (state: AppUpdateState) => void): Unsubscribe;
  /** Quits the app and installs the downloaded update. Resolves to false if that fails. */
  updateInstall?(): Promise<boolean>;

  /** Whether the shell receives the redirect at the end of an OAuth sign-in itself, on its own port. */
  oauthLoopback?: boolean;
  /** The name by which the shell recognises its own sign-in windows. */
  oauthFrame?: string | null;
  /** Closes all sign-in windows. */
  oauthClose?(): Promise<void>;

  /**
   * Passes shortcuts of the app and of the system's menu to `onCapturedKey` while it is on. Ends when the page
   * navigates.
   */
  keyboardCapture?(on: boolean): Promise<boolean>;
  onCapturedKey?(listener: (shortcut: CapturedKey) => void): Unsubscribe;
  /** Writes a text to the device's clipboard and resolves to whether that worked. Needs `keyboardCapture`. */
  clipboardWrite?(text: string): Promise<boolean>;
  clipboardWriteImage?(base64Png: string): Promise<boolean>;

  /**
   * Whether the MCP servers of the desktop assistant can be imported on this computer. Doesn't read its configuration.
   */
  claudeMcpAvailable?(): Promise<boolean>;
  /** Reads the configuration of the desktop assistant. Resolves to null if that isn't possible. */
  claudeMcpConfig?(): Promise<ClaudeMcpConfig | null>;

  /** Shows the app's start page, where the person chooses what to connect to. */
  switchConnection?(): Promise<void>;
  /** The kind of the current connection, or null if there is none or the interface runs in development. */
  profileKind?(): Promise<ProfileKind | null>;
  dataInfo?(): Promise<DataInfo | null>;
  /** Reveals a path in the Finder or Explorer, if a data action of this run of the app produced it. */
  showInFolder?(path: string): Promise<boolean>;

  /** Archives and deletes the local installation after a native confirmation. Only one data action runs at a time. */
  resetLocal?(options: { forgetServers: boolean }): Promise<DataResult>;
  onDataProgress?(listener: (text: string) => void): Unsubscribe;
  /** Notices that should stay visible, such as links that could not be taken over. */
  onDataNotice?(listener: (text: string) => void): Unsubscribe;

  /** Pairs this computer with a server and stores the connection without switching to it. */
  migrationPair?(invitation: string, address: string): Promise<PairedServer>;
  migrationCheck?(profileId: string): Promise<MigrationCheck>;
  migrationRun?(
    profileId: string,
    option: MigrationOption,
    options: { code: string | null; confirmReplace: boolean },
  ): Promise<DataResult>;
  /** Undoes `migrationPair`. */
  migrationCancel?(profileId: string): Promise<MigrationCancelled>;
  /** Switches the window to the server. */
  migrationOpen?(profileId: string): Promise<void>;

  quickCall?: QuickCallBridge;
}

export type Unsubscribe = () => void;

export interface AppUpdateState {
  state: 'none' | 'available' | 'downloading' | 'ready' | 'error';
  version: string | null;
  /** The progress of the download as a whole number. */
  percent: number | null;
  error: string | null;
}

export interface CapturedKey {
  key: string;
  code: string;
  shiftKey: boolean;
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
}

/** The configuration of the desktop assistant on this Mac. */
export interface ClaudeMcpConfig {
  path: string;
  /** The configuration as JSON, or null if there is none. */
  text: string | null;
  /** By server name: the full path of its command, null if it wasn't found, or false if it lies in an unsafe folder. */
  resolved: Record<string, string | null | false>;
  error: string | null;
}

/** The daemon on this computer, a server that is reached directly, or a hidden one that is reached over a relay. */
export type ProfileKind = 'local' | 'direct' | 'relay';

/** Describes the installation that the window shows. */
export interface DataInfo {
  kind: ProfileKind;
  name: string;
  /** The operating system under the app, such as `darwin` or `win32`. */
  platform: string;
  address: string;
  /** The data folder, only for a local installation. */
  dataDir: string | null;
  serverVersion: string | null;
  archiveDir: string;
  /** How many server connections are stored. */
  serverProfiles: number;
}

/** The result of a reset or a move: the files that remain on this computer. */
export interface DataResult {
  archive: string | null;
  /** Earlier backups and states, which lie beside the archive. */
  keptDirs?: string[];
  hint: string | null;
}

export interface PairedServer {
  id: string;
  /** The server's host. */
  name: string;
  route: 'direct' | 'relay';
  address: string;
  serverVersion: string | null;
}

/**
 * The choice for the local installation: `keep` leaves it unchanged, `fresh` archives and deletes it, and `move` also
 * transfers its data to the server.
 */
export type MigrationOption = 'keep' | 'fresh' | 'move';

export type MigrationCheck =
  | {
      /** The data has to be moved in a terminal, with the commands in `cli`. */
      mode: 'cli';
      reason: string;
      cli: string[];
    }
  | {
      mode: 'upload';
      cli: string[];
      serverVersion: string;
      localVersion: string;
      /** Whether the server has no data yet. */
      empty: boolean;
      counts: { agents?: number; chats?: number; projects?: number };
      /** Whether the server requires a one-time code. */
      needsCode: boolean;
      needsUpdate: boolean;
      masterKeyFromEnv: boolean;
      /** German sentences about problems that prevent the move. */
      blockers: string[];
    };

export type MigrationCancelled =
  { status: 'blocked'; reason: string } | { status: 'kept' | 'removed'; warning: string | null };

/** The quick call: a small panel in the corner of the screen, opened by a shortcut that works in every program. */
export interface QuickCallBridge {
  /** Resolves to null in a window that is neither the panel nor the main window. */
  settings(): Promise<QuickCallSettings | null>;
  updateSettings(changes: QuickCallChanges): Promise<QuickCallSettings | null>;
  onOpen(listener: (opened: { agentId: string | null; via: 'wakeword' | 'shortcut' }) => void): Unsubscribe;
  /** Called when the shortcut is pressed while the panel is visible. The shell hides the panel itself shortly after. */
  onCloseRequest(listener: () => void): Unsubscribe;
  onState(listener: (settings: QuickCallSettings) => void): Unsubscribe;
  /** Stops listening for the wake word while a call or the settings use the microphone. */
  holdListening(key: 'call' | 'settings', on: boolean): void;
  /** Loads the speech model as a gzip archive. Depending on the platform, the bytes arrive as a buffer or as a view. */
  voskModel(): Promise<ArrayBuffer | Uint8Array | { error: string } | null>;
  /** Saves recordings for debugging. Only works in development builds, and otherwise resolves to null. */
  saveRecordings(wavFiles: readonly (ArrayBuffer | Uint8Array)[]): Promise<string | null>;
  wakeword(): void;
  close(): Promise<void>;
  /** Sets whether the transparent panel receives mouse events or lets them pass through. */
  setInteractive(on: boolean): void;
  /** Shows `/chats/<id>` or `/call/<id>` in the main window. */
  openInMain(route: string): Promise<void>;
  rememberAgent(agentId: string): void;
}

export interface WakewordSettings {
  enabled: boolean;
  sensitivity: 'low' | 'normal' | 'high';
  /** Recordings of the wake word, as frames of 24 numbers. */
  templates: number[][][];
  pauseOnBattery: boolean;
  /**
   * Whether the speech recogniser confirms hits of the wake word. Set to false if it doesn't understand the person. The
   * default is true.
   */
  confirm?: boolean;
}

export interface QuickCallSettings {
  shortcut: string;
  /** The id of the agent to call, or `last` for the most recently called one. */
  agent: string;
  corner: 'left' | 'right';
  followUpSeconds: number;
  lastAgentId: string | null;
  platform: string;
  /** Whether the shortcut works. It doesn't if another app uses it. */
  shortcutActive: boolean;
  wakeword: WakewordSettings;
  /** The reason why the app currently doesn't listen for the wake word, or null if it does. */
  listenPaused: string | null;
  /** An unused shortcut to suggest while the chosen one doesn't work. */
  suggestion?: string | null;
  /** The reason why the last change of the shortcut failed. */
  error?: string;
}

export type QuickCallChanges = Partial<
  Pick<QuickCallSettings, 'shortcut' | 'agent' | 'corner' | 'followUpSeconds'>
> & { wakeword?: Partial<WakewordSettings> };
