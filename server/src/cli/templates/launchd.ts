import { escapeHtml } from '@norv/shared/text';

/** The name under which launchd knows the daemon. */
export const DAEMON_LABEL = 'io.ostrel.norvd';

interface AgentValues {
  norvdBin: string;
  dataDir: string;
  home: string;
  port: number;
}

/** The property list with which launchd runs the daemon on a Mac. */
export function launchdPlist({ norvdBin, dataDir, home, port }: AgentValues): string {
  const text = (value: string) => `<string>${escapeHtml(value)}</string>`;
  const programs = ['.local/bin', '.orbstack/bin'].map((folder) => `${home}/${folder}`);
  const path = [...programs, '/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin'].join(':');
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<!-- Von norvd setup erzeugt; norvd uninstall entfernt die Datei. -->
<plist version="1.0">
<dict>
  <key>Label</key>
  ${text(DAEMON_LABEL)}
  <key>ProgramArguments</key>
  <array>
    ${text(norvdBin)}
    ${text('run')}
  </array>
  <key>EnvironmentVariables</key>
  <dict>
    <key>PATH</key>
    ${text(path)}
    <key>NORV_DATA_DIR</key>
    ${text(dataDir)}
    <key>NORV_PORT</key>
    ${text(String(port))}
    <key>NODE_NO_WARNINGS</key>
    ${text('1')}
  </dict>
  <key>RunAtLoad</key>
  <true/>
  <key>KeepAlive</key>
  <true/>
  <key>ThrottleInterval</key>
  <integer>10</integer>
  <key>StandardOutPath</key>
  ${text(`${dataDir}/norvd.log`)}
  <key>StandardErrorPath</key>
  ${text(`${dataDir}/norvd.log`)}
</dict>
</plist>
`;
}
