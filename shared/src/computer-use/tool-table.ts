/** The tools of the native helper, with the texts that agents read. Mac and Windows share names and schemas. */

import type { Fields } from '../json.ts';
import type { ComputerUseLevel } from './settings.ts';

/**
 * Maps an argument's name to its JSON Schema fragment. `toolsForLevel` copies every entry with
 * `JSON.parse(JSON.stringify(...))`, so a fragment may hold plain JSON values only. A key set to
 * `undefined` or to a function would vanish from the copy without an error.
 */
type Properties = Record<string, Fields>;
/**
 * Without `required`, every argument is optional as far as the schema goes. Rules such as "either
 * `id`, or `x` and `y` with `app`" can't be read from this shape, so the tools that have them
 * state them in their German descriptions.
 */
type InputSchema = { type: 'object'; properties: Properties; required?: string[] };

/**
 * One entry holds the plain tool and up to three variations of it. `toolsForLevel` in tools.ts
 * looks at the variations only if the helper reports the feature "background". The description
 * then comes from `relaunch` if that feature is reported too, else from `background`, else from
 * the entry itself, and the note of `session` is appended last. The variations stay in the copy
 * that is returned, beside the resolved description and schema.
 */
export interface ComputerUseTool {
  /**
   * The key by which `computerUseTool` finds the entry and by which the helper's list of available
   * tools is matched. `NEEDS_APP_LIST` and `NO_BACKGROUND_TOOLS` in tools.ts repeat these names as
   * plain strings, so the compiler doesn't notice when a renamed tool drops out of them.
   */
  name: string;
  /** The lowest level at which an agent may use the tool. */
  minLevel: Exclude<ComputerUseLevel, 'off'>;
  /** The system permissions that the helper needs on a Mac; for information only. */
  needs: ('accessibility' | 'screenRecording')[];
  /**
   * The effect of the tool itself. Only the helper can recognise whether an action has an effect outside the computer.
   */
  effect: 'read' | 'internal';
  /** Whether each call needs a card at every level, unless the agent's autonomy relaxes that. */
  alwaysAsk?: true;
  /**
   * The text outside background mode, and the fallback within it for tools without a `background`
   * entry, such as `screenshot` or `drag`. The tests require every resolved description to stay
   * below 2048 characters. For `type` and `key` that includes the session note and the space
   * before it.
   */
  description: string;
  /**
   * A schema in `background` replaces this one completely, including `required`; nothing is
   * merged. A `background` entry without a schema, as for `type` or `open_app`, keeps this one.
   * Only the properties of `session` are merged in, and they never become required.
   */
  inputSchema: InputSchema;
  /** Replaces description and schema if the helper works in the background. */
  background?: { description: string; inputSchema?: InputSchema };
  /** Replaces the description for the background if the helper can relaunch apps. */
  relaunch?: { description: string };
  /** Extends description and schema if the helper can operate an app visibly for a whole session. */
  session?: { properties: Properties; note: string };
}

/**
 * Negative values are allowed because a screen to the left of or above the main one has negative
 * coordinates. The type is "number" and not "integer" because the conversion from a screenshot can
 * yield fractions: with origin 100, pixel 301 and scale 2, the point is 100 + 301 / 2 = 250.5.
 * Every coordinate in the table refers to this one object, so changing it in place would change
 * all of them.
 */
const POINT = {
  type: 'number',
  minimum: -100_000,
  maximum: 100_000,
  description:
    'Bildschirmpunkte, wie read_ui/list_windows sie liefern (Bildschirmfoto: origin + Pixel / scale)',
};
/**
 * Both signs are needed, as the sign gives the direction: a positive `dy` scrolls down, so -3
 * scrolls up. The fragment has no description of its own, so agents learn the direction only from
 * the description of `scroll`.
 */
const LINES = { type: 'integer', minimum: -1000, maximum: 1000 };
/**
 * For arguments whose name or tool description says enough. It is also spread where an `enum` is
 * added, which creates a new object and leaves this one unchanged.
 */
const TEXT = { type: 'string' };
/**
 * Besides clicking and scrolling, this serves as the session properties of `type` and `key`. There
 * `x` and `y` are added without touching `required`, so both stay optional.
 */
const POSITION = { x: POINT, y: POINT };
/**
 * Shared by both variants of `click`. The plain one requires `x` and `y`; the background one puts
 * `id` and `app` in front and requires nothing, because an `id` from `locate` can stand in for the
 * position. `drag` has its own `button`, since only it accepts "middle".
 */
const CLICK = {
  ...POSITION,
  button: { ...text('Standard left'), enum: ['left', 'right'] },
  double: { type: 'boolean', description: 'Doppelklick' },
};
/**
 * Both variants of `scroll` require `dy` but not `dx`, so a purely horizontal scroll still has to
 * pass `dy`, for example as 0.
 */
