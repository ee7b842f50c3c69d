/** The texts with which a script is refused, for the agent. The native helper uses the same codes and texts. */

export const APPLESCRIPT_REJECT_TEXT = {
  char: 'Ein Zeichen außerhalb von Text kennt AppleScript nicht, oder ein Text enthält unsichtbare Steuerzeichen (Leserichtung, Nullbreite) — Namen und Code gewöhnlich (ASCII) schreiben, Text ohne solche Zeichen.',
  unclosed: 'Ein Text („…“), Bezeichner (|…|) oder Rohcode («…») ist nicht geschlossen.',
  rawcode: 'Rohcodes («class …», «event …») sind nicht erlaubt.',
  target:
    'Die Ziel-App muss als wörtlicher Name in Anführungszeichen direkt dahinter stehen — nicht aus einer Variablen, per id, in Klammern oder zusammengesetzt.',
  url: 'Eine URL setzt ein Skript nur als wörtlichen Text („set URL of … to "https://…"“, „{URL: "https://…"}“) — keine Variable, nichts Zusammengesetztes. Eine javascript:-URL führt der Browser als Code aus; wörtlich geht sie, die Karte zeigt sie.',
  literal:
    'do JavaScript, do Visual Basic, execute … javascript, do script und write text nur mit genau einem wörtlichen Text — danach höchstens ein Ziel wie „in document 1“ oder „in tab 1 of window 1“ und „language …“, kein Ausdruck, keine Variable, keine Datei, nichts angehängt.',
  open: 'open nur mit wörtlichem, vollständigem Pfad (POSIX file "/…", file "Laufwerk:…", … of home/desktop/startup disk, Liste davon) — kein Ausdruck um den Pfad, kein „.“/„..“; über Finder, ein Terminal oder ohne App auch kein „using“. Norvd prüft den Pfad vor dem Ausführen.',
  read: 'Dateien liest ein Skript nur über einen wörtlichen, vollständigen Pfad (read POSIX file "/…", open for access POSIX file "/…") oder über die Variable aus „set f to open for access …“ — kein berechneter Pfad.',
  write:
    'Dateien schreibt ein Skript nur an einen wörtlichen, vollständigen Pfad — direkt in „write … to POSIX file "/…"“ oder über „set f to open for access POSIX file "/…" with write permission“ und dann „write … to f“; der Ordner muss freigegeben sein wie bei shell.',
  shell: '„do shell script“ ist nicht erlaubt — für Befehle ist shell da.',
  'load-script':
    'run/load/store script und Skript-Bibliotheken (script "…", use script "…", script (…)) laden Code, den die Karte nicht zeigt — nicht erlaubt. Eigene script-Objekte im Skript gehen.',
  'system-attribute': '„system attribute“ (Umgebungsvariablen lesen) ist nicht erlaubt.',
  asobjc: 'ASObjC (use framework, current application, NS…) ist nicht erlaubt.',
  admin: 'Adminrechte gibt es hier nicht.',
  'open-location': '„open location“ (URL-Handler, kann Apps starten) ist nicht erlaubt.',
  osascript: 'osascript aus dem Skript heraus ist nicht erlaubt.',
  foreground:
    'Im Hintergrund holt Norvd keine App per Skript nach vorn (activate, reopen, launch, set frontmost, bring … to front) — dein Mensch arbeitet nebenher. Was nach vorn muss, wartet von selbst auf seine Pause; versuch es später erneut oder nimm locate/ui_action.',
} as const;
/**
 * Taking the codes from the keys means that no code can exist without a text, so a lookup by code
 * needs no fallback. Removing or renaming a key turns typed uses of the old code into compile
 * errors. The type is gone at run time, so a code that arrives as plain text has to be checked
 * before it serves as an index. The compiler can't compare the keys with the codes of the native
 * helper either, so a change here has to be matched there.
 */
export type AppleScriptReject = keyof typeof APPLESCRIPT_REJECT_TEXT;

/** `{name}` stands for the name of the app. */
export const APPLESCRIPT_TARGET_TEXT = {
  unstable:
    'Den App-Namen „{name}“ bitte normal schreiben (ohne Breitzeichen, Sonderformen oder zusätzliche Leerzeichen).',
  'not-name':
    "„{name}“ ist kein App-Name — bitte nur den Namen der App (Buchstaben, Ziffern, Leerzeichen, - _ & ' + ( ) ! ,), nicht als Pfad oder Bundle-ID.",
  blocked: 'Das Skript spricht „{name}“ an — die App ist für Agenten gesperrt.',
  terminal:
    'Terminals steuert AppleScript hier nicht („{name}“) — nimm type im Terminal (mit Freigabe) oder shell.',
  'not-allowed': 'Das Skript spricht „{name}“ an — das steht nicht in der App-Liste.',
} as const;
/**
 * A new key needs two things: its text here and an entry in the `checks` of
 * `appleScriptTargetProblem`. Without that entry the code still compiles but is never returned.
 * The order of the keys has no effect, because the order of `checks` alone decides which problem
 * is the most serious. Each text has `{name}` exactly once, and it must stay that way:
 * `appleScriptTargetText` replaces with a string pattern, which fills only the first occurrence.
 * The code "blocked" with the name Mail gives "Das Skript spricht „Mail“ an — …".
 */
export type AppleScriptTargetCode = keyof typeof APPLESCRIPT_TARGET_TEXT;
