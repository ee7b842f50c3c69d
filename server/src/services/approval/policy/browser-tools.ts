/** The groups of browser tools. All tools of a group are classified in the same way. */
export type BrowserGroup =
  | 'navigate'
  | 'back'
  | 'tabs'
  /** Reads the page without changing it. */
  | 'look'
  /** Reads cookies and storage, which can contain sessions that the page itself can't read. */
  | 'read-storage'
  | 'point'
  | 'type'
  /** Operates the page. The agent must announce actions that have an effect outside. */
  | 'operate'
  | 'upload'
  | 'drop'
  | 'load-storage'
  | 'code'
  | 'dashboard';

/**
 * One row of the table below. `classifyBrowser` finds it under the tool's name without the
 * server's prefix, picks the judge for `group` from `GROUPS` and hands it `title` and the input.
 * For `browser_click` with the element "Senden" that is the group `point`, which gives the effect
 * `internal` and the title "Klickt: Senden". A tool without a row is blocked, so a tool that the
 * server gains needs one here before an agent can use it, and the test that counts the rows needs
 * the new number. A new group also needs its judge, because `GROUPS` is a record over all of
 * `BrowserGroup`.
 */
export interface BrowserTool {
  /**
   * German text for the person who reads the call. Most judges use it as the start of the title
   * and append the element, or else its `ref`: "Tippt" becomes "Tippt in e7: „…“". The judges of
   * `navigate`, `upload` and `drop` ignore it and build their own title from the address or the
   * number of files. It still matters for these tools, because `BROWSER_TITLE` copies it and a
   * call that is refused for its `_meta` shows it from there. Titles needn't be unique:
   * `browser_click` and `browser_mouse_click_xy` are both "Klickt".
   */
  title: string;
  /**
   * Decides the effect and the checks, so a wrong group changes what a call may do, not just how
   * it looks. `look` gives `read`, but a screenshot with the `filename` "page.png" becomes
   * `internal` and has to pass `writeBlocked`. The judges of `upload`, `drop` and `load-storage`
   * are the ones that check whether files may be read, so a tool that hands local files to the
   * page belongs there and not in `operate`. Addresses are checked for `navigate` and `tabs`.
   * `code` and `dashboard` are blocked whatever the input is.
   */
  group: BrowserGroup;
}