const SCROLL = { ...POSITION, dy: LINES, dx: LINES };
/**
 * The arguments that both variants of `ui_action` describe in the same words. `title` is left out
 * because its wording differs: the background variant needs it only if there is no `id`.
 */
const ROLE_AND_VALUE = {
  role: text('z. B. Button, MenuItem, TextField (optional)'),
  value: text('Wert setzen statt drücken (Textfelder)'),
};
/**
 * The common start of both descriptions of `automation`. It ends with a full stop, and each
 * template adds the space and its own sentences. Like the other constants here it must stand above
 * the table, which reads it while the module loads.
 */
const AUTOMATION =
  'Mac: einen Kurzbefehl ausführen (shortcut) oder AppleScript gegen eine App aus deiner App-Liste (applescript). Immer mit Freigabe.';

/**
 * `as const` keeps the literal types. Without it both values would widen to `string`, and an entry
 * that spreads them would no longer fit `ComputerUseTool`.
 */
const SEE = { minLevel: 'see', effect: 'read' } as const;
/**
 * "internal" also covers tools such as `click`, whose effect depends on the target.
 */
const OPERATE = { minLevel: 'operate', effect: 'internal' } as const;
/**
 * Differs from `OPERATE` only in the level.
 */
const FULL = { minLevel: 'full', effect: 'internal' } as const;

