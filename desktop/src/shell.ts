import { join } from 'node:path';
import type { GuardState } from './channels/guards.ts';
import { Channels } from './channels/index.ts';
import type { AppWindow, Page, Platform, Question } from './platform/index.ts';
import type { QuickCall } from './services.ts';
import { type AppSettings, readSettings } from './settings.ts';

/**
 * An origin that no page can have. It is the target while the connection is being switched, so that no page may use a
 * channel.
 */
export const NO_ORIGIN = 'https://switching.invalid';

/** The state of the main process that its parts share. */
export class Shell {
  readonly platform: Platform;
  readonly settings: AppSettings;
  readonly channels: Channels;
  /** Only pages of this origin count as the app's own. */
  targetOrigin: string;
  mainWindow: AppWindow | null = null;
  /** Set when the app begins to quit. From then on, no page is loaded, no process started and no dialog shown. */
  isQuitting = false;
  /** Whether keyboard shortcuts are sent to an agent's computer. */
  capturesKeys = false;
  /** Files and folders that data actions created. Pages may ask to show these in the file manager. */
  readonly revealablePaths = new Set<string>();
  /** Created once the platform is ready. */
  quickCall: QuickCall | null = null;
  /** Set by the start-up, once the connections can be read. */
  isLocalActive: () => boolean = () => false;

  constructor(platform: Platform, env: NodeJS.ProcessEnv) {
    this.platform = platform;
    this.settings = readSettings(platform.app.packaged, env);
    this.targetOrigin = new URL(this.settings.developmentUrl ?? this.settings.localUrl).origin;
    this.channels = new Channels(platform.channels, () => this.guardState());
  }

  guardState(): GuardState {
    return {
      platform: this.platform.name,
      targetOrigin: this.targetOrigin,
      localUrl: this.settings.localUrl,
      developmentUrl: this.settings.developmentUrl,
      mainPage: this.mainPage(),
      panelPage: this.quickCall?.page() ?? null,
      isLocalActive: this.isLocalActive(),
    };
  }

  mainPage(): Page | null {
    return this.mainWindow && !this.mainWindow.isDestroyed() ? this.mainWindow.page : null;
  }

  /** The path of a file that the build made for the app. */
  file(name: string): string {
    return join(this.platform.app.filesDir, name);
  }

  /** Asks a question in a dialog of the main window, or in a separate one if there is no main window. */
  ask(question: Question): Promise<number> {
    const window = this.mainWindow?.isDestroyed() ? null : this.mainWindow;
    return this.platform.dialogs.ask(window, question);
  }
}