/** All tools of the pinned browser server. Other tools are refused, because a web page could have defined them. */
export const BROWSER_TOOLS: ReadonlyMap<string, BrowserTool> = new Map<string, BrowserTool>([
  ['browser_navigate', { title: 'Öffnet eine Seite', group: 'navigate' }],
  ['browser_navigate_back', { title: 'Geht zurück', group: 'back' }],
  ['browser_tabs', { title: 'Tabs', group: 'tabs' }],
  ['browser_snapshot', { title: 'Liest die Seite', group: 'look' }],
  ['browser_take_screenshot', { title: 'Macht einen Screenshot', group: 'look' }],
  ['browser_console_messages', { title: 'Liest die Konsole', group: 'look' }],
  ['browser_network_requests', { title: 'Liest Netzwerkanfragen', group: 'look' }],
  ['browser_network_request', { title: 'Liest eine Netzwerkanfrage', group: 'look' }],
  ['browser_wait_for', { title: 'Wartet', group: 'look' }],
  ['browser_resize', { title: 'Fenstergröße', group: 'look' }],
  ['browser_hover', { title: 'Zeigt auf ein Element', group: 'look' }],
  ['browser_mouse_move_xy', { title: 'Bewegt die Maus', group: 'look' }],
  ['browser_find', { title: 'Sucht auf der Seite', group: 'look' }],
  ['browser_generate_locator', { title: 'Ermittelt einen Locator', group: 'look' }],
  ['browser_verify_element_visible', { title: 'Prüft, ob ein Element sichtbar ist', group: 'look' }],
  ['browser_verify_text_visible', { title: 'Prüft, ob ein Text sichtbar ist', group: 'look' }],
  ['browser_verify_list_visible', { title: 'Prüft eine Liste', group: 'look' }],
  ['browser_verify_value', { title: 'Prüft einen Wert', group: 'look' }],
  ['browser_emulate_media', { title: 'Stellt die Darstellung um', group: 'look' }],
  ['browser_highlight', { title: 'Hebt ein Element hervor', group: 'look' }],
  ['browser_hide_highlight', { title: 'Entfernt die Hervorhebung', group: 'look' }],
  ['browser_get_config', { title: 'Liest die Einstellungen von Playwright', group: 'look' }],
  ['browser_route_list', { title: 'Liest umgeleitete Anfragen', group: 'look' }],
  ['browser_cookie_list', { title: 'Liest Cookies', group: 'read-storage' }],
  ['browser_cookie_get', { title: 'Liest ein Cookie', group: 'read-storage' }],
  ['browser_localstorage_list', { title: 'Liest den lokalen Speicher', group: 'read-storage' }],
  ['browser_localstorage_get', { title: 'Liest einen Eintrag im lokalen Speicher', group: 'read-storage' }],
  ['browser_sessionstorage_list', { title: 'Liest den Sitzungsspeicher', group: 'read-storage' }],
  ['browser_sessionstorage_get', { title: 'Liest einen Eintrag im Sitzungsspeicher', group: 'read-storage' }],
  ['browser_click', { title: 'Klickt', group: 'point' }],
  ['browser_mouse_click_xy', { title: 'Klickt', group: 'point' }],
  ['browser_mouse_down', { title: 'Drückt die Maustaste', group: 'point' }],
  ['browser_mouse_up', { title: 'Lässt die Maustaste los', group: 'point' }],
  ['browser_drag', { title: 'Zieht ein Element', group: 'point' }],
  ['browser_mouse_drag_xy', { title: 'Zieht mit der Maus', group: 'point' }],
  ['browser_type', { title: 'Tippt', group: 'type' }],
  ['browser_mouse_wheel', { title: 'Scrollt', group: 'operate' }],
  ['browser_fill_form', { title: 'Füllt ein Formular aus', group: 'operate' }],
  ['browser_select_option', { title: 'Wählt eine Option', group: 'operate' }],
  ['browser_press_key', { title: 'Drückt eine Taste', group: 'operate' }],
  ['browser_handle_dialog', { title: 'Beantwortet einen Dialog', group: 'operate' }],
  ['browser_evaluate', { title: 'Führt Skript auf der Seite aus', group: 'operate' }],
  ['browser_close', { title: 'Schließt die Seite', group: 'operate' }],
  ['browser_pdf_save', { title: 'Speichert als PDF', group: 'operate' }],
  ['browser_cookie_set', { title: 'Setzt ein Cookie', group: 'operate' }],
  ['browser_cookie_delete', { title: 'Löscht ein Cookie', group: 'operate' }],
  ['browser_cookie_clear', { title: 'Löscht alle Cookies', group: 'operate' }],
  ['browser_localstorage_set', { title: 'Setzt einen Eintrag im lokalen Speicher', group: 'operate' }],
  ['browser_localstorage_delete', { title: 'Löscht einen Eintrag im lokalen Speicher', group: 'operate' }],
  ['browser_localstorage_clear', { title: 'Leert den lokalen Speicher', group: 'operate' }],
  ['browser_sessionstorage_set', { title: 'Setzt einen Eintrag im Sitzungsspeicher', group: 'operate' }],
  ['browser_sessionstorage_delete', { title: 'Löscht einen Eintrag im Sitzungsspeicher', group: 'operate' }],
  ['browser_sessionstorage_clear', { title: 'Leert den Sitzungsspeicher', group: 'operate' }],
  ['browser_storage_state', { title: 'Speichert Cookies und Speicher in eine Datei', group: 'operate' }],
  ['browser_route', { title: 'Leitet Anfragen um', group: 'operate' }],
  ['browser_unroute', { title: 'Hebt eine Umleitung auf', group: 'operate' }],
  ['browser_network_state_set', { title: 'Schaltet das Netz an oder aus', group: 'operate' }],
  ['browser_start_recording', { title: 'Startet eine Aufzeichnung', group: 'operate' }],
  ['browser_stop_recording', { title: 'Beendet die Aufzeichnung', group: 'operate' }],
  ['browser_start_tracing', { title: 'Startet ein Trace', group: 'operate' }],
  ['browser_stop_tracing', { title: 'Beendet das Trace', group: 'operate' }],
  ['browser_start_video', { title: 'Startet ein Video', group: 'operate' }],
  ['browser_stop_video', { title: 'Beendet das Video', group: 'operate' }],
  ['browser_video_chapter', { title: 'Setzt ein Videokapitel', group: 'operate' }],
  ['browser_video_show_actions', { title: 'Zeigt Aktionen im Video', group: 'operate' }],
  ['browser_video_hide_actions', { title: 'Blendet Aktionen im Video aus', group: 'operate' }],
  ['browser_resume', { title: 'Setzt ein angehaltenes Skript fort', group: 'operate' }],
  ['browser_file_upload', { title: 'Lädt Dateien hoch', group: 'upload' }],
  ['browser_drop', { title: 'Legt Dateien oder Daten ab', group: 'drop' }],
  [
    'browser_set_storage_state',
    { title: 'Lädt Cookies und Speicher aus einer Datei', group: 'load-storage' },
  ],
  ['browser_run_code_unsafe', { title: 'Führt Code im Playwright-Prozess aus', group: 'code' }],
  ['browser_annotate', { title: 'Öffnet das Playwright-Dashboard', group: 'dashboard' }],
]);

/** The German title of each browser tool. */
export const BROWSER_TITLE: ReadonlyMap<string, string> = new Map(
  [...BROWSER_TOOLS].map(([name, { title }]) => [name, title]),
);
