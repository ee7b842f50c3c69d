import { DOCS_URL } from '@norv/shared/installation/publisher';
import { VERSION } from '@norv/shared/version';
import { bold } from './output.ts';

export interface Command {
  /** The command as typed after `norvd`. */
  call: string;
  text: string;
  group: (typeof GROUPS)[number];
}

const GROUPS = ['Einrichten', 'Betrieb', 'Daten', 'Sonst'] as const;

/** The commands that `norvd help` and the documentation's command reference list. */
export const COMMANDS: readonly Command[] = [
  {
    group: 'Einrichten',
    call: 'setup',
    text: 'Assistent: Adresse, Sichtbarkeit, Datenheimat (ändern: mit Optionen). Mac: hier ausführen oder mit Server verbinden. --local: Linux/WSL ohne Servermodus',
  },
  {
    group: 'Einrichten',
    call: 'pair',
    text: 'neue Einladung für ein Gerät (QR, Link, Code) — auch der Notausgang per SSH',
  },
  {
    group: 'Einrichten',
    call: 'devices [approve|deny <anfrage> | remove <gerät>]',
    text: 'Geräte und offene Kopplungs-Anfragen; zulassen, ablehnen, widerrufen',
  },
  {
    group: 'Einrichten',
    call: 'visibility [open|hidden|invisible] [--open hook:<routine>|oauth] [--close …] [--relay wss://…] [--guard <pub>]',
    text: 'Sichtbarkeit zeigen oder wechseln, einzelne Pfade bei „verborgen“ freischalten',
  },
  {
    group: 'Einrichten',
    call: 'node connect <einladung> · node status · node disconnect',
    text: 'dieses Gerät als Knoten an einen Hub hängen: Agenten mit Arbeitsort mac/automatisch laufen dann hier (Dienst: norvd node run)',
  },
  {
    group: 'Einrichten',
    call: 'node roots [add|remove <ordner>]',
    text: 'Ordner freigeben, die der Server als Projektordner prüfen und auflisten darf (gilt auch für den Knoten der Norvd-App)',
  },
  { group: 'Einrichten', call: 'relay', text: 'Relay-Adresse, Zustand und Pubkey von norvd' },
  {
    group: 'Einrichten',
    call: 'setup --relay-only --norvd-pub <pub> --domain <domain>',
    text: 'Relay-Server für die Sichtbarkeit „unsichtbar“ einrichten (nostream + Wächter, keine Daten)',
  },
  {
    group: 'Betrieb',
    call: 'status [--json]',
    text: 'Version, Modus, Relay, Geräte, laufende Aufträge, verfügbares Update',
  },
  {
    group: 'Betrieb',
    call: 'start | stop | restart',
    text: 'Dienst steuern (stop hält auch Agent-Container an)',
  },
  { group: 'Betrieb', call: 'logs [-f] [--all]', text: 'Logs von norvd (bzw. des ganzen Stacks)' },
  {
    group: 'Betrieb',
    call: 'doctor [--share]',
    text: 'alle Prüfungen mit Code und Hilfe-Link; --share: Bericht als JSON ohne Secrets',
  },
  {
    group: 'Betrieb',
    call: 'update [--version x] [--channel stable|beta]',
    text: 'Backup, neue Version, Neustart — bei Fehler automatisch zurück',
  },
  {
    group: 'Daten',
    call: 'backup [--key]',
    text: 'Schnappschuss nach <daten>/backups (11 tägliche, 4 wöchentliche, optional restic außer Haus); --key zeigt den Master-Key',
  },
  {
    group: 'Daten',
    call: 'restore <datei>',
    text: 'Backup einspielen (bisheriger Stand wandert nach <daten>/archive)',
  },
  {
    group: 'Daten',
    call: 'export [datei] · import <datei>',
    text: 'Umzugspaket mit Master-Key erzeugen bzw. einspielen',
  },
  {
    group: 'Daten',
    call: 'import --allow',
    text: 'Einmal-Code (15 min) für den Datenumzug aus der Norvd-App',
  },
  {
    group: 'Daten',
    call: 'move --to <ziel> [--port n]',
    text: 'Norvd komplett umziehen, z. B. norvd move --to root@norv.example.org',
  },
  { group: 'Daten', call: 'home', text: 'Datenheimat zeigen' },
  { group: 'Sonst', call: 'run', text: 'Daemon im Vordergrund (für Container, launchd und systemd)' },
  {
    group: 'Sonst',
    call: 'relay-guard',
    text: 'Wächter auf einem Relay-Server: übernimmt die Pubkey-Liste von norvd (läuft im Stack von --relay-only)',
  },
  { group: 'Sonst', call: 'uninstall [--keep-data]', text: 'alles entfernen, auf Wunsch Daten behalten' },
  { group: 'Sonst', call: 'version · help', text: 'Version bzw. diese Übersicht' },
];

export function helpText(): string {
  const groups = GROUPS.map((group) => {
    const rows = COMMANDS.filter((command) => command.group === group);
    return [bold(group), ...rows.flatMap(({ call, text }) => [`  ${call}`, `      ${text}`])].join('\n');
  });
  const title = `${bold('norvd')} ${VERSION} — Norvd, eine Belegschaft aus KI-Agenten`;
  return [title, ...groups, `Doku: ${DOCS_URL}`].join('\n\n');
}
