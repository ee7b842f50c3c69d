/*
 * Defines a lookup tool that answers with German text for one topic about building pages. The
 * topic table drives everything: kitTool derives the description, the accepted topic names and the
 * reply for an unknown topic from it, and the handler passes the call on to the answer function of
 * the chosen topic. Those functions join constant texts with guides from the kit and craft
 * folders, and the start topic also picks a blueprint by page kind. The kit's icon names come from
 * loadKit, which keeps them in memory after the first read.
 */
import { readFileSync } from 'node:fs';
import { textOf } from '@norv/shared/json';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { LIVE_GUIDE } from '#services/live/bridge/guide.ts';
import { FONT_PAIRS, withoutWebFonts } from './fonts.ts';
import { craftPath, kitPath } from './paths.ts';
import { loadKit } from './sections.ts';

const ARTIFACT_KIT_TOOL = 'artifact_kit';

/** Each page kind has its blueprint in the craft folder. */
const PAGE_KINDS = ['document', 'overview', 'tool', 'showpiece'] as const;

interface Topic {
  /** Explains the topic in the description of the tool. */
  gloss: string;
  /**
   * Receives `kind` as the caller sent it, unchecked. Only the start topic reads it.
   */
  answer(kind: unknown): string;
}

/**
 * The insertion order is the order of topics in the tool's description, its enum and the reply for
 * an unknown topic. Answers that use NORV_PREFACE or TEMPLATE_INTRODUCTION must stay wrapped in
 * functions, because those constants are initialized further down and reading them while this map
 * is built would throw. `startAnswer` can be named directly because function declarations are
 * hoisted.
 */
const TOPICS: ReadonlyMap<string, Topic> = new Map<string, Topic>([
  [
    'start',
    {
      gloss:
        'mit kind (document | overview | tool | showpiece — vor jeder neuen Seite: Seitenart, Handschrift, Handwerksregeln, Bauplan, Grundgerüst)',
      answer: startAnswer,
    },
  ],
  [
    'template',
    { gloss: '(Grundgerüst mit Markern)', answer: () => blocks(TEMPLATE_INTRODUCTION, kitTemplate()) },
  ],
  [
    'components',
    {
      gloss: '(Markup jedes Kit-Bausteins)',
      // The notes come before the guide because they state where Norvd deviates from it.
      answer: () => blocks(NORV_PREFACE, guide(kitPath('references', 'components.md'))),
    },
  ],
  [
    'design',
    {
      gloss: '(Seitenaufbau, welcher Baustein wofür, Diagramme, Formulare, Blueprints)',
      answer: () => blocks(NORV_PREFACE, guide(kitPath('references', 'design-guide.md'))),
    },
  ],
  [
    'icons',
    {
      gloss: '(eingebaute Icon-Namen)',
      // Spreads the keys into a new array, so sorting leaves the kit's shared map untouched.
      answer: () =>
        `Icons mit eingebautem SVG (andere Lucide-Namen zeigt das Kit-Skript nur, soweit es sie kennt):\n${[...loadKit().icons.keys()].sort().join(', ')}`,
    },
  ],
  [
    'live',
    {
      gloss: '(Live-Artefakte: Schema, window.norv, artifact_data, Aktionen, Trigger, Team)',
      answer: () => blocks(LIVE_GUIDE, NORV_PREFACE),
    },
  ],
]);

/** The tool with which agents look up how to build a page. The guides are read at each call. */
export function kitTool(): McpToolDef {
  // Each topic becomes its quoted name and its gloss, for example `"icons" (eingebaute
  // Icon-Namen)`, joined by commas.
  const glosses = [...TOPICS].map(([name, { gloss }]) => `"${name}" ${gloss}`).join(', ');
  return {
    name: ARTIFACT_KIT_TOOL,
    description: `Nachschlagen für Artefakte: ${glosses}. Nur lesen, ändert nichts.`,
    inputSchema: {
      type: 'object',
      properties: {
        topic: { type: 'string', enum: [...TOPICS.keys()], description: 'Was nachschlagen' },
        kind: {
          type: 'string',
          enum: [...PAGE_KINDS],
          description:
            'Nur bei "start": Seitenart — document (Bericht, Konzept, Plan, Vergleich, Anleitung), overview (Kennzahlen), tool (Tracker, Formular, Live), showpiece (Mockup, Visualisierung)',
        },
      },
      required: ['topic'],
    },
    // An unknown topic gives a normal answer that lists the valid names, so the agent can correct
    // its call. A guide that cannot be read makes the returned promise reject instead.
    handler: async ({ topic: name, kind }) => {
      const asked = textOf(name);
      const topic = TOPICS.get(asked);
      if (topic) return topic.answer(kind);
      return `Unbekanntes Thema „${asked}“ — eins von: ${[...TOPICS.keys()].join(', ')}.`;
    },
  };
}

