/*
 * Turns one tool call on the user's computer into a classification: effect, title, preview and,
 * where they apply, a grant offer and a refusal. `classifyComputerUse` stops an overlong script
 * first, then passes the fields to separate helpers and merges their answers. The helpers share no
 * state, so a script is normalized and checked anew in each one that needs the verdict. The merge
 * order matters, because later spreads override earlier ones.
 */
import { checkAppleScript } from '@norv/shared/applescript/guard';
import { normalizeAppleScript } from '@norv/shared/applescript/normal-form';
import { readOnlyAppleScript, runsStoredMacroAppleScript } from '@norv/shared/applescript/read-only';
import { appleScriptAppKey, appleScriptTargetProblem } from '@norv/shared/applescript/targets';
import { inDir } from '@norv/shared/computer-use/access';
import { appAllowed, isMessagingBundle } from '@norv/shared/computer-use/apps';
import { computerUseTool, NEEDS_APP_LIST, reachesLevel } from '@norv/shared/computer-use/tools';
import type { Fields } from '@norv/shared/json';
import type { Classification, ClassificationContext, GrantOffer } from './record.ts';
import { displayText, fieldsOf, fieldsPreview, firstText, shorten, textPreview } from './text.ts';

/**
 * `classifyComputerUse` expects names without this prefix, while the grant keys further down put
 * it back in front of "automation".
 */
export const COMPUTER_USE_PREFIX = 'mcp__computer_use__';

/** Matches German names of chat and mail apps. `isMessagingBundle` knows the others. */
const MESSAGING_NAME = /nachricht|postfach|mitteilung|e-?mail|kontakte|telefon|anruf/;

/** The maximum length of a script. Parsing a longer one would block the daemon for seconds. */
const SCRIPT_MAX = 100_000;

export const SCRIPT_TOO_LONG = 'Das Skript ist zu lang (höchstens 100.000 Zeichen). Teile es auf.';

/** Call before anything parses the script of an `automation` call. */
export function isScriptTooLong(applescript: unknown): boolean {
  // Exactly 100,000 characters still pass; 100,001 do not. Length is counted in UTF-16 units of
  // the displayed text.
  return displayText(applescript).length > SCRIPT_MAX;
}

/**
 * Starts with a blank line so that a note stands apart from the script it is appended to.
 */
const WARNING = '\n\n\u26a0\ufe0e ';

/**
 * Classifies a call on a person's own computer. `name` is the tool's name without its prefix. Only the native helper
 * can see what a click or a key will do in the target app, and it requests another card if necessary.
 */
export function classifyComputerUse(
  name: string,
  input: unknown,
  ctx: ClassificationContext,
): Classification {
  const fields = fieldsOf(input);
  // Has to stay ahead of title, preview and relief, because each of them parses the script. For
  // the same reason this early result uses a fixed title and an empty preview.
  if (isScriptTooLong(fields.applescript)) {
    return {
      effect: 'internal',
      title: `AppleScript${HERE}`,
      preview: textPreview(''),
      blocked: SCRIPT_TOO_LONG,
    };
  }
  const app = displayText(fields.app);
  const tool = computerUseTool(name);
  // A missing autonomy setting counts as careful, so the stricter behaviour is the default.
  const careful = (ctx.computerUseAutonomy ?? 'careful') === 'careful';
  const reason = blockedHere(name, fields, app, ctx);
  // `scriptRelief` is spread after `effect` and `alwaysAsk` so that it can lower the effect to
  // "read" and set `alwaysAsk` to false. For `automation` the tool's `alwaysAsk` holds at every
  // autonomy, for other tools only in careful mode. A tool that is not found gets the effect
  // "modify-external" and is refused by `blockedHere` too.
  return {
    effect: tool?.effect ?? 'modify-external',
    title: computerUseTitle(name, fields, app),
    preview: computerUsePreview(name, fields),
    ...(tool?.alwaysAsk && (name === 'automation' || careful) ? { alwaysAsk: true } : {}),
    ...(name === 'automation' ? scriptRelief(fields, app, ctx) : {}),
    ...(reason === null ? {} : { blocked: reason }),
  };
}

