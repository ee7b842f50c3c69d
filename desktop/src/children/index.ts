/**
 * The processes through which agents use this Mac: the native helper, and the node service while the window shows a
 * server. On other systems, and with `NORV_COMPUTER_USE=off`, neither runs.
 */
import { join } from 'node:path';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import type { Children } from '../services.ts';
import type { Shell } from '../shell.ts';
import { handleChooseFolder } from './folder-chooser.ts';
import { Helper } from './helper.ts';
import { NodeService } from './node.ts';
import { uiSecretReader } from './ui-secret.ts';

export class MacChildren implements Children {
  readonly uiSecret: () => string;
  readonly #isOn: boolean;
  readonly #helper: Helper;
  readonly #node: NodeService;

  constructor(shell: Shell, env: NodeJS.ProcessEnv) {
    const { platform, settings } = shell;
    const { rootDir, packaged } = platform.app;
    const isMac = platform.name === 'darwin';
    const isQuitting = () => shell.isQuitting;
    this.#isOn = isMac && env.NORV_COMPUTER_USE !== 'off';
    this.#helper = new Helper({
      // The helper is in the app's bundle, and for development builds beside the app's other files.
      program: packaged ? join(rootDir, '../../Helpers/NorvHelper') : shell.file('NorvHelper'),
      dataDir: settings.dataDir,
      isQuitting,
      hasNode: () => this.#node.isRunning(),
    });
    this.#node = new NodeService({
      rootDir,
      dataDir: settings.dataDir,
      environment: settings.daemonEnvironment,
      isQuitting,
      onChange: () => this.#helper.follow(),
    });
    this.uiSecret = isMac ? uiSecretReader(settings.dataDir) : () => '';
    handleChooseFolder(shell, this.#node);
  }

  startHelper(): void {
    if (this.#isOn) this.#helper.start();
  }

  stopHelper(): void {
    this.#helper.stop();
  }

  stopOtherNode(store: Profile, profile: ProfileRecord): void {
    this.#node.stopOther(store, profile);
  }

  syncNode(store: Profile | null, profile: ProfileRecord | null): void {
    const isLent = this.#isOn && store !== null && profile?.kind === 'server';
    this.#node.sync(isLent ? store : null, isLent ? profile : null);
  }

  stopNode(): void {
    this.#node.stop();
  }
}
