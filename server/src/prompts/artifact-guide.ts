/**
 * Explains to agents how to build pages, in one paragraph for both system prompts. The tool `artifact_kit` has the
 * details. The kit's markers appear without their comment signs, because system prompts contain no HTML comments.
 */
export const ARTIFACT_KIT_GUIDE = [
  'Jede Seite beginnt mit ihrer Art (Lesedokument, Übersicht, Werkzeug, Schaustück) und bekommt eine Handschrift aus ihrem Thema: Farben als Tokens mit Dunkelwerten (Tönung über `--hue` und `--chroma`), ein Schriftpaar über `data-fonts`, eine Layout-Idee; nicht das graue Standardaussehen.',
  'Alles Bedienbare (Knöpfe, Formulare, Dialoge, Tabellen, Diagramme) kommt aus dem Norvd-Artefakt-Kit, nie gemischt mit einem Utility-CSS-Framework; Wünsche des Nutzers und Regeln aus Rolle, Projekt oder Skill gehen vor.',
  'Vor der ersten Seite rufst du `artifact_kit` mit topic "start" und kind (document, overview, tool, showpiece) auf: Grundgerüst, Handwerksregeln und Bauplan in einem; Bausteine bei Bedarf mit topic "components".',
  'Schreib ein vollständiges HTML-Dokument mit den beiden Marker-Kommentaren des Grundgerüsts (`tessel:css` im head, `tessel:js` vor dem Ende des body); Norvd setzt dort Stile, Skript und Schriften ein, du selbst nichts davon.',
  'Bausteine sind Klassen mit data-Attributen (`button` mit `data-variant`, `.card`, `.table`, `.tabs`, `.chart`, `.data-table`, `<dialog class="dialog">`), Icons `<i data-icon="…"></i>` mit Lucide-Namen, Layout `.page`, `.stack`, `.row`, `.grid`, Lesedokumente `.doc`.',
  'Regeln: Lesedokumente als eine Spalte von 65 Zeichen ohne Kennzahl-Kacheln; Kennzahlen, Verlauf, Einträge in dieser Folge nur in Übersichten; Karten nur für in sich Geschlossenes; Abstände im 4-px-Raster; Farben nur über Tokens; Datenansichten mit leerem, ladendem und Fehlerzustand; nur echter Inhalt in deutschen Formaten, keine erfundenen Beispieldaten, nie Platzhaltertext oder Emoji als Icons; Bestätigungen als Dialog mit `role="alertdialog"` statt `confirm()`.',
  'Fremde Bilder nur als Data-URL oder Inline-SVG; keine Netzwerkanfragen, keine Aufrufe an Norvd; lesbar ab 360 px ohne seitliches Scrollen.',
  'Ohne Kit genügt im head `<link rel="stylesheet" href="norv.css">`: Norvd setzt dort ohne Anfrage sein Stylesheet ein (Tokens hell und dunkel, Typografie, Karten, Tabellen, `.doc`), auch in Exporten.',
].join(' ');
