/** The sentences that tell an agent what its save has changed and what to do next. */

import type { Artifact } from '@norv/shared/records/artifact';
import { SEALED_SCRIPT_HOST } from '@norv/shared/sandbox';
import { joinNames } from '@norv/shared/text';
import { checkArtifact, findingsText } from '../check/index.ts';
import { unknownKitIcons } from '../kit/index.ts';
import type { SaveResult } from '../types.ts';

const ISO_DATE = /\b\d{4}-\d\d-\d\d/;

export const CLOSING =
  ' Der Nutzer sieht es als Karte im Chat. Wiederhole den Inhalt nicht im Text — ein kurzer Satz dazu reicht.';

export function savedText({ artifact, created }: SaveResult): string {
  const { title, kind, id, version } = artifact;
  const what = kind === 'html' ? 'HTML-Seite' : 'Markdown-Dokument';
  return `${created ? 'Angelegt' : 'Überarbeitet'}: „${title}“ (${what}, id ${id}, Version ${version}).`;
}

/** The answer to a save that wrote no new version. `live` is the value from the call. */
export function unchangedText({ artifact, wasLive }: SaveResult, live: boolean | undefined): string {
  const { title, id, version } = artifact;
  if (live === false) {
    const state = wasLive ? 'wieder eine gewöhnliche Seite' : 'keine Live-Seite';
    return `„${title}“ ist ${state} (id ${id}, Version ${version}).`;
  }
  if (live && !wasLive && artifact.live) return `„${title}“ ist wieder live (id ${id}).`;
  return `„${title}“ ist unverändert (Version ${version}, id ${id}).`;
}

/** Information for the answer about a live page that is not in the page's schema. */
export interface LiveFacts {
  /** Names for which the page asks although the schema has no such datasets. */
  unknown: readonly string[];
  /** Datasets that have never been written, and that no source fills. */
  empty: readonly string[];
  /** Datasets to which people may still write, although the new schema does not say so. */
  keptWritable: readonly string[];
  /** Triggers that the new schema no longer has. */
  lostTriggers: readonly string[];
  /** Datasets whose app source must still be confirmed by a person. */
  waiting: readonly string[];
  /** Sample answers of the sources. Null if no source was tried. */
  samples: readonly string[] | null;
  /** The sentence about entries that a person must still keep or delete. Empty if there are none. */
  held: string;
  /** The sentence about entries and calls of the webhook that are not on the page. Empty if there are none. */
  unseen: string;
  /** Datasets that visitors of the page's read-only links cannot see yet. */
  unshared: readonly string[];
  /** Triggers that wake nobody before a person has approved them. */
  unapproved: readonly string[];
  /** Triggers that a person has paused, also under a former name. */
  paused: readonly string[];
  /** For a new page: the other pages of the agent and of the chat that have a webhook or a read-only link. */
  connected: readonly Artifact[];
}

export function liveHint({ schema }: Artifact, facts: LiveFacts): string {
  const { unknown, empty, keptWritable, lostTriggers, waiting, samples, held, unseen, unshared } = facts;
  const { unapproved, paused } = facts;
  if (!schema) return '';
  const connected = facts.connected.map(({ id, title }) => `„${title}“ (id ${id})`);
  return [
    ` Live mit Datensätzen ${Object.keys(schema.datasets).join(', ')}.`,
    unknown.length > 0 &&
      ` Im schema fehlt ${quoted(unknown)}: Dort bleibt die Seite leer, und niemand kann etwas eintragen. Nimm in der Seite die Namen aus dem schema, oder ergänze es.`,
    // An agent that fills a dataset again would replace a stock or a price that has changed since.
    empty.length > 0 &&
      ` Noch leer: ${quoted(empty)} — schreib jetzt mit \`artifact_data\` hinein, was du schon weißt.`,
    keptWritableHint(keptWritable),
    lostTriggers.length > 0 &&
      ` Diese Trigger gibt es nicht mehr: ${quoted(lostTriggers)}. War das nicht gewollt, dann speichere das schema noch einmal mit ihnen.`,
    waitingHint(waiting, samples),
    datedHint(waiting.filter((name) => ISO_DATE.test(JSON.stringify(schema.datasets[name]?.source)))),
    held && ` Dem Nutzer steht im Chat: ${held} Bis dahin kann dort niemand schreiben.`,
    unseen && ` ${unseen}`,
    unshared.length > 0 &&
      ` Die Seite ist mit einem Nur-lesen-Link geteilt, und dessen Besucher sehen ${quoted(unshared)} noch nicht. Das gibt nur der Nutzer frei, mit „Mit teilen“ über der Seite — sag ihm das.`,
    unapproved.length > 0 &&
      ` Noch nicht aktiv: Trigger ${quoted(unapproved)} — weckt erst, wenn der Nutzer ihn unter „Live“ über der Seite einschaltet. Sag ihm das.`,
    paused.length > 0 &&
      ` Pausiert: Trigger ${quoted(paused)} — einschalten kann das nur der Nutzer, unter „Live“ über der Seite.`,
    connected.length > 0 &&
      ` Nur an ${joinNames(connected)} hängt ein Webhook oder Nur-lesen-Link. Soll die neue Seite eine davon ersetzen, dann bau stattdessen diese um, oder bitte ihren Pfleger mit \`artifact_ask\` darum: Hier kommt sonst keine Bestellung an.`,
  ]
    .filter(Boolean)
    .join('');
}