/** Describes a call on the person's computer in one sentence. */
function computerUseTitle(name: string, input: Fields, app: string): string {
  const title = TITLES.get(name);
  return title ? title(input, app) : `${name} auf deinem Rechner`;
}

/** Names the apps that the script really addresses, even if the call names another one. */
function appleScriptTitle(script: string, app: string): string {
  const verdict = checkAppleScript(normalizeAppleScript(script), { background: false });
  // A rejected script yields no targets to name, so the title falls back on the app that the call
  // itself states.
  if (verdict.reject !== undefined) return `AppleScript gegen ${shorten(app, 30)}`;
  const targets = distinct(verdict.targets).join(', ');
  return targets === '' ? 'AppleScript ohne App' : `AppleScript: ${shorten(targets, 60)}`;
}

/** The full text that would be executed or typed. */
function computerUsePreview(name: string, input: Fields): Classification['preview'] {
  if (name === 'shell') return textPreview(`${displayText(input.cwd)}\n$ ${displayText(input.command)}`);
  if (name === 'automation' && displayText(input.applescript) !== '') {
    return textPreview(displayText(input.applescript) + scriptWarnings(displayText(input.applescript)));
  }
  if (name === 'type' || (name === 'clipboard' && input.action === 'write'))
    return textPreview(displayText(input.text));
  // Arguments whose names start with an underscore are left out. Reading the clipboard ends up
  // here as well, since only writing has a text to show in full.
  return fieldsPreview(Object.fromEntries(Object.entries(input).filter(([key]) => !key.startsWith('_'))));
}

type Title = (input: Fields, app: string) => string;

const HERE = ' auf deinem Rechner';

/**
 * Keyed by the tool's name without its prefix. A name that is missing here still gets a general
 * title from `computerUseTitle`.
 */
const TITLES: ReadonlyMap<string, Title> = new Map<string, Title>([
  ['screenshot', (_input, app) => `Bildschirmfoto von deinem Rechner${app && ` (${shorten(app, 40)})`}`],
  ['list_windows', () => 'Fenster auf deinem Rechner auflisten'],
  ['read_ui', (_input, app) => `Liest ${shorten(app, 40) || 'eine App'}${HERE}`],
  [
    'locate',
    (input, app) => {
      const what = shorten(firstText(input, 'text', 'role'), 40);
      return `Sucht „${what}“ in ${shorten(app, 30) || 'einer App'}${HERE}`;
    },
  ],
  ['click', clickTitle],
  ['type', (input) => `Tippt „${shorten(displayText(input.text), 50)}“${HERE}`],
  ['key', (input) => `Drückt ${shorten(displayText(input.keys), 30)}${HERE}`],
  ['scroll', () => `Scrollt${HERE}`],
  [
    'drag',
    (input, app) => {
      const from = `${coordinateText(input.from_x)}, ${coordinateText(input.from_y)}`;
      return `Zieht von ${from} nach ${coordinateText(input.to_x)}, ${coordinateText(input.to_y)}${inApp(app)}${HERE}`;
    },
  ],
  ['ui_action', uiActionTitle],
  ['open_app', (_input, app) => `Öffnet ${shorten(app, 40)}${HERE}`],
  [
    'clipboard',
    (input) => (input.action === 'write' ? 'Schreibt in deine Zwischenablage' : 'Liest deine Zwischenablage'),
  ],
  [
    'automation',
    (input, app) => {
      const script = displayText(input.applescript);
      // A script wins over a shortcut if a call has both, just as in `scriptBlocked`.
      return script === ''
        ? `Kurzbefehl „${shorten(displayText(input.shortcut), 40)}“ ausführen`
        : appleScriptTitle(script, app);
    },
  ],
  [
    'shell',
    (input) => `Shell in ${shorten(displayText(input.cwd), 40)}: ${shorten(displayText(input.command), 60)}`,
  ],
]);

