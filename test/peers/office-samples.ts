/** Markup characters, a NUL, half an emoji and a whole one. */
export const AWKWARD = '<&>" An\0fa\ud83dng 😀 Schluss';
/**
 * What a reader must see of `AWKWARD`. The NUL and the lone half of an emoji cannot be written in
 * XML and are dropped, so the two broken pieces join to "Anfang". The markup characters and the
 * whole emoji stay as they are, which holds only if they are escaped once and not twice. Both
 * constants must be changed together. The awkward text stands in a heading and a table cell of
 * `OFFER`, and in a title and a bullet of `TALK`, so each of these places has its own way into the
 * document.
 */
export const AWKWARD_SHOWN = '<&>" Anfang 😀 Schluss';

/** A document with every construct that the Word writer knows. */
export const OFFER = `# Angebot: Solaranlage für das Bürogebäude

Sehr geehrte Frau Übelacker,\\
gern bieten wir Ihnen eine Anlage mit **42 Modulen** an. Der *Festpreis* beträgt ~~31.400 €~~ 29.900 €[^1],
die Vorgangsnummer lautet \`AN-2026-117\`. Es gelten unsere [Bedingungen](https://example.org/agb?stand=2026&lang=de).

Keine Verknüpfungen: [Skript](javascript:alert(1)), [Datei](file:///etc/passwd),
[Post](mailto:ada@example.org?bcc=eve@example.org), [Verweis][preise] und <kbd>HTML</kbd>. ![Logo](logo.png)

## Ablauf

3. Aufmaß vor Ort
4. Montage in zwei Abschnitten
   1. Unterkonstruktion
   2. Module
      - Südseite
      - Westseite

   Bei Regen verschiebt sich die Montage um einen Tag.
5. Abnahme
   1. Protokoll

### Zahlung

1. Anzahlung bei Auftrag
2. Schlussrechnung nach der Abnahme

- [x] Statik geprüft
- [ ] Netzbetreiber informiert

> Wir waren nach drei Tagen am Netz, und die Baustelle war jeden Abend aufgeräumt.

##### ${AWKWARD}

| Leistung | Hinweis |
|---|---|
| Planung | ${AWKWARD} |
| Gerüst |

\`\`\`ini
[wechselrichter]

\tleistung = 17 kW
\`\`\`

<div>Ein Block aus HTML</div>

---

[^1]: Alle Preise ohne Umsatzsteuer.

[preise]: https://example.org/preise

## Stückliste

| Position | Menge | Preis |
|:--|:-:|--:|
${Array.from({ length: 120 }, (_, row) => `| Bauteil ${row + 1} | ${(row % 7) + 1} | ${row * 3 + 9},50 € |`).join('\n')}
`;

/**
 * Long enough to put a layout under pressure: the points run from 45 to about 100 characters, so
 * some may wrap where others fit on one line. `TALK` uses them twice, all six in one list and
 * split three to three over two columns, where the same text has less width. The split by `slice`
 * relies on there being six entries: further ones would all land in the right column.
 */
const SIX_POINTS = [
  'Im Norden stieg der Umsatz deutlich, vor allem durch neue Wartungsverträge',
  'Der Süden blieb wegen langer Lieferzeiten hinter dem Plan zurück und holte erst im letzten Quartal auf',
  'Im Osten kamen zwölf neue Gewerbekunden hinzu',
  'Der Westen hielt das Ergebnis des Vorjahres trotz höherer Kosten',
  'In der Mitte eröffnen wir im Frühjahr ein zweites Lager, um die Wege zu den Baustellen zu verkürzen',
  'Das Ausland trägt erstmals mehr als ein Zehntel bei',
];

/** Twelve slides with all three layouts, sub-points, links and notes. */
export const TALK: { title: string; notes?: string; [field: string]: unknown }[] = [
  { title: 'Jahresrückblick 2026', subtitle: 'Zahlen, Lehren und Pläne für die **Geschäftsführung**' },
  {
    title: 'Das Wichtigste in Kürze',
    bullets: [
      'Der Umsatz wuchs um **18 %**',
      { text: 'Wartung: *plus 31 %*', level: 2 },
      { text: 'Neubau: ~~plus 12 %~~ plus 9 %', level: 2 },
      'Alle Zahlen im [Bericht](https://example.org/bericht?jahr=2026&teil=2)',
      'Kostenstelle `K-410`',
    ],
    notes: 'Mit dem Umsatz beginnen.\n\nFragen erst am Schluss.',
  },
  { title: 'Umsatz nach Gebieten', bullets: SIX_POINTS },
  {
    title: 'Stärken und Schwächen',
    left: ['**Stärken**', { text: 'Kurze Wege', level: 2 }, { text: 'Treue Kundschaft', level: 2 }],
    right: ['**Schwächen**', { text: 'Lange Lieferzeiten', level: 2 }],
  },
  { title: 'Ausblick', notes: 'Kurze Pause machen.' },
  { title: 'Gebiete im Vergleich', left: SIX_POINTS.slice(0, 3), right: SIX_POINTS.slice(3) },
  { title: 'Termine', bullets: ['1. Quartal: Planung', '2. Quartal: Umbau', '- Herbst: Eröffnung'] },
  { title: 'Nur eine Spalte', left: ['Links steht etwas', 'Rechts bleibt Platz für ein Bild'] },
  { title: 'Raum für Fragen', layout: 'content' },
  { title: 'Standort', bullets: ['![Lageplan](plan.png)', 'Erste Zeile\\\nzweite Zeile'] },
  { title: AWKWARD, bullets: [AWKWARD] },
  { title: 'Vielen Dank', subtitle: 'Rückfragen an ada@example.org' },
];
