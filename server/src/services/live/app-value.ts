import { parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { cut } from '@norv/shared/text';
import { pathValue } from './conditions.ts';
import { jsonText } from './text.ts';

/** Replaces app data in prompts of agents that may not read the data. */
export const APP_HIDDEN = '(App-Daten — für dich nicht freigeschaltet)';

const ERROR_TEXT_MAX_CHARS = 8192;

/** The parts of a tool's answer that are used here. */
export interface ToolAnswer {
  structuredContent?: unknown;
  content?: readonly { type: string; text?: unknown }[];
}

export type AppValue =
  { ok: true; value: unknown; raw: unknown } | { ok: false; error: string; raw?: unknown };

/** Extracts a dataset's value from a tool's answer. The caller handles answers that report an error. */
export function appValue(answer: ToolAnswer, pick: string | null | undefined): AppValue {
  const structured = answer.structuredContent ?? undefined;
  const text = structured === undefined ? textParts(answer).join('\n') : jsonText(structured);
  const bytes = Buffer.byteLength(text);
  if (bytes > LIVE_LIMITS.appRawBytes) {
    return {
      ok: false,
      error: `Antwort zu groß (${kilobytes(bytes)} kB) — das Werkzeug mit engerer Eingabe abfragen.`,
    };
  }

  const raw = structured ?? (/^\s*[[{]/.test(text) ? (parseJson(text) ?? text) : text);
  const value = pick ? pathValue(raw, pick) : raw;
  if (pick && value === undefined) {
    return { ok: false, error: `pick „${pick}“ trifft in der Antwort nichts.`, raw };
  }
  const valueBytes = Buffer.byteLength(jsonText(value));
  if (valueBytes > LIVE_LIMITS.datasetBytes) {
    const max = LIVE_LIMITS.datasetBytes / 1_000_000;
    return {
      ok: false,
      error:
        `Antwort zu groß für den Datensatz (${kilobytes(valueBytes)} kB, max. ${max} MB) — mit pick nur den nötigen ` +
        'Teil nehmen.',
      raw,
    };
  }
  return { ok: true, value: value ?? null, raw };
}

/** Returns the texts of an answer, for error messages. */
export function resultText(answer: ToolAnswer): string {
  return cut(textParts(answer).join(' '), ERROR_TEXT_MAX_CHARS) || '(ohne Text)';
}

function textParts({ content = [] }: ToolAnswer): string[] {
  return content.flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []));
}

const kilobytes = (bytes: number): number => Math.round(bytes / 1000);
