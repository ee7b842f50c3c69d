/** Adds to the card of a mail what the call alone does not tell: its files, and the mail that it answers. */

import { type Fields, fields, parseJson } from '@norv/shared/json';
import { type PlannedFile, withMailFiles } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { asText } from '#services/text.ts';
import { catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import type { GatewayContext } from './types.ts';
import type { VisibleTool } from './visibility.ts';

const READ_TIMEOUT_MS = 10_000;
/** Stands on the card when the subject of the answered mail can't be read. */
const EARLIER_MAIL = 'eine frühere Mail';

/**
 * Merges the files first, so both ways out carry them, then swaps `inReplyTo` for the subject of
 * the answered mail. This needs a built-in app, since the lookup calls `gmail_read` by its fixed
 * name; otherwise the preview keeps the `inReplyTo` it had.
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
  const answered = asText(input.message_id);
  const isBuiltIn = catalogApp(tool.appId)?.transport.type === 'internal';
  if (preview.kind !== 'mail' || !preview.inReplyTo || !isBuiltIn || !answered) {
    return { ...classification, preview };
  }
  // `||` also catches an empty subject, not only the null of a failed read.
  const inReplyTo = (await subjectOf(apps, tool, answered, context, signal)) || EARLIER_MAIL;
  return { ...classification, preview: { ...preview, inReplyTo } };
}

/**
 * Asks the pool directly, over the mail's own connection. Resolves to null when the read throws,
 * so a failed or slow read costs the card only its subject.
 */
async function subjectOf(
  { pool }: Apps,
  { connectionId }: VisibleTool,
  messageId: string,
  { agentId, runId, taskId }: GatewayContext,
  signal: AbortSignal,
): Promise<string | null> {
  try {
    const { result } = await pool.invokeTool(
      { connectionId, name: 'gmail_read' },
      { message_id: messageId },
      { agentId, runId, taskId },
      { signal, timeoutMs: READ_TIMEOUT_MS },
    );
    // An error result may carry text as well, which must not be parsed as a mail.
    const text = result.isError ? undefined : result.content.find(({ type }) => type === 'text')?.text;
    return asText(fields(parseJson(asText(text))).subject).trim();
  } catch {
    return null;
  }
}