/**
 * The template for new pages. Its web fonts are needed only when somebody opens the template file itself, because
 * displayed pages get their fonts from the kit.
 */
export function kitTemplate(): string {
  // Also feeds the start and template topics, so agents see the template without its web fonts.
  return withoutWebFonts(guide(kitPath('template.html')));
}

/**
 * Matches `kind` against the fixed list, so only a listed name becomes part of the blueprint's
 * path. For example, "tool" reads `tool.md`, while "Tool" or a missing kind falls back to
 * `document.md`. The general rules come first, then the blueprint, the template and the Norvd
 * notes.
 */
function startAnswer(kind: unknown): string {
  const pageKind = PAGE_KINDS.find((known) => known === kind) ?? 'document';
  return blocks(
    guide(craftPath('craft.md')),
    FONT_PAIR_GUIDE,
    TINT_GUIDE,
    guide(craftPath('blueprints', `${pageKind}.md`)),
    blocks(TEMPLATE_GUIDE, kitTemplate()),
    NORV_PREFACE,
  );
}

/**
 * Trimming removes the newline at the end of the file, so that `blocks` leaves exactly one blank
 * line between texts. Throws if the file cannot be read.
 */
function guide(path: string): string {
  return readFileSync(path, 'utf8').trim();
}

function blocks(...texts: string[]): string {
  return texts.join('\n\n');
}

/**
 * Built once when the module loads, with one line for each entry of FONT_PAIRS, so a new pair
 * appears here without a change to this text.
 */
const FONT_PAIR_GUIDE = [
  '## Schriftpaare (data-fonts am <html>)',
  ...Object.entries(FONT_PAIRS).map(([name, { label }]) => `- data-fonts="${name}": ${label}`),
  'Überschriften h1/h2 nutzen var(--font-display), Text var(--font-sans).',
].join('\n');

const TINT_GUIDE = `## Tönung
\`data-tint\` am <html> und in :root \`--hue\` (0 bis 360) und \`--chroma\` (0 bis 1) tönen Hintergrund, Grautöne, Linien, Akzent und --chart-1 bis --chart-5, in Hell und in Dunkel. Eigene Tokens der Seite, die danach gesetzt sind, überschreiben einzelne Werte und brauchen dann selbst einen Dunkelwert.`;

/**
 * Used only in the start answer, after the guides on fonts and tint that explain the two
 * attributes. The markers matter because `usesKit` recognizes a page by them: a page that has lost
 * both gets no kit.
 */
const TEMPLATE_GUIDE = `## Grundgerüst
Übernimm es vollständig, ergänze am <html> \`data-tint\` und \`data-fonts\`, ersetze Titel und Inhalt und lass beide Marker stehen. Der Knopf für das Farbschema darf wegfallen.`;

/**
 * Used only by the template topic, where no other guide comes first. It ends with a colon because
 * the template follows directly.
 */
const TEMPLATE_INTRODUCTION =
  'Grundgerüst (vollständig übernehmen, Titel und Inhalt ersetzen, beide Marker stehen lassen: norvd setzt dort das Kit ein, ein Build-Befehl ist nicht nötig; der Knopf für das Farbschema darf wegfallen, denn Hell und Dunkel folgen dem System, bei Live-Artefakten der App):';

/**
 * Shared by the start, components, design and live topics, so a change here reaches all four
 * answers.
 */
const NORV_PREFACE = `<norv_notes>
In Norvd gilt zusätzlich bzw. abweichend:
- Schreib ein vollständiges HTML-Dokument ab dem Dokumenttyp, mit den Markern des Grundgerüsts. Norvd setzt das Kit ein, wenn die Seite gezeigt wird. Es gibt kein Build-Skript und keine Beispielsammlung (der Ordner examples des Kits existiert hier nicht).
- Eingebautes SVG haben nur die Namen aus topic "icons", nicht jeder Lucide-Name.
- Inhalte sind echt: aus deiner Arbeit oder aus den Datensätzen, nie Beispieldaten.
- Live-Artefakte schreiben keine Zahlen ins HTML. Sie zeigen erst einen Lade- oder Leerzustand und füllen ihn mit norv.subscribe (Werte als Text setzen, nie als Markup), speichern mit await norv.set und bestätigen das mit einem Toast. Diagramme aktualisierst du mit tessel.chart.update. In einer .data-table ersetzt du nur die Zeilen im tbody und rufst dann tessel.init mit ihrem Elternelement auf: Suche, Sortierung und Seite bleiben. Baust du sie ganz neu, springt sie bei jeder Änderung zurück, und der nächste Klick trifft eine andere Zeile.
- Downloads und Formulare sind erlaubt (submit mit preventDefault abfangen). Bestätigungen bleiben ein Dialog mit role="alertdialog", nie confirm().
</norv_notes>`;
