import { escapeHtml } from '@norv/shared/text';

/** The label of the daemon in launchd. */
export const DAEMON_LABEL = 'io.ostrel.norvd';

/** The label in launchd of the process that lends this Mac to a server. */
export const NODE_LABEL = 'io.ostrel.norvd-node';

interface AgentValues {
  norvdBin: string;
  dataDir: string;
  home: string;
  port: number;
}

interface NodeAgentValues {
  norvdBin: string;
  home: string;
  /** The process's environment variables, without the search path. */
  env: Record<string, string>;
  logFile: string;
}

interface Agent {
  label: string;
  remark: string;
  command: string[];
  env: Record<string, string>;
  logFile: string;
}

const SYSTEM_PATH = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin'];

/** The property list with which launchd runs the daemon on a Mac. */
export function launchdPlist({ norvdBin, dataDir, home, port }: AgentValues): string {
  const path = [`${home}/.local/bin`, `${home}/.orbstack/bin`, ...SYSTEM_PATH].join(':');
  return propertyList({
    label: DAEMON_LABEL,
    remark: 'Von norvd setup erzeugt; norvd uninstall entfernt die Datei.',
    command: [norvdBin, 'run'],
    env: { PATH: path, NORV_DATA_DIR: dataDir, NORV_PORT: String(port), NODE_NO_WARNINGS: '1' },
    logFile: `${dataDir}/norvd.log`,
  });
}

/** The property list for the process that lends this Mac to a server. */
export function launchdNodePlist({ norvdBin, home, env, logFile }: NodeAgentValues): string {
  return propertyList({
    label: NODE_LABEL,
    remark: 'Von norvd node connect erzeugt; norvd node disconnect entfernt die Datei.',
    command: [norvdBin, 'node', 'run'],
    env: { PATH: [`${home}/.orbstack/bin`, ...SYSTEM_PATH].join(':'), ...env },
    logFile,
  });
}

function propertyList({ label, remark, command, env, logFile }: Agent): string {
  const text = (value: string) => `<string>${escapeHtml(value)}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<!-- ${remark} -->
<plist version="1.0">
<dict>
  <key>Label</key>
  ${text(label)}
  <key>ProgramArguments</key>
  <array>
${command.map((word) => `    ${text(word)}`).join('\n')}
  </array>
  <key>EnvironmentVariables</key>
  <dict>
${Object.entries(env)
  .map(([name, value]) => `    <key>${name}</key>\n    ${text(value)}`)
  .join('\n')}
  </dict>
  <key>RunAtLoad</key>
  <true/>
  <key>KeepAlive</key>
  <true/>
  <key>ThrottleInterval</key>
  <integer>10</integer>
  <key>StandardOutPath</key>
  ${text(logFile)}
  <key>StandardErrorPath</key>
  ${text(logFile)}
</dict>
</plist>
`;
}
