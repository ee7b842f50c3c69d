import { ALL_APPS } from '@norv/shared/computer-use/apps';
import { hasFeature } from '@norv/shared/computer-use/capabilities';
import type { ComputerUseLevel } from '@norv/shared/computer-use/settings';
import { COMPUTER_USE_PREFIX } from '#services/approval/policy/computer-use.ts';
import type { ComputerUseDevice } from './device.ts';

const VISIBLE =
  'Findet locate in einer App nichts Bedienbares, sagt der Hinweis, was geht: Chromium-Apps startet open_app mit Bedienungshilfen neu (still, wenn dein Mensch sie gerade nicht benutzt, sonst nach einer Karte). Apps ganz ohne Bedienungshilfen bedienst du nach einer Karte sichtbar: screenshot mit app, dann click oder scroll mit x, y und app. Dort greifen keine Schutzregeln (keine Karte vor Senden, Löschen, Kaufen) — sende, lösche oder kaufe dort nur, was dein Mensch in diesem Auftrag ausdrücklich verlangt hat.';
const SESSIONS =
  'Sichtbar bedienen ist eine Sitzung: Die App bleibt vorn, solange du dort ohne Verzögerung Schritt für Schritt arbeitest (10 s Pause oder eine Eingabe deines Menschen beendet sie). Alle Tasten der App gehen außer Systemkürzeln (z. B. shift+a, f2, numpad1), key und type auch mit x und y (der Mauszeiger geht zuerst dorthin), und drag zum Ziehen (die mittlere Taste dreht in 3D-Apps die Ansicht). Liegt die App auf einem anderen Schreibtisch, bittet Norvd deinen Menschen per Karte, sie herzuholen.';

/**
 * Returns the section of a run's system prompt about the person's own computer. It describes the rights at the start
 * of the run.
 */
export function computerUsePrompt(
  { hello: { name, capabilities } }: Pick<ComputerUseDevice, 'hello'>,
  level: ComputerUseLevel,
  apps: readonly string[],
  dirs: readonly string[],
): string {
  const machine = capabilities.platform === 'mac' ? 'Mac' : 'Rechner';
  const background = hasFeature(capabilities, 'background');
  const operable = `Bedienen darfst du gerade: ${appsText(apps)}.`;
  const folders =
    dirs.join(', ') || 'noch keiner freigegeben — nimm einen passenden wie ~/Norv/<Thema>, Norvd fragt';
  const lines = [
    `Mein Rechner: Du hast Zugriff auf den echten ${machine} deines Menschen („${name}“) über die Werkzeuge ${COMPUTER_USE_PREFIX}… (Stufe ${level}).`,
    'Spricht er von Apps auf seinem Rechner (z. B. „in Blender“, „in Notizen“), arbeitest du DORT — nicht in deinem eigenen Container, und du installierst die App nicht nach.',
    'Dateien liest du im Projektordner, nicht per Finder; Verschieben und Umbenennen nicht per Finder-Klick (dafür die Shell im freigegebenen Ordner).',
    background
      ? `${operable} Er arbeitet nebenher weiter — du bedienst im Hintergrund: locate statt Bildschirmfoto-Schleifen, click/ui_action mit der id, type nur ins angeklickte Feld.`
      : `${operable} Er arbeitet vielleicht nebenher; nimm lieber ui_action als click und gib bei type/key die App an.`,
    background && (hasFeature(capabilities, 'relaunch') || hasFeature(capabilities, 'visible'))
      ? VISIBLE
      : '',
    background && hasFeature(capabilities, 'session') ? SESSIONS : '',
    'Fehlt dir etwas (Stufe, eine App, ein Ordner), ruf das Werkzeug trotzdem auf — Norvd fragt ihn per Karte, und er gibt es für diesen Auftrag oder dauerhaft frei. Nicht vorher im Chat nachfragen.',
    `Apps mit Skript-Schnittstelle steuerst du über die Shell weit zuverlässiger als per Klick. Beispiel Blender: ein Skript in einen Ordner schreiben (${folders}) und mit „/Applications/Blender.app/Contents/MacOS/Blender --python skript.py“ starten — Blender öffnet sich sichtbar mit dem Ergebnis; ohne Fenster (Export, STL) mit „-b --python“. Die Shell hat keinen Zugriff auf localhost und auf Daten des Systems.`,
  ];
  return lines.filter(Boolean).join('\n');
}

function appsText(apps: readonly string[]): string {
  if (apps.includes(ALL_APPS)) {
    return 'alle Apps außer Norvd, Passwort-Managern und Systemeinstellungen (Terminals und IDEs nur, wenn einzeln freigegeben)';
  }
  return apps.join(', ') || 'noch keine';
}