function clickTitle(input: Fields, app: string): string {
  // A double click takes precedence: `double: true` with `button: 'right'` reads "Doppelklick".
  const kind = input.double ? 'Doppelklick' : input.button === 'right' ? 'Rechtsklick' : 'Klick';
  // An element's id counts only while `x` is empty. With both, the title shows the coordinates.
  if (displayText(input.id) !== '' && displayText(input.x) === '')
    return `${kind} auf ein gefundenes Element${HERE}`;
  return `${kind} bei ${coordinateText(input.x)}, ${coordinateText(input.y)}${inApp(app)}${HERE}`;
}

function uiActionTitle(input: Fields, app: string): string {
  const title = displayText(input.title);
  const element = title === '' ? 'ein gefundenes Element' : `„${shorten(title, 40)}“`;
  // The app replaces the general place, so a title ends in " in Finder" or " auf deinem Rechner",
  // not in both.
  const place = inApp(app) || HERE;
  // `select` is tested before `value`, so a call that has both is described as a selection.
  if (isGiven(input.select)) return `Wählt „${shorten(displayText(input.select), 40)}“ aus${place}`;
  return `${isGiven(input.value) ? 'Setzt' : 'Drückt'} ${element}${place}`;
}

function inApp(app: string): string {
  return app === '' ? '' : ` in ${shorten(app, 30)}`;
}

/** Formats a coordinate for people. */
function coordinateText(value: unknown): string {
  // Rounds 12.6 to "13". Strings, NaN, infinities and missing values become "?", so a title never
  // shows an invented position.
  return typeof value === 'number' && Number.isFinite(value) ? String(Math.round(value)) : '?';
}

/**
 * Tests for presence, not truthiness: setting a field to an empty string, 0 or false still reads
 * "Setzt" instead of "Drückt".
 */
function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function scriptWarnings(script: string): string {
  // A rejected verdict suppresses only the note about the URL. The macro test works on the raw
  // script and does not depend on the verdict, so its note still appears.
  const verdict = checkAppleScript(normalizeAppleScript(script), { background: false });
  const macro = runsStoredMacroAppleScript(script)
    ? `${WARNING}Führt ein gespeichertes Makro, einen Kurzbefehl oder ein Keyboard-Maestro-Makro aus — sein Code ist hier nicht sichtbar.`
    : '';
  const address =
    verdict.reject === undefined && verdict.javascriptURL
      ? `${WARNING}Setzt eine javascript:-URL — der Browser führt diesen Text als Code aus.`
      : '';
  return macro + address;
}

/**
 * Relaxes the rules for some AppleScripts. Scripts run without a sandbox and therefore always ask. Only two kinds can
 * be remembered: scripts that only query the Finder, and scripts that address a single app other than a messaging app.
 */
function scriptRelief(input: Fields, app: string, ctx: ClassificationContext): Partial<Classification> {
  const script = displayText(input.applescript);
  // An empty result leaves the tool's `alwaysAsk` in force. A script that comes with a shortcut or
  // without a named app gets no relief.
  if (script === '' || displayText(input.shortcut) !== '' || app === '') return {};
  const normalized = normalizeAppleScript(script);
  // Every relief below goes through this check, which compares a script's targets with the named
  // app and the agent's app list. A missing list counts as empty.
  const allowed = (targets: readonly string[]) =>
    appleScriptTargetProblem(targets, app, ctx.computerUseApps ?? []) === null;

  // If the script is not recognised as read-only, this is empty. The length test below is needed
  // then, because `every` is true for an empty array.
  const queried = readOnlyAppleScript(normalized)?.targets ?? [];
  // Only the Finder is safe here: in other apps, a query can contain commands that change something.
  const queriesFinder =
    queried.length > 0 &&
    queried.every((target) => appleScriptAppKey(target) === 'finder') &&
    allowed(queried);
  // Below autopilot, a Finder query becomes a read that can be remembered, but `alwaysAsk` keeps
  // its value. Under autopilot the code goes on, so that the same query also drops `alwaysAsk` and
  // may get the broader grant for the app.
  if (queriesFinder && ctx.computerUseAutonomy !== 'autopilot') {
    return { effect: 'read', grant: queryGrant(queried) };
  }
  const verdict = checkAppleScript(normalized, { background: false });
  // The broader grant covers any script for the app, so one sign of hidden or foreign code, such
  // as a stored macro or a javascript: URL, is enough to withhold it.
  const single =
    verdict.reject === undefined &&
    !verdict.javascriptURL &&
    !runsStoredMacroAppleScript(script) &&
    allowed(verdict.targets)
      ? appGrant(verdict.targets)
      : null;
  return {
    ...(queriesFinder ? { effect: 'read', alwaysAsk: false } : {}),
    ...(single ? { grant: single } : {}),
  };
}

