import { EXAMPLE_DOMAIN } from './help-codes.ts';

/** The options of the install script and of `norvd setup`, each with its text, as the documentation lists them. */
export const INSTALLER_OPTIONS: readonly (readonly [option: string, text: string])[] = [
  ['--server · --local', 'Rolle festlegen ohne Frage: Server (Hub im Internet) oder lokal (Mac, Linux/WSL)'],
  [`--domain ${EXAMPLE_DOMAIN}`, 'Domain für Caddy; der Installer wartet bis zu 10 Minuten, bis DNS stimmt'],
  ['--tailscale-key tskey-auth-…', 'Tailscale einrichten statt Domain'],
  ['--visibility open|hidden|invisible', 'Stufe der Sichtbarkeit (Standard: hidden)'],
  ['--relay wss://…', 'externer Relay für die Stufe „unsichtbar“'],
  [
    '--claude-token sk-ant-oat01-…',
    'Token aus `claude setup-token` (Claude-Abo) im Tresor hinterlegen; ohne: der Assistent fragt bzw. überspringt mit --yes',
  ],
  [
    '--setup-code K7QM-2XWD-9RTA',
    'eigener Einmal-Code fürs erste Gerät (cloud-init), mindestens 12 Zeichen, höchstens 24 h gültig',
  ],
  ['--data-home server|device', 'Datenheimat vorwählen (bisher nur server)'],
  ['--data-dir /pfad', 'Datenordner (Standard: Server /var/lib/norv, Mac ~/.norv)'],
  ['--without memory', 'kein Ollama, Gedächtnis nur mit Stichwortsuche'],
  ['--channel stable|beta · --version 0.20.1', 'Update-Kanal oder feste Version'],
  ['--auto-update', 'Updates nachts um 04:00 automatisch einspielen (sonst nur Hinweis)'],
  ['--package-only', 'nur norvd installieren, Assistent nicht starten (install.sh)'],
  ['--yes', 'alle Standards annehmen, keine Rückfragen'],
];
