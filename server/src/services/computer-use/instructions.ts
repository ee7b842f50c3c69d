import { BLOCKED_APP_NAMES } from '@norv/shared/computer-use/app-lists';
import { ALL_APPS } from '@norv/shared/computer-use/apps';
import type { ComputerUseSettings } from '@norv/shared/computer-use/settings';
import type { ComputerUseTool } from '@norv/shared/computer-use/tool-table';

/** This text follows the sentence about the shell's folders. */
const SCRIPT_PATH_TEXT =
  'Apps ohne Bedienungshilfen mit Skript-Schnittstelle (z. B. Blender) steuerst du per Skript zuverlässiger als per Klick: Skript in einen dieser Ordner schreiben und z. B. „/Applications/Blender.app/Contents/MacOS/Blender --background --factory-startup --python skript.py“ ausführen (--factory-startup, weil die Shell nicht in ~/Library schreibt; ein Aufruf läuft höchstens 120 s).';

const IN_FRONT = 'Erst read_ui oder list_windows, Bildschirmfotos nur wenn nötig.';
const IN_BACKGROUND = [
  'Dein Mensch arbeitet weiter, und du bedienst im Hintergrund: Die App kommt nicht nach vorn, seine Maus bewegt sich nicht.',
  'So gehst du vor: locate findet ein Element über Text oder Rolle, click oder ui_action bedient es über seine id, type schreibt in das angeklickte Feld (ohne Zeilenumbrüche — mehrere Zeilen einzeln, dazwischen key „return“).',
  'Menübefehle laufen per key mit ihrem Kürzel oder per ui_action mit der id eines MenuItem.',
  'Bildschirmfotos nur zur Kontrolle, open_app nur einmal zum Start.',
  'Muss etwas kurz nach vorn (z. B. Format-Menüs), wartet Norvd selbst auf eine Pause deines Menschen; hol nie etwas nach vorn, auch nicht per Skript.',
].join(' ');

const PLATFORMS = new Map([
  ['windows', 'Windows (Tasten: ctrl, alt, win)'],
  ['mac', 'macOS (Tasten: cmd, opt, ctrl)'],
]);

export interface InstructionFacts {
  device: string;
  platform: string;
  background: boolean;
  tools: readonly ComputerUseTool[];
  settings: Pick<ComputerUseSettings, 'apps' | 'dirs'>;
}

/** The text that introduces the server to the agent. */
export function instructions({ device, platform, background, tools, settings }: InstructionFacts): string {
  const { apps, dirs } = settings;
  const sentences = [
    `Der echte Rechner deines Menschen, „${device}“ (${PLATFORMS.get(platform) ?? platform}) mit seinen Apps und Logins. Nur nutzen, wenn es nicht im eigenen Computer/Browser geht.`,
    background ? IN_BACKGROUND : IN_FRONT,
  ];
  if (tools.some(({ minLevel }) => minLevel !== 'see')) {
    sentences.push(`Bedienen nur in diesen Apps: ${appsText(apps)}.`);
    if (!background) {
      sentences.push(
        'Dein Mensch arbeitet vielleicht nebenher am selben Rechner: nimm lieber ui_action (im Hintergrund) als click, und gib bei type/key die App an.',
      );
    }
  }
  if (tools.some(({ name }) => name === 'shell')) {
    const folders = dirs.join(', ') || '(keine)';
    sentences.push(`Shell nur in diesen Ordnern (genau so als cwd angeben): ${folders}.`, SCRIPT_PATH_TEXT);
  }
  return sentences.join(' ');
}

function appsText(apps: readonly string[]): string {
  if (apps.includes(ALL_APPS)) {
    const names = BLOCKED_APP_NAMES.slice(0, 4).join(', ');
    return `alle außer ${names}, Passwort-Managern und Norvd; Terminals und IDEs nur einzeln freigegeben`;
  }
  return apps.join(', ') || '(noch keine — ruf das Werkzeug trotzdem auf, Norvd fragt per Karte)';
}