/** The permission for querying scripts. Never permanent, because scripts run without a sandbox. */
function queryGrant(targets: readonly string[]): GrantOffer {
  // Sorted and without duplicates, so that the order of targets does not change the key. As
  // `scriptRelief` passes only Finder targets, the key ends in "automation|read:finder".
  const keys = distinct(targets.map(appleScriptAppKey)).sort();
  return {
    key: `${COMPUTER_USE_PREFIX}automation|read:${keys.join(', ')}`,
    label: `Für diese Hintergrundarbeit: lesende AppleScripts in ${distinct(targets).join(', ')} ohne Rückfrage (nur Abfragen, nichts ändert sich)`,
    scopes: ['once', 'task'],
  };
}

function appGrant(targets: readonly string[]): GrantOffer | null {
  // Compares keys rather than names, so two spellings with the same key count as one app. No
  // target or a second app gives null, and the script can't be remembered.
  const [key, ...others] = distinct(targets.map(appleScriptAppKey));
  if (key === undefined || others.length > 0) return null;
  // The pattern has no `i` flag and so relies on keys in lower case.
  if (MESSAGING_NAME.test(key) || isMessagingBundle(key)) return null;
  return {
    key: `${COMPUTER_USE_PREFIX}automation|app:${key}`,
    label: `Skripte an ${targets[0]} — jedes Skript, auch ändernde, ohne Rückfrage`,
    scopes: ['once', 'task', 'always'],
  };
}

/**
 * Returns the first reason for refusing a call, or null. The order runs from general to specific:
 * unknown tool, the agent's level, the app list, then the script or folder.
 */
function blockedHere(name: string, input: Fields, app: string, ctx: ClassificationContext): string | null {
  const level = ctx.computerUse ?? 'off';
  const tool = computerUseTool(name);
  if (!tool) {
    return `Werkzeug „${name}“ gibt es für deinen Rechner nicht.`;
  }
  if (!reachesLevel(level, tool.minLevel)) {
    return level === 'off'
      ? 'Mein Rechner ist für diesen Agenten aus (Profil → Mein Rechner).'
      : `Für „${name}“ reicht die Stufe des Agenten auf deinem Rechner nicht.`;
  }
  // An empty app passes this test. For scripts, `scriptBlocked` catches that case afterwards.
  if (app !== '' && NEEDS_APP_LIST.has(name) && !appAllowed(app, ctx.computerUseApps ?? [])) {
    return `„${shorten(app, 40)}“ ist gesperrt oder steht nicht in der App-Liste des Agenten (Profil → Mein Rechner).`;
  }
  if (name === 'automation') return scriptBlocked(input, app);
  if (name === 'shell') return folderBlocked(displayText(input.cwd), ctx.computerUseDirs ?? []);
  return null;
}

function scriptBlocked(input: Fields, app: string): string | null {
  if (displayText(input.applescript) !== '') {
    return app === '' ? 'AppleScript braucht die Ziel-App (`app`) aus der App-Liste.' : null;
  }
  return displayText(input.shortcut) === '' ? 'automation braucht `shortcut` oder `applescript`.' : null;
}

function folderBlocked(cwd: string, folders: readonly string[]): string | null {
  // With no shared folders `some` is false, so the shell is refused, and the message below then
  // asks for folders instead of naming the wrong one.
  if (folders.some((folder) => inDir(cwd, folder))) return null;
  return folders.length > 0
    ? `„${shorten(cwd, 60)}“ ist kein freigegebener Ordner (Profil → Mein Rechner).`
    : 'Die Shell braucht freigegebene Ordner (Profil → Mein Rechner).';
}

function distinct(values: readonly string[]): string[] {
  // A Set keeps the order of insertion, so titles list apps in the order in which the targets
  // came.
  return [...new Set(values)];
}
