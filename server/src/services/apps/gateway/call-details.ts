/**
 * Reads details for approval cards that a call names only by an id or a path: the files of a mail, the mail that it
 * answers, and the appointment that is changed or deleted.
 */

import { type Fields, fields, listOf, parseJson } from '@norv/shared/json';
import { mailFiles, type PlannedFile, withMailFiles } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { asText } from '#services/text.ts';
import { catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import type { GatewayContext } from './types.ts';
import type { VisibleTool } from './visibility.ts';

const READ_TIMEOUT_MS = 10_000;
/** Stands on the card when the subject of the answered mail can't be read. */
const EARLIER_MAIL = 'eine frühere Mail';
const LIST_EVENTS = 'calendar_list_events';
const OLDER_ATTACHED = 'Zu einem Anhang gibt es eine neuere Datei.';

/**
 * Adds the details of a mail. One with an older file always needs a card, even if mails are allowed for good: the agent
 * often doesn't know of the newer one, and the customer would get the wrong invoice without anybody's knowledge.
 */
export async function withMailDetails(
  apps: Apps,
  tool: VisibleTool,
  input: Fields,
  classification: Classification,
  files: readonly PlannedFile[],
  context: GatewayContext,
  signal: AbortSignal,
): Promise<Classification> {
  const preview = withMailFiles(classification.preview, files);
  const isOlder = mailFiles(files).some(({ newer }) => newer);
  const judged = isOlder ? { ...classification, alwaysAsk: OLDER_ATTACHED, onceOnly: true } : classification;
  const answered = asText(input.message_id);
  if (preview.kind !== 'mail' || !preview.inReplyTo || !isBuiltIn(tool) || !answered) {
    return { ...judged, preview };
  }
  const mail = await read(apps, tool, 'gmail_read', { message_id: answered }, context, signal);
  const inReplyTo = asText(mail.subject).trim() || EARLIER_MAIL;
  return { ...judged, preview: { ...preview, inReplyTo } };
}

/**
 * Returns the title and time of the appointment that a call changes or deletes, because the call has only its id, and
 * what would change. The title says whether that is a whole series. Null for other calls, and if the appointment can't
 * be read.
 */
export async function eventOf(
  apps: Apps,
  tool: VisibleTool,
  { event_id, calendar_id, summary: newTitle, start: newStart, ...changes }: Fields,
  context: GatewayContext,
  signal: AbortSignal,
): Promise<Fields | null> {
  if (!asText(event_id) || !isBuiltIn(tool) || tool.name === LIST_EVENTS) return null;
  const call = { event_id, ...(calendar_id !== undefined && { calendar_id }) };
  const { events } = await read(apps, tool, LIST_EVENTS, call, context, signal);
  const { summary, start, series } = fields(listOf(events)[0]);
  if (!start) return null;
  return {
    summary: series ? `${summary} (${series})` : summary,
    start: newStart ?? start,
    ...(newStart !== undefined && { bisher: start }),
    'neuer Titel': newTitle,
    ...changes,
  };
}

function isBuiltIn({ appId }: VisibleTool): boolean {
  return catalogApp(appId)?.transport.type === 'internal';
}

/** Calls a reading tool of the same connection, and returns its answer. Empty if the tool fails. */
async function read(
  { pool }: Apps,
  { connectionId }: VisibleTool,
  name: string,
  input: Fields,
  { agentId, runId, taskId }: GatewayContext,
  signal: AbortSignal,
): Promise<Fields> {
  try {
    const { result } = await pool.invokeTool(
      { connectionId, name },
      input,
      { agentId, runId, taskId },
      { signal, timeoutMs: READ_TIMEOUT_MS },
    );
    const text = result.isError ? undefined : result.content.find(({ type }) => type === 'text')?.text;
    return fields(parseJson(asText(text)));
  } catch {
    return {};
  }
}