/** The tools in the order in which agents see them. */
export const COMPUTER_USE_TOOLS: readonly ComputerUseTool[] = [
  {
    name: 'screenshot',
    ...SEE,
    needs: ['screenRecording'],
    description:
      'Bildschirmfoto des Rechners, verkleinert. Fenster sensibler Apps und Passwortfelder sind geschwärzt. Mit `app` nur das vorderste Fenster dieser App.',
    inputSchema: schema({
      app: text('Name der App (optional)'),
      max_width: integer(320, 2560, 'Breite in Pixeln (Standard 1280)'),
    }),
  },
  {
    name: 'list_windows',
    ...SEE,
    needs: [],
    description: 'Laufende Apps und ihre sichtbaren Fenster (Titel, Position, Größe), die vorderste zuerst.',
    inputSchema: schema({}),
  },
  {
    name: 'read_ui',
    ...SEE,
    needs: ['accessibility'],
    description:
      'Bedienbaum einer App als Text: Rolle, Titel, Wert, Position. Schneller und genauer als ein Bildschirmfoto.',
    inputSchema: schema(
      {
        app: text('Name der App, z. B. „Mail“'),
        max_depth: integer(1, 30, 'Tiefe (Standard 12)'),
        max_nodes: integer(10, 2000, 'Höchstens so viele Elemente (Standard 400)'),
      },
      ['app'],
    ),
  },
  {
    name: 'locate',
    ...SEE,
    needs: ['accessibility'],
    description:
      'Findet Elemente einer App über ihren Text (enthalten, Groß-/Kleinschreibung egal) und optional ihre Rolle, ohne Bildschirmfoto. Liefert bis zu 10 Treffer mit `id` (60 Sekunden gültig), Rolle, Titel, Rahmen und `enabled`; Menüpunkte mit ihrem Menüpfad (z. B. „Format › Schrift“). click und ui_action nehmen die `id`. Felder ohne Titel findest du über `role` allein (z. B. „TextArea“).',
    inputSchema: schema(
      {
        app: text('Name der App'),
        text: text('Text auf dem Element (Titel, Beschreibung, Platzhalter) — ein Teil reicht'),
        role: text('z. B. Button, MenuItem, TextArea, TextField, Row (optional)'),
      },
      ['app'],
    ),
  },
  {
    name: 'click',
    ...OPERATE,
    needs: ['accessibility'],
    description:
      'Klickt an eine Stelle — nur in Apps aus deiner App-Liste. Knöpfe wie Senden, Löschen oder Kaufen brauchen eine Freigabe. Besser ui_action, wenn der Knopf im Bedienbaum steht.',
    inputSchema: schema(CLICK, ['x', 'y']),
    background: {
      description:
        'Klickt im Hintergrund: Die App bleibt hinten, die Maus deines Menschen bewegt sich nicht. Am besten mit einer `id` aus locate, sonst mit x/y und `app` (dann Pflicht). Liegt das Fenster auf einem anderen Schreibtisch (etwa weil dein Mensch im Vollbild arbeitet), geht nur `id`, nicht x/y. Ein Klick in ein Textfeld setzt den Fokus dorthin, danach schreibt type hinein. Knöpfe wie Senden, Löschen oder Kaufen brauchen eine Freigabe.',
      inputSchema: schema({
        id: text('id aus locate (statt x/y)'),
        app: text('Ziel-App (Pflicht bei x/y)'),
        ...CLICK,
      }),
    },
  },
  {
    name: 'type',
    ...OPERATE,
    needs: ['accessibility'],
    description:
      'Tippt Text in das fokussierte Feld deiner App (`app`, sonst die, in der du zuletzt gearbeitet hast) — auch wenn dein Mensch gerade etwas anderes vorne hat. Passwortfelder tippt Norvd nie.',
    inputSchema: schema({ text: TEXT, app: text('Ziel-App (optional)') }, ['text']),
    background: {
      description:
        'Schreibt im Hintergrund Text in das zuvor angeklickte Feld (click mit einer id aus locate), an der Einfügemarke oder anstelle der Auswahl. Kein Tab und kein Zeilenumbruch: für mehrere Zeilen ein type je Zeile, dazwischen key „return“. Nie in Passwortfelder.',
    },
    session: {
      properties: POSITION,
      note: 'Beim sichtbaren Bedienen (App ohne Bedienungshilfen) mit x/y: Norvd setzt den Mauszeiger vorher dorthin.',
    },
  },
  {
    name: 'key',
    ...OPERATE,
    needs: ['accessibility'],
    description:
      'Tastenkürzel an deine App (`app`, sonst die zuletzt bediente), z. B. „cmd+n“, „return“, „tab“ (Mac: cmd/opt/ctrl/shift, Windows: ctrl/alt/win/shift). Systemkürzel wie cmd+space oder cmd+tab sind gesperrt.',
    inputSchema: schema({ keys: TEXT, app: text('Ziel-App (optional)') }, ['keys']),
    background: {
      description:
        'Tastenkürzel im Hintergrund, z. B. „cmd+n“, „cmd+b“, „return“. Ein Kürzel mit cmd läuft als Menübefehl der App, ohne sie nach vorn zu holen. Zeichen tippt nur type. Text auswählen geht nicht mit den Pfeiltasten, sondern mit ui_action und `select`.',
    },
    session: {
      properties: POSITION,
      note: 'Beim sichtbaren Bedienen (App ohne Bedienungshilfen, z. B. Blender) gehen alle Tasten und Kürzel der App (einzelne Zeichen, shift+a, f1 bis f12, numpad0 bis numpad9, numpadplus, numpadminus), außer System- und Schutzkürzeln (cmd+q, cmd+h, cmd+m, cmd+tab, Bildschirmfotos, Kürzel mit zweien von cmd, opt und ctrl). Mit x/y setzt Norvd den Mauszeiger vorher dorthin, denn manche Apps wenden Tasten dort an, wo die Maus steht.',
    },
  },
  {
    name: 'scroll',
    ...OPERATE,
    needs: ['accessibility'],
    description: 'Scrollt an einer Stelle. dy positiv = nach unten.',
    inputSchema: schema(SCROLL, ['x', 'y', 'dy']),
    background: {
      description:
        'Scrollt im Hintergrund an einer Stelle der App (`app` Pflicht). dy positiv = nach unten. Nicht in Fenstern auf einem anderen Schreibtisch — dort findet locate Elemente auch ohne Scrollen.',
      inputSchema: schema({ app: TEXT, ...SCROLL }, ['app', 'x', 'y', 'dy']),
    },
  },
  {
    name: 'drag',
    ...OPERATE,
    needs: ['accessibility'],
    description:
      'Zieht mit gedrückter Maustaste von einem Punkt zu einem anderen — nur beim sichtbaren Bedienen von Apps ohne Bedienungshilfen (z. B. Blender, Zeichen-Apps), nach der Karte „sichtbar bedienen“. Die mittlere Taste dreht in 3D-Apps die Ansicht, mit shift verschiebt sie sie. Koordinaten wie bei click (screenshot mit app).',
    inputSchema: schema(
      {
        app: text('Ziel-App (Pflicht)'),
        from_x: POINT,
        from_y: POINT,
        to_x: POINT,
        to_y: POINT,
        button: { ...text('Standard left'), enum: ['left', 'right', 'middle'] },
        modifiers: {
          type: 'array',
          items: { ...TEXT, enum: ['cmd', 'shift', 'opt', 'ctrl'] },
          description: 'Umschalttasten während des Ziehens (optional)',
        },
      },
      ['app', 'from_x', 'from_y', 'to_x', 'to_y'],
    ),
  },
  {
    name: 'ui_action',
    ...OPERATE,
    needs: ['accessibility'],
    description:
      'Drückt ein Element aus dem Bedienbaum (read_ui) über Titel und Rolle — im Hintergrund, ohne Maus. Mit value setzt es den Wert eines Feldes.',
    inputSchema: schema(
      {
        app: TEXT,
        title: text('Titel oder Beschreibung des Elements, wie read_ui es zeigt'),
        ...ROLE_AND_VALUE,
      },
      ['app', 'title'],
    ),
    background: {
      description:
        'Drückt ein Element im Hintergrund, am besten mit einer `id` aus locate, sonst mit `app` und dem genauen `title` (und der Rolle). Menüpunkte (Rolle MenuItem) laufen als Menübefehl, ohne das Menü zu öffnen. `value` setzt den Wert eines Feldes. `select` wählt den angegebenen Text in einem Textfeld aus (z. B. eine Überschrift, danach key „cmd+b“). Knöpfe in Dialogen gelten erst als erledigt, wenn der Dialog geschlossen ist.',
      inputSchema: schema({
        id: text('id aus locate'),
        app: TEXT,
        title: text('genauer Titel (ohne id)'),
        ...ROLE_AND_VALUE,
        select: text('Diesen Text im Textfeld auswählen'),
      }),
    },
  },
  {
    name: 'open_app',
    ...OPERATE,
    needs: [],
    description: 'Startet eine App aus deiner App-Liste oder holt sie nach vorn.',
    inputSchema: schema({ app: TEXT }, ['app']),
    background: {
      description:
        'Startet eine App aus deiner App-Liste im Hintergrund. Läuft sie schon, tut es nichts (holt sie nicht nach vorn) — also nur einmal am Anfang aufrufen, nicht „zur Sicherheit“.',
    },
    relaunch: {
      description:
        'Startet eine App aus deiner App-Liste im Hintergrund, nie vorn. Chromium-Apps (z. B. Spotify) starten gleich mit Bedienungshilfen, damit locate ihren Inhalt findet. Läuft eine App schon und locate findet darin nichts (der Hinweis sagt es), ruf open_app mit ihr auf: Norvd startet sie mit Bedienungshilfen neu — still im Hintergrund, wenn dein Mensch sie gerade nicht benutzt, sonst nach einer Karte. Ansonsten nur einmal am Anfang aufrufen, nicht „zur Sicherheit“.',
    },
  },
  {
    name: 'clipboard',
    ...OPERATE,
    needs: [],
    alwaysAsk: true,
    description: 'Zwischenablage lesen oder schreiben — immer mit Freigabe.',
    inputSchema: schema({ action: { ...TEXT, enum: ['read', 'write'] }, text: TEXT }, ['action']),
  },
  {
    name: 'automation',
    ...FULL,
    needs: [],
    alwaysAsk: true,
    description: `${AUTOMATION} Windows: PowerShell-Skript aus der Bibliothek.`,
    inputSchema: schema({
      shortcut: text('Name des Kurzbefehls'),
      input: text('Eingabe für den Kurzbefehl (optional)'),
      app: text('Ziel-App des AppleScripts'),
      applescript: TEXT,
    }),
    background: {
      description: `${AUTOMATION} Hol nie eine App nach vorn, um die Sperre zu umgehen: Im Hintergrund werden Skripte mit activate, reopen, launch, set frontmost oder „bring … to front“ abgelehnt (frontmost lesen geht). Was nach vorn muss, wartet von selbst auf eine Pause deines Menschen.`,
    },
  },
  {
    name: 'shell',
    ...FULL,
    needs: [],
    alwaysAsk: true,
    description:
      'Ein Befehl in der Shell (Mac: zsh ohne .zshrc, Windows: PowerShell), in einer Sandbox: startet und schreibt nur in freigegebenen Ordnern (und im temporären Ordner), mit Internet, ohne localhost, ohne Docker, ohne Adminrechte, ohne open, launchctl oder osascript. Ob eine Freigabe-Karte kommt, hängt von deiner Selbstständigkeit ab. Die Ausgabe wird gekürzt.',
    inputSchema: schema({ command: TEXT, cwd: text('Ordner aus der Freigabeliste') }, ['command', 'cwd']),
  },
];

/**
 * A function declaration, like the two helpers below, so it is hoisted and the table above can
 * call it while the module loads. As a `const` arrow function it would throw there. The properties
 * are not copied: `click` and `scroll` hold the shared constants themselves, which is why callers
 * get deep copies from `toolsForLevel`.
 */
function schema(properties: Properties, required?: string[]): InputSchema {
  // Spreading `undefined` adds nothing, so the key `required` is absent rather than present with
  // the value `undefined`.
  return { type: 'object', properties, ...(required && { required }) };
}

/**
 * Returns a new object on each call, so that an entry can spread it and add an `enum`, as `button`
 * does.
 */
function text(description: string): Fields {
  return { type: 'string', description };
}

/**
 * Both bounds are inclusive: `integer(320, 2560, …)` accepts 320 and 2560 but not 319. A default
 * is mentioned only in the description; the schema has no `default` key.
 */
function integer(minimum: number, maximum: number, description: string): Fields {
  return { type: 'integer', minimum, maximum, description };
}
