import { mailArguments } from '@norv/shared/approvals/mail-arguments';
import { fields } from '@norv/shared/json';
import { lazily } from '@norv/shared/lazily';
import { cut } from '@norv/shared/text';
import { callTitle } from '#services/approval/policy/call-title.ts';
import { doubtOfName, mailPreview } from '#services/approval/policy/connector.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { fieldsPreview } from '#services/approval/policy/text.ts';
import { catalogApp, logoForConnection } from '../catalog/index.ts';
import { catalogEffect, pinnedEffect } from '../tools/classification.ts';
import { callEffect } from './effect.ts';
import { amountUnit, safeSchema } from './schema.ts';
import type { VisibleTool } from './visibility.ts';

/**
 * The most characters of a tool's title on a card. The server chooses the title, and a long one would push the input
 * out of view.
 */
const TOOL_TITLE_MAX = 120;

/**
 * Classifies one call for the approval policy. The card's title describes `subject`: the input, or the appointment for
 * which the input has only an id. `about` names what other ids in the input stand for.
 */
export function classifyCall(tool: VisibleTool, input: unknown, subject = input, about = ''): Classification {
  const { connectionName, account, name } = tool;
  const effect = callEffect(tool, input);
  // The doubt about a tool's changes remains if the call also writes to people.
  const judged = effect === 'communicate' ? tool.effect : effect;
  const also = effect === judged ? {} : { isAlsoChange: true };
  const definition = catalogApp(tool.appId);
  const logo = logoForConnection(definition, connectionName, tool.url);
  const app = { name: connectionName, logo, account };
  // The catalogue has a rule for each tool of a local app, also for tools that change many kinds of things.
  const isOpenChange = judged === 'modify-external' && pinnedEffect(definition, name) !== null;
  const isCertain =
    tool.effectManual === 1 ||
    judged !== tool.effect ||
    (catalogEffect(definition, name) !== null && !isOpenChange);
  const doubt = isCertain ? {} : doubtOfName(name, judged, definition !== null);
  const sender =
    account && !connectionName.includes(account) ? `${connectionName} (${account})` : connectionName;

  const schema = lazily(() => safeSchema(tool.inputSchema));
  // The mail rules get the name without the account: an address at a mail provider would make any app a mail app.
  const mail = effect === 'communicate' ? mailPreview(connectionName, name, input) : null;
  if (mail?.preview.kind === 'mail') {
    const subjectIn = (members: unknown) => mailArguments(Object.keys(fields(members)), 'subject')[0];
    const missingSubject = subjectIn(input) ? undefined : subjectIn(schema().properties);
    return {
      effect,
      ...also,
      app,
      title: `${mail.title} — ${sender}`,
      preview: { ...mail.preview, account: sender, ...(missingSubject && { missingSubject }) },
      ...(doubt.unknownTool && { unknownTool: true }),
    };
  }
  const unitOf = (argument: string) => amountUnit(schema(), argument, tool.description);
  // The beginning of an appointment in Norvd's own calendar app.
  const known = definition?.transport.type === 'internal' ? 'start' : undefined;
  return {
    effect,
    ...also,
    app,
    title: callTitle(subject, `${sender}: ${cut(tool.title || name, TOOL_TITLE_MAX)}`, { unitOf, known }),
    preview: fieldsPreview(input, unitOf),
    ...(about && { about }),
    ...doubt,
    ...(isOpenChange && { unknownTool: undefined }),
  };
}
