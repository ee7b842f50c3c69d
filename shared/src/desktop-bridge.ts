/**
 * What the desktop app offers the pages of a daemon, as `window.norvDesktop`. In a plain browser there is none, and an
 * older app may lack members, so all of them are optional here. The shell declares its object as
 * `Required<DesktopBridge>`, and then has to have every one. A rejected call has an error whose message begins with the
 * platform's own wrapper; `bridgeErrorText` of the web interface removes that.
 */
export interface DesktopBridge {
  /** Opens the system's folder dialog and resolves to the path; null when the person cancels. */
  chooseFolder?(options?: { start?: string }): Promise<string | null>;

  /** With `retry`, a failed download begins again. Null for a page that is not the interface. */
  updateStatus?(options?: { retry?: boolean }): Promise<AppUpdateState | null>;
  onUpdate?(listener: (state: AppUpdateState) => void): Unsubscribe;
  /** Quits the app and installs the update that is ready. False when that failed. */
  updateInstall?(): Promise<boolean>;

  /** The shell receives the way back from a sign-in itself, on a port of its own. */
  oauthLoopback?: boolean;
  /** The name by which the shell recognises its own sign-in windows. */
  oauthFrame?: string | null;
  /** Closes all sign-in windows. */
  oauthClose?(): Promise<void>;

  /** While on, shortcuts of the app and the system's menu go to `onCapturedKey`. Ends when the page navigates. */
  keyboardCapture?(on: boolean): Promise<boolean>;
  onCapturedKey?(listener: (shortcut: CapturedKey) => void): Unsubscribe;
  /** Resolves to whether the text was written to the device's clipboard, which needs `keyboardCapture`. */
  clipboardWrite?(text: string): Promise<boolean>;
  clipboardWriteImage?(base64Png: string): Promise<boolean>;

  /** Whether the servers of the desktop assistant can be taken over here. Reads nothing. */
  claudeMcpAvailable?(): Promise<boolean>;
  /** Null where that isn't possible. */
  claudeMcpConfig?(): Promise<ClaudeMcpConfig | null>;

  /** Shows the app's start page, where the person chooses what to connect to. */
  switchConnection?(): Promise<void>;
  /** Null without a connection profile, and while the interface is developed. */
  profileKind?(): Promise<ProfileKind | null>;
  dataInfo?(): Promise<DataInfo | null>;
  /** Reveals a path in the Finder or Explorer, if a data action of this run of the app produced it. */
  showInFolder?(path: string): Promise<boolean>;

  /** Archives the local installation and deletes it, after a native question. One data action runs at a time. */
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
  /** Takes back `migrationPair`. */
  migrationCancel?(profileId: string): Promise<MigrationCancelled>;
  /** Switches the window to the server. */
  migrationOpen?(profileId: string): Promise<void>;

  quickCall?: QuickCallBridge;
}

export type Unsubscribe = () => void;

export interface AppUpdateState {
  state: 'none' | 'available' | 'downloading' | 'ready' | 'error';
  version: string | null;
  /** A whole number. */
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
  /** JSON with the servers; null without a configuration. */
  text: string | null;
  /** Per server its command's full path; null when it wasn't found, false when it lies in an unsafe folder. */
  resolved: Record<string, string | null | false>;
  error: string | null;
}

/** The daemon on this computer, a server that is reached directly, or a hidden one that is reached over a relay. */
export type ProfileKind = 'local' | 'direct' | 'relay';

/** Where the installation runs that the window shows. */
export interface DataInfo {
  kind: ProfileKind;
  name: string;
  /** The operating system under the app, such as `darwin` or `win32`. */
  platform: string;
  address: string;
  /** Only of a local installation. */
  dataDir: string | null;
  serverVersion: string | null;
  archiveDir: string;
  /** How many server connections are stored. */
  serverProfiles: number;
}

/** What a reset or a move leaves on this computer. */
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

/** `keep` leaves the local installation as it is, `fresh` archives and deletes it, `move` takes its data along. */
export type MigrationOption = 'keep' | 'fresh' | 'move';

export type MigrationCheck =
  | {
      /** The move has to be made in a terminal, with the commands in `cli`. */
      mode: 'cli';
      reason: string;
      cli: string[];
    }
  | {
      mode: 'upload';
      cli: string[];
      serverVersion: string;
      localVersion: string;
      /** The server has no data yet. */
      empty: boolean;
      counts: { agents?: number; chats?: number; projects?: number };
      /** The server asks for a one-time code. */
      needsCode: boolean;
      needsUpdate: boolean;
      masterKeyFromEnv: boolean;
      /** German sentences; with any of them the move can't begin. */
      blockers: string[];
    };

export type MigrationCancelled =
  { status: 'blocked'; reason: string } | { status: 'kept' | 'removed'; warning: string | null };

/** Calls an agent into the corner of the screen, by a shortcut that works in every program. */
export interface QuickCallBridge {
  /** Null for a window that is neither the panel nor the main window. */
  settings(): Promise<QuickCallSettings | null>;
  updateSettings(changes: QuickCallChanges): Promise<QuickCallSettings | null>;
  onOpen(listener: (opened: { agentId: string | null; via: 'wakeword' | 'shortcut' }) => void): Unsubscribe;
  /** The shortcut was pressed while the panel shows. The shell hides the panel itself after a moment. */
  onCloseRequest(listener: () => void): Unsubscribe;
  onState(listener: (settings: QuickCallSettings) => void): Unsubscribe;
  /** Stops listening for the wake word while a call or the settings use the microphone. */
  holdListening(key: 'call' | 'settings', on: boolean): void;
  /** The speech model as a gzip archive. Depending on the platform the bytes arrive as a buffer or as a view. */
  voskModel(): Promise<ArrayBuffer | Uint8Array | { error: string } | null>;
  /** In development builds only; otherwise null. */
  saveRecordings(wavFiles: readonly (ArrayBuffer | Uint8Array)[]): Promise<string | null>;
  wakeword(): void;
  close(): Promise<void>;
  /** Whether the transparent panel takes the mouse or lets it through. */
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
  /** Whether the speech recogniser confirms hits. False when it doesn't understand the person. Missing means true. */
  confirm?: boolean;
}

export interface QuickCallSettings {
  shortcut: string;
  /** An agent's id, or `last` for the one called last. */
  agent: string;
  corner: 'left' | 'right';
  followUpSeconds: number;
  lastAgentId: string | null;
  platform: string;
  /** False when another app has the shortcut. */
  shortcutActive: boolean;
  wakeword: WakewordSettings;
  /** Why the app doesn't listen for the wake word at the moment. */
  listenPaused: string | null;
  /** A free shortcut, while the chosen one is not active. */
  suggestion?: string | null;
  /** Why the last change of the shortcut failed. */
  error?: string;
}

export type QuickCallChanges = Partial<
  Pick<QuickCallSettings, 'shortcut' | 'agent' | 'corner' | 'followUpSeconds'>
> & { wakeword?: Partial<WakewordSettings> };
