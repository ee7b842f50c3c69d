/**
 * The codes under which the documentation explains known problems of an installation. The first digit is the family:
 * 1 Docker and the stack, 2 daemon and network, 3 sign-in and runtime, 4 the machine, 5 data, 6 backup and import,
 * 7 devices, 8 security.
 */
import { DOCS_URL, IMAGE_REGISTRY, RELEASES_URL } from '@norv/shared/installation/publisher';

export interface ErrorCode {
  code: string;
  title: string;
  /** One or more sentences. Markdown, like the solution. */
  cause: string;
  solution: readonly string[];
  /** A command that shows whether the problem is gone. */
  check?: string;
}

export const EXAMPLE_DOMAIN = 'norv.example.org';
const REGISTRY_HOST = IMAGE_REGISTRY.split('/')[0];
const RELEASES_HOST = RELEASES_URL.replace('https://', '');
const MESH_SUFFIX = '.ts.net';

/** The source of the documentation's help pages, in their order. */
export const ERROR_CODES = [
  {
    code: 'D101',
    title: 'Docker nicht erreichbar',
    cause:
      'norvd startet Agenten in Docker-Containern. Der Docker-Dienst läuft nicht oder die CLI findet ihn nicht.',
    solution: [
      'Server: `sudo systemctl start docker` und `sudo systemctl enable docker`.',
      'Ist Docker auf dem Server nicht installiert, holt `sudo norvd setup` das nach. Deine Einstellungen bleiben.',
      'Mac: OrbStack (oder Docker Desktop) öffnen.',
      'Läuft Docker woanders, `NORV_DOCKER_BIN` auf die richtige docker-CLI setzen.',
    ],
    check: 'docker version',
  },
  {
    code: 'D102',
    title: 'Dienste des Stacks laufen nicht',
    cause: 'Ein Teil des Compose-Stacks (norvd, Relay oder Caddy) ist nicht gestartet oder stürzt ab.',
    solution: [
      '`sudo norvd logs --all` zeigt, welcher Dienst warum stoppt.',
      '`sudo norvd start` startet den ganzen Stack neu.',
    ],
    check: 'sudo docker compose -f /opt/norv/compose.yml ps',
  },
  {
    code: 'D103',
    title: 'Images lassen sich nicht laden',
    cause:
      'Die Container-Images (norvd, norv-computer, norv-relay) konnten nicht aus der Registry gezogen werden — meist Netz, DNS oder eine Version, die es nicht gibt.',
    solution: [
      `Internetverbindung des Servers prüfen: \`curl -I https://${REGISTRY_HOST}/v2/\`.`,
      'Version in /opt/norv/norv.env (`NORV_VERSION`) prüfen.',
    ],
    check: 'sudo docker compose -f /opt/norv/compose.yml pull',
  },
  {
    code: 'D104',
    title: 'WSL2 lässt sich nicht einrichten',
    cause:
      'Unter Windows braucht Norvd WSL2 und damit Virtualisierung. Sie ist im BIOS/UEFI aus oder auf Firmen-PCs gesperrt.',
    solution: [
      'Virtualisierung (Intel VT-x / AMD-V) im BIOS einschalten.',
      'Firmen-PC: stattdessen nur die App installieren und mit einem Server verbinden.',
    ],
    check: 'wsl --status',
  },
  {
    code: 'D201',
    title: 'norvd antwortet nicht',
    cause: 'Der Dienst läuft nicht, startet gerade oder lauscht auf einer anderen Adresse.',
    solution: [
      '`norvd start` (Server: `sudo norvd start`).',
      '`norvd logs` zeigt, warum norvd nicht hochkommt.',
    ],
    check: 'norvd status',
  },
  {
    code: 'D202',
    title: 'norvd lehnt die CLI ab',
    cause:
      'Die CLI weist sich mit <daten>/cli.token aus. norvd schreibt die Datei bei jedem Start neu — fehlt sie oder ist sie alt, gibt es 401.',
    solution: [
      'Auf dem Server mit `sudo` ausführen (die Datei gehört root).',
      '`norvd restart` schreibt ein frisches Token.',
    ],
    check: 'sudo ls -l /var/lib/norv/cli.token',
  },
  {
    code: 'D203',
    title: 'CLI und norvd haben verschiedene Versionen',
    cause:
      'Das Paket auf dem Rechner und der laufende norvd passen nicht zusammen, meist nach einem abgebrochenen Update.',
    solution: ['`sudo norvd update` bringt beides auf denselben Stand.'],
    check: 'norvd version && norvd status',
  },
  {
    code: 'D204',
    title: 'Domain zeigt nicht auf diesen Server',
    cause:
      'Der A-Eintrag der Domain fehlt oder zeigt auf eine andere IP. Caddy bekommt dann kein Zertifikat, Apps finden den Server nicht.',
    solution: [
      `Beim Domain-Anbieter einen A-Eintrag \`${EXAMPLE_DOMAIN} → <IP des Servers>\` anlegen (Anleitung „Eigene Domain verbinden“).`,
      'Einige Minuten warten, dann `sudo norvd setup` erneut starten.',
    ],
    check: `dig +short ${EXAMPLE_DOMAIN}`,
  },
  {
    code: 'D205',
    title: 'HTTPS oder Relay von außen nicht erreichbar',
    cause:
      'Caddy hat noch kein Zertifikat, Port 80/443 ist zu (Hetzner Cloud Firewall) oder der Relay läuft nicht.',
    solution: [
      'Hetzner Cloud Firewall: 80 und 443 (TCP) eingehend erlauben.',
      '`sudo norvd logs --all` → Meldungen von caddy lesen.',
    ],
    check: `curl -H "Accept: application/nostr+json" https://${EXAMPLE_DOMAIN}/relay`,
  },
  {
    code: 'D206',
    title: 'Tailscale-Weiterleitung fehlt',
    cause: `Die HTTPS-Weiterleitung per \`tailscale serve\` fehlt oder zeigt auf eine falsche Adresse. Im Tailscale-Modus gibt es keinen Caddy: / unter https://<rechner>.<tailnet>${MESH_SUFFIX} muss an norvd gehen, /relay an den Relay. Sonst erreichen Apps den Server weder direkt noch über den Relay. Dasselbe geschieht, wenn die Anmeldung des Servers bei Tailscale abläuft.`,
    solution: [
      '`sudo norvd update` richtet die Weiterleitung ein (auch ohne neue Version).',
      'Von Hand, mit der Adresse aus `NORV_HOST`/`NORV_PORT` in /opt/norv/norv.env: `sudo tailscale serve --bg --https=443 http://172.17.0.1:4317` und `sudo tailscale serve --bg --https=443 --set-path=/relay http://127.0.0.1:7447`.',
      `Läuft die Anmeldung bei Tailscale ab, „Disable key expiry“ wählen: ${DOCS_URL}/getting-started/server. Ist sie schon abgelaufen: \`sudo tailscale up\`.`,
      `Die Prüfung nur aus dem Tailnet heraus machen (z. B. vom Mac): Ein Aufruf der eigenen ${MESH_SUFFIX}-Adresse vom Server selbst kann bei einem anderen Dienst auf Port 443 landen.`,
    ],
    check: 'sudo tailscale serve status',
  },
  {
    code: 'D207',
    title: 'Server ist sichtbarer als eingestellt',
    cause:
      'Die Sichtbarkeit ist „verborgen“, aber die norvd-API antwortet von außen. Meist ein alter Caddyfile oder ein zusätzlicher Proxy.',
    solution: [
      '`sudo norvd visibility hidden` schreibt den Caddyfile neu und startet Caddy neu.',
      'Andere Reverse-Proxys oder Port-Freigaben auf 4317 entfernen.',
    ],
    check: `curl -i https://${EXAMPLE_DOMAIN}/api/state   # erwartet: 404`,
  },
  {
    code: 'D208',
    title: 'norvd lauscht auf allen Adressen',
    cause:
      'NORV_HOST ist 0.0.0.0, obwohl die Sichtbarkeit nicht „offen“ ist. Dann hängt der Schutz allein an der Firewall.',
    solution: [
      'In /opt/norv/norv.env `NORV_HOST` auf die Docker-Bridge setzen (meist 172.17.0.1), dann `sudo norvd restart`.',
    ],
    check: 'grep NORV_HOST /opt/norv/norv.env',
  },
  {
    code: 'D209',
    title: 'Download-Server nicht erreichbar',
    cause: `${RELEASES_HOST} antwortet nicht oder die gewünschte Version gibt es nicht.`,
    solution: ['Netz prüfen, später erneut versuchen.', 'Mit `--version` eine vorhandene Version angeben.'],
    check: `curl -fsSL ${RELEASES_URL}/stable/latest`,
  },
  {
    code: 'D210',
    title: 'Prüfsumme stimmt nicht',
    cause:
      'Das geladene Paket unterscheidet sich von der veröffentlichten Prüfsumme — abgebrochener Download oder manipuliertes Paket. norvd installiert es nicht.',
    solution: ['Erneut versuchen. Bleibt der Fehler, nicht installieren und melden.'],
  },
  {
    code: 'D211',
    title: 'Update zurückgerollt',
    cause:
      'Die neue Version ist nach dem Update nicht sauber gestartet. norvd ist automatisch auf die vorherige Version zurückgegangen; vorher wurde ein Backup erstellt.',
    solution: [
      '`norvd logs` zeigt den Startfehler der neuen Version.',
      'Mit `norvd doctor --share` einen Bericht ohne Secrets erzeugen und melden.',
    ],
    check: 'norvd status',
  },
  {
    code: 'D301',
    title: 'Runtime nicht bereit',
    cause:
      'Die Claude-CLI ist nicht installiert oder nicht angemeldet (Abo-Token fehlt oder läuft ab), oder es gibt keinen API-Key. Ohne Login kann Norvd keine Agenten anlegen („Norvd konnte keinen Agenten anlegen“).',
    solution: [
      'In der App: Einstellungen › Modelle & Anmeldung › Claude, dort das Token aus `claude setup-token` hinterlegen.',
      'Am Server: `sudo norvd setup --claude-token sk-ant-oat01-…` speichert das Token im Tresor und macht einen Testlauf.',
      'Findet Norvd Claude Code nicht, obwohl `claude` im Terminal läuft: Zeig mit `command -v claude`, wo es liegt, und trag diesen Pfad als `NORV_CLAUDE_BIN=/pfad/zu/claude` in /opt/norv/norv.env ein, dann `sudo norvd restart`.',
      'Mit API-Key statt Abo: `ANTHROPIC_API_KEY`, `NORV_CLAUDE_KEEP_API_KEY=1` und `NORV_CONTAINER_API_KEY=1` in /opt/norv/norv.env eintragen, dann `sudo norvd restart`.',
    ],
    check: 'sudo norvd doctor   # D301: Runtime bereit · Claude-Token im Tresor',
  },
  {
    code: 'D401',
    title: 'Wenig Speicherplatz',
    cause:
      'Agent-Container, Browser-Profile, Backups und Projekte brauchen Platz. Unter 5 GB wird es kritisch.',
    solution: [
      'Alte Backups in <daten>/backups prüfen.',
      '`docker image prune -a` räumt ungenutzte Images auf. Braucht Norvd eines davon wieder, lädt es das neu.',
      'Server vergrößern (Hetzner: Volume anhängen oder Typ wechseln).',
    ],
    check: 'df -h /var/lib/norv',
  },
  {
    code: 'D402',
    title: 'Uhr weicht ab',
    cause:
      'Die Systemzeit weicht um mehr als 2 Sekunden ab. Der Abgleich zwischen Server und Mac verträgt das, aber Zertifikate, Push und Routinen werden unzuverlässig.',
    solution: [
      'Linux: `sudo timedatectl set-ntp true`.',
      'Mac: Systemeinstellungen › Allgemein › Datum & Uhrzeit › automatisch.',
    ],
    check: 'timedatectl status',
  },
  {
    code: 'D403',
    title: 'Wenig Arbeitsspeicher',
    cause:
      'Ein Agent-Container mit Browser braucht grob 0,5–1 GB RAM. Mit weniger als 4 GB laufen nur wenige Agenten gleichzeitig.',
    solution: [
      'Server auf 8 GB vergrößern (Empfehlung).',
      'Gedächtnis ohne Ollama betreiben (`--without memory`).',
    ],
    check: 'free -h',
  },
  {
    code: 'D501',
    title: 'Master-Key nicht gesichert',
    cause:
      'Der Tresor (Zugänge, OAuth-Tokens) ist mit dem Master-Key verschlüsselt. Ohne Sicherung sind die Zugänge nach einem Serververlust weg.',
    solution: [
      '`sudo norvd backup --key` zeigt den Schlüssel (Text und QR) — ausdrucken oder in einen Passwort-Manager legen.',
      'Gehören Zugänge nach einem Umzug oder einem eingespielten Backup zu einem anderen Master-Key, braucht norvd den Schlüssel des alten Servers. Schreib ihn in die Datei, die `norvd doctor` nennt, und starte norvd neu: `sudo norvd restart`.',
    ],
  },
  {
    code: 'D503',
    title: 'Relay nicht verbunden',
    cause:
      'norvd erreicht seinen Nostr-Relay nicht. Apps im verborgenen Modus kommen dann nicht an norvd heran.',
    solution: [
      '`sudo norvd logs --all` → Meldungen von relay und relay-db.',
      '`norvd relay` zeigt Adresse und Zustand.',
      'Hat der Relay keine öffentliche Adresse, trag sie als `NORV_RELAY_PUBLIC` in /opt/norv/norv.env ein, dann `sudo norvd restart`.',
    ],
    check: 'norvd relay',
  },
  {
    code: 'D601',
    title: 'Kein aktuelles Backup',
    cause:
      'Das letzte Backup ist älter als 36 Stunden, es gibt noch keins, etwas fehlt darin, der Platz reicht nicht, oder die Kopie außer Haus ist gescheitert.',
    solution: [
      '`sudo norvd backup` jetzt ausführen.',
      'Reicht der Platz nicht, alte Backups in <daten>/backups löschen oder die Platte vergrößern. Norvd lässt immer 500 MB frei.',
      'Scheitert die Kopie außer Haus, `NORV_BACKUP_TARGET` und `NORV_BACKUP_PASSWORD` in /opt/norv/norv.env prüfen.',
      `Scheitert sie nur nachts und beginnt das Ziel mit \`sftp:\`, fehlt root ein SSH-Schlüssel für den Backup-Server: ${DOCS_URL}/guides/backup.`,
      'Fehlt eine Datei im Backup, heißt meist eine andere daneben fast gleich, etwa `Plan.pdf` und `plan.pdf`. Eine davon umbenennen. Sonst lässt sie sich nicht lesen: Rechte und Festplatte prüfen.',
      'Server: Timer prüfen mit `systemctl list-timers norv-backup.timer`.',
      `Eigener Rechner: Die Zeilen für ein Backup in jeder Nacht stehen unter ${DOCS_URL}/guides/backup.`,
    ],
    check: 'ls -r /var/lib/norv/backups | head',
  },
  {
    code: 'D602',
    title: 'Datenimport: Rückfall gescheitert',
    cause:
      'Beim Einspielen eines Umzugspakets ging etwas schief, und auch das Zurückholen des vorherigen Stands ist gescheitert (z. B. Platte voll). Der Datenordner ist in unbekanntem Zustand — norvd startet deshalb nicht und legt keine neue Datenbank an.',
    solution: [
      'Den vorherigen Stand aus <daten>/archive/before-import-<zeit> zurück in den Datenordner verschieben (die Meldung im Log nennt den Ordner).',
      'Danach <daten>/import-pending/marker.json löschen und `sudo norvd start`.',
      'Fehlt Platz: erst Platz schaffen, dann wie oben.',
    ],
    check: 'sudo norvd logs | grep D602',
  },
  {
    code: 'D701',
    title: 'Geräte ohne Kontakt',
    cause: 'Ein gekoppeltes Gerät hat sich seit 60 Tagen nicht gemeldet — vergessen, verkauft oder verloren?',
    solution: ['In der App unter Einstellungen › Geräte widerrufen, oder `norvd devices remove <id>`.'],
    check: 'norvd devices',
  },
  {
    code: 'D801',
    title: 'Firewall aus',
    cause:
      'ufw ist nicht aktiv. norvd selbst ist zwar nur intern erreichbar, aber jeder weitere Dienst auf dem Server wäre offen.',
    solution: [
      '`sudo ufw allow 22/tcp && sudo ufw allow 80/tcp && sudo ufw allow 443/tcp && sudo ufw enable`',
      'Zusätzlich die Hetzner Cloud Firewall mit denselben Regeln einrichten.',
    ],
    check: 'sudo ufw status',
  },
] as const satisfies readonly ErrorCode[];

export type HelpCode = (typeof ERROR_CODES)[number]['code'];

/** The documentation's page on a help code. */
export function helpLink(code: HelpCode): string {
  return `${DOCS_URL}/help/${code.toLowerCase()}`;
}