function keptWritableHint(names: readonly string[]): string {
  if (names.length === 0) return '';
  const stay = names.length === 1 ? 'bleibt' : 'bleiben';
  return ` ${quoted(names)} ${stay} writable "user" wie bisher (der Nutzer/die Seite schreibt dort); nur writable "agent" hebt das auf.`;
}

function waitingHint(names: readonly string[], samples: readonly string[] | null): string {
  if (names.length === 0) return '';
  return [
    ` App-Quelle ${quoted(names)}: wartet auf die Bestätigung des Nutzers im Viewer (er sieht Verbindung, Werkzeug, Eingabe, Takt und die Seitenfassung — jede neue Fassung braucht eine neue Bestätigung); danach ruft Norvd sie selbst ab — nicht selbst befüllen, nicht dich wecken lassen.`,
    ` Die Seite formt den Wert selbst (norv.subscribe) und läuft versiegelt: keine Bilder, Schriften oder Skripte von außen (Skripte höchstens von ${SEALED_SCRIPT_HOST}), alles inline.`,
    samplesHint(samples),
  ].join('');
}

/**
 * Warns the agent of a fixed date in a source's query. The source asks for the same date forever, so a page of
 * appointments would soon show none.
 */
function datedHint(names: readonly string[]): string {
  if (names.length === 0) return '';
  return ` In der Eingabe von ${quoted(names)} steht ein festes Datum. Nach einiger Zeit fehlen der Seite deshalb neue Einträge. Lass den Anfang weg, wenn das Werkzeug dann ab heute liest, und setz ein Ende Jahre voraus. Geht das nicht, sag dem Nutzer, wann Einträge fehlen werden, und versprich mit \`commit\`, die Eingabe vorher zu erneuern; er bestätigt sie dann neu.`;
}

function samplesHint(samples: readonly string[] | null): string {
  if (!samples) return ' Ein Muster der Werte siehst du nach der Bestätigung mit `artifact` read: true.';
  return samples.length > 0 ? `\n${samples.join('\n')}\n` : '';
}

function quoted(names: readonly string[]): string {
  return names.map((name) => `„${name}“`).join(', ');
}

/** Returns the unknown icons in the source and the violations of the design rules as text. */
export function sourceFindings(source: string): string {
  const findings = withoutErrors(() => findingsText(checkArtifact(source)));
  // End with a line break, which separates the findings from the next sentence.
  return withoutErrors(() => iconHint(source)) + (findings && `${findings}\n`);
}

function iconHint(source: string): string {
  const names = unknownKitIcons(source);
  if (names.length === 0) return '';
  return ` Icons ohne eingebautes SVG: ${names.join(', ')} — nimm Namen aus \`artifact_kit\` mit topic "icons".`;
}

/**
 * Runs a check and ignores its errors. The page has already been saved, and a failed check must not look like a
 * failed save.
 */
function withoutErrors(check: () => string): string {
  try {
    return check();
  } catch (error) {
    console.warn('[norvd] Prüfung eines Artefakts gescheitert', error);
    return '';
  }
}
