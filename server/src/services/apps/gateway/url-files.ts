/**
 * Sends files of a run's folder to tools that take files only as URLs. Before the approval each path is resolved to
 * a file with its hash, which forces a card. After the approval, only a file with the approved content becomes a data
 * URL.
 */

import { RISK_FILE } from '@norv/shared/approvals/risk';
import { sizeText } from '@norv/shared/format';
import type { Fields } from '@norv/shared/json';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';
import { fileLines, type PlannedFile, type UrlFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { riskLine } from '#services/approval/policy/risk-line.ts';
import { fieldsPreview } from '#services/approval/policy/text.ts';
import { DATA_URL_FILES, DATA_URL_TOTAL_MAX } from '#services/files/media/types.ts';
import type { UrlFileResolver } from './types.ts';

/** Whether a URL field of the input has a value that may be the path of a file. */
export function mayNameFile(input: Fields, urlFields: readonly string[]): boolean {
  return textValues(input, urlFields).some(({ value }) => !/^\s*(?:$|https?:|data:)/i.test(value));
}

/** The files that the input names in its URL fields, possibly none, or why the call is refused. */
export function planFiles(
  input: Fields,
  urlFields: readonly string[],
  resolve: UrlFileResolver,
): { files: PlannedFile[] } | { error: string } {
  const files: PlannedFile[] = [];
  for (const { field, value } of textValues(input, urlFields)) {
    const found = resolve(value);
    if (!found) continue;
    if ('error' in found) return found;
    files.push({ ...found.file, field, value });
    // The server decides how many URL fields there are, so stop reading files once there are too many.
    if (files.length > DATA_URL_FILES) break;
  }
  const error = filesProblem(files);
  return error ? { error } : { files };
}

/** The classification of a call that sends files: it always needs a card, and the approval is never remembered. */
export function withFiles(
  classification: Classification,
  connectionName: string,
  input: Fields,
  files: readonly PlannedFile[],
): Classification {
  const { fields } = classification.preview.kind === 'fields' ? classification.preview : fieldsPreview(input);
  // The usual risk lines of these effects ("Bleibt in Norvd.") would be untrue for a call that sends a file.
  const isHarmless = classification.effect === 'read' || classification.effect === 'internal';
  return {
    ...classification,
    risk: isHarmless ? RISK_FILE : `${RISK_FILE} ${riskLine(APPS_PREFIX, classification)}`,
    alwaysAsk: `${connectionName}: lokale Datei geht an den Dienst`,
    onceOnly: true,
    preview: { kind: 'fields', fields: [...fileLines(files), ...fields] },
  };
}

/** Reads the files again and puts them into the approved input. Refuses a file that the approval did not bind. */
export function embedFiles(
  approvedInput: Fields,
  urlFields: readonly string[],
  boundFiles: readonly PlannedFile[] | null | undefined,
  resolve: UrlFileResolver,
): { input: Fields; names: string[] } | { error: string } {
  let input = approvedInput;
  const embedded: UrlFile[] = [];
  for (const { field, value } of textValues(approvedInput, urlFields)) {
    const found = resolve(value);
    if (!found) continue;
    if ('error' in found) return found;
    const bound = boundFiles?.find((file) => file.field === field && file.value === value);
    if (!bound) {
      return {
        error: `„${value}“: Diese Datei war bei der Freigabe nicht dabei — nichts gesendet. Ruf das Werkzeug noch einmal auf, dann kommt eine Karte dafür.`,
      };
    }
    if (bound.sha256 !== found.file.sha256) {
      return {
        error: `„${value}“: Datei hat sich seit der Freigabe geändert — nichts gesendet. Ruf das Werkzeug noch einmal auf, dann kommt eine neue Karte.`,
      };
    }
    input = {
      ...input,
      [field]: `data:${found.file.mime};base64,${Buffer.from(found.data).toString('base64')}`,
    };
    embedded.push(found.file);
  }
  const error = filesProblem(embedded);
  return error ? { error } : { input, names: embedded.map(({ name }) => name) };
}

function filesProblem(files: readonly UrlFile[]): string | null {
  if (files.length > DATA_URL_FILES)
    return `Höchstens ${DATA_URL_FILES} Dateien je Aufruf — nichts gesendet.`;
  const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
  if (totalBytes <= DATA_URL_TOTAL_MAX) return null;
  return `Die Dateien sind zusammen größer als ${sizeText(DATA_URL_TOTAL_MAX)} — nichts gesendet.`;
}

function textValues(input: Fields, names: readonly string[]): { field: string; value: string }[] {
  return names.flatMap((field) => {
    const value = input[field];
    return typeof value === 'string' ? [{ field, value }] : [];
  });
}
