/** A server's nightly systemd units by file name. They are written to `/etc/systemd/system`. */
export function systemdUnits(norvdBin: string): Record<string, string> {
  const job = (description: string, after: string, args: string) => `[Unit]
Description=${description}
After=${after}

[Service]
Type=oneshot
ExecStart=${argument(norvdBin)} ${args}
`;
  const timer = (description: string, time: string, delay: string) => `[Unit]
Description=${description}

[Timer]
OnCalendar=*-*-* ${time}:00
RandomizedDelaySec=${delay}
Persistent=true

[Install]
WantedBy=timers.target
`;
  return {
    'norv-backup.service': job('Norvd: tägliches Backup', 'docker.service', 'backup --auto'),
    'norv-backup.timer': timer('Norvd: Backup täglich 03:30', '03:30', '10min'),
    'norv-update.service': job(
      'Norvd: nach Updates sehen (installiert nur, wenn automatische Updates an sind)',
      'docker.service network-online.target',
      'update --auto',
    ),
    'norv-update.timer': timer('Norvd: Updates täglich 04:00', '04:00', '20min'),
  };
}

/** The search path of system services. */
const SYSTEM_PATH = ['/usr/local/sbin', '/usr/local/bin', '/usr/sbin', '/usr/bin', '/sbin', '/bin'];

/**
 * The unit of the daemon on a local Linux installation. Agents' command lines install themselves into people's `homes`.
 * The programs there never take the place of the system's.
 */
export function systemdNorvd(norvdBin: string, envFile: string, homes: readonly string[]): string {
  const path = [...SYSTEM_PATH, ...homes.map((home) => `${home}/.local/bin`)].join(':');
  return `[Unit]
Description=Norvd
After=docker.service network-online.target
Wants=docker.service

[Service]
Environment=${argument(`PATH=${path}`)}
EnvironmentFile=${percentSafe(envFile)}
ExecStart=${argument(norvdBin)} run
Restart=always
RestartSec=5

[Install]
WantedBy=multi-user.target
`;
}

/** The unit of the process that lends this machine to a server. */
export function systemdNode(norvdBin: string, env: Record<string, string>): string {
  const settings = Object.entries(env).map(([name, value]) => `Environment=${argument(`${name}=${value}`)}`);
  return `[Unit]
Description=Norvd-Knoten
After=docker.service network-online.target

[Service]
${settings.join('\n')}
ExecStart=${argument(norvdBin)} node run
Restart=always
RestartSec=5

[Install]
WantedBy=multi-user.target
`;
}

/** Escapes a command line argument for systemd. */
function argument(word: string): string {
  const escaped = percentSafe(word).replaceAll('\\', '\\\\').replaceAll('"', '\\"');
  return /[\s"'\\]/.test(word) ? `"${escaped}"` : escaped;
}

/** Escapes `%`, because systemd replaces it together with the next letter, even in paths. */
function percentSafe(text: string): string {
  return text.replaceAll('%', '%%');
}
