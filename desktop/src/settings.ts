import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseUrl } from '@norv/server/base/url';

/**
 * Settings that are fixed when the process starts. A development build has its own port and folders, so it can run
 * beside an installed app.
 */
export interface AppSettings {
  /** The app's name, which is also the title of its windows. */
  appName: string;
  isDevelopment: boolean;
  port: number;
  dataDir: string;
  /** The folder for local installations whose data were moved to a server. */
  stashDir: string;
  /** The address of the daemon on this computer. */
  localUrl: string;
  /**
   * The address of the interface's development server. If it is set, the app only shows that address and has no data
   * or connections.
   */
  developmentUrl: string | null;
  /** Variables for the daemon's processes in addition to this process's environment. */
  daemonEnvironment: Record<string, string>;
}

export function readSettings(packaged: boolean, env: NodeJS.ProcessEnv): AppSettings {
  const port = Number(env.NORV_PORT) || (packaged ? 4317 : 4417);
  return {
    appName: packaged ? 'Norv' : 'Norv Dev',
    isDevelopment: !packaged,
    port,
    dataDir: env.NORV_DATA_DIR || join(homedir(), packaged ? '.norv' : '.norv-dev'),
    stashDir: join(homedir(), packaged ? '.norv-archive' : '.norv-dev-archive'),
    localUrl: `http://127.0.0.1:${port}`,
    developmentUrl: parseUrl(env.NORV_APP_URL)?.href ?? null,
    daemonEnvironment: packaged ? {} : { NORV_DEV: '1' },
  };
}
