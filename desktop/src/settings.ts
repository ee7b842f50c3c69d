import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseUrl } from '@norv/server/base/url';

/** What is fixed when the process starts. A development build has its own port and folders beside an installed app's. */
export interface AppSettings {
  /** Also the title of the windows. */
  appName: string;
  isDevelopment: boolean;
  port: number;
  dataDir: string;
  /** Where an installation is kept whose data have moved to a server. */
  stashDir: string;
  /** The address of the daemon on this computer. */
  localUrl: string;
  /** Set while the interface is developed: the app then only shows this address, and owns no data and connections. */
  developmentUrl: string | null;
  /** What processes of the daemon get in addition to this process's environment. */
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
