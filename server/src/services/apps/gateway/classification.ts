import { cut } from '@norv/shared/text';
import { connectorDoubt, mailPreview } from '#services/approval/policy/connector.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { fieldsPreview } from '#services/approval/policy/text.ts';
import { catalogApp, logoForConnection } from '../catalog/index.ts';
import { catalogEffect, pinnedEffect } from '../tools/classification.ts';
import { callEffect } from './effect.ts';
import type { VisibleTool } from './visibility.ts';

/**
 * The most characters of a tool's title on a card. The server chooses the title, and a long one would push the input
 * out of view.
 */
const TOOL_TITLE_MAX = 120;

/** Classifies one call for the approval policy. The card reads the app's name from the beginning of the title. */
export function classifyCall(tool: VisibleTool, input: unknown): Classification {
  const { connectionName, account, name } = tool;
  const effect = callEffect(tool, input);
  const definition = catalogApp(tool.appId);
  const app = { name: connectionName, logo: logoForConnection(definition, connectionName, tool.url) };
  const sender =
    account && !connectionName.includes(account) ? `${connectionName} (${account})` : connectionName;

  // The mail rules get the name without the account: an address at a mail provider would make any app a mail app.
  const mail = effect === 'communicate' ? mailPreview(connectionName, name, input) : null;
  if (mail?.preview.kind === 'mail') {
    return { effect, app, title: `${sender}: ${mail.title}`, preview: { ...mail.preview, account: sender } };
  }
  // The catalogue has a rule for each tool of a local app, also for tools that change many kinds of things.
  const isOpenChange = effect === 'modify-external' && pinnedEffect(definition, name) !== null;
  const isCertain = effect !== tool.effect || (catalogEffect(definition, name) !== null && !isOpenChange);
  const doubt = isCertain ? {} : connectorDoubt(connectionName, name, effect);
  return {
    effect,
    app,
    title: `${sender}: ${cut(tool.title || name, TOOL_TITLE_MAX)}`,
    preview: fieldsPreview(input),
    ...doubt,
    // The catalogue knows a local app's tool, and a person knows one whose effect they have set.
    ...((isOpenChange || tool.effectManual === 1) && { unknownTool: undefined }),
  };
}
