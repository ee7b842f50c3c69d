/** One call of a gateway tool. Every refusal and failure reaches the agent as an error result with its sentence. */
import { reachesOutside } from '@norv/shared/approvals/effects';
import { errorText, UNKNOWN_OUTCOME } from '@norv/shared/errors';
import { type Fields, fields } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import { memberOf } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import type { McpResult } from '#base/mcp/tool.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';
import { withNewerPlaces } from '#services/approval/policy/planned-files.ts';
import { builtinServerOf } from '../builtin/index.ts';
import { abortedError, McpError, NotReached } from '../client/errors.ts';
import { signInWords } from '../connections/sign-in.ts';
import type { Apps } from '../index.ts';
import { SignInRequired } from '../oauth/errors.ts';
import { keyRefusal } from '../tools/key-check.ts';
import { planAttachments, withAttachments } from './attachments.ts';
import { eventOf, withMailDetails } from './call-details.ts';
import { classifyCall } from './classification.ts';
import { withNewListing } from './missing-tool.ts';
import { errorResult, truncateResult } from './result.ts';
import { safeSchema, unknownFields, urlFields } from './schema.ts';
import type { GatewayAfter, GatewayCheck, GatewayContext } from './types.ts';
import { embedFiles, mayNameFile, planFiles, withFiles } from './url-files.ts';
import { gatewayTarget, type VisibleTool } from './visibility.ts';

/** The values that the caller passed for one run. */
export interface GatewayRun {
  context: GatewayContext;
  check: GatewayCheck;
  after?: GatewayAfter;
}

const NOT_ENABLED = 'Dieses Werkzeug ist nicht (mehr) freigeschaltet.';
/** Only approved calls go on after a new sign-in. Agents would otherwise promise it for all of them. */
const NOT_REPEATED =
  'Nach der Anmeldung geschieht das nicht von selbst: Versprich es nicht, sondern sag dazu, dass man dir dann noch einmal schreiben muss.';
const AUDIT_ERROR_MAX = 200;

export async function callTool(
  apps: Apps,
  run: GatewayRun,
  gatewayName: string,
  args: unknown,
  signal: AbortSignal,
): Promise<McpResult> {
  const { context, check } = run;
  const { urlFile } = context;
  const tool = await knownAccount(apps, context, gatewayName);
  if (!tool) return errorResult(NOT_ENABLED);

  const input = fields(args);
  const unknown = unknownToBuiltin(tool, input);
  if (unknown) return errorResult(unknown);
  const urlFieldNames = urlFields(safeSchema(tool.inputSchema));
  const hasAttachments = Array.isArray(input.attachments) && input.attachments.length > 0;
  if (hasAttachments || mayNameFile(input, urlFieldNames)) await context.syncFiles?.();
  const planned = urlFile ? planFiles(input, urlFieldNames, urlFile) : { files: [] };
  if ('error' in planned) return errorResult(planned.error);
  const attached = planAttachments(tool, input, context);
  if ('error' in attached) return errorResult(attached.error);
  const sent = [...planned.files, ...attached.files];
  const files = context.withNewer?.(sent, input) ?? sent;
  const urlFiles = files.slice(0, planned.files.length);
  const event = await eventOf(apps, tool, input, context, signal);
  const classification = await withMailDetails(
    apps,
    tool,
    input,
    classifyCall(tool, input, event ?? input, event ? '' : apps.names.describe(tool, context, input)),
    files,
    context,
    signal,
  );

  const verdict = await check({
    tool: APPS_PREFIX + gatewayName,
    input,
    classification,
    rule: tool.rule,
    signal,
    ...(files.length > 0 && { files }),
    // The card of a mail lists its attachments, so they need no card of their own.
    ...(urlFiles.length > 0 && {
      classification: withFiles(classification, tool.connectionName, input, urlFiles),
    }),
  });
  // The newer file may have appeared while the card waited.
  if (!verdict.allowed)
    return errorResult(withNewerPlaces(verdict.message, context.withNewer?.(sent, input)));
  context.outcome?.('skipped');
  // Check the tool again, because a card may be open for hours. Meanwhile the agent may have lost the tool, or the
  // connection may have been deleted and created again.
  if (gatewayTarget(apps, context, gatewayName)?.id !== tool.id) return errorResult(NOT_ENABLED);

  const mail = withAttachments(tool, fields(verdict.input ?? input), context, verdict.files);
  if ('error' in mail) return errorResult(mail.error);
  const embedded = urlFile
    ? embedFiles(mail.input, urlFieldNames, verdict.files, urlFile)
    : { input: mail.input, names: [] };
  if ('error' in embedded) return errorResult(embedded.error);
  for (const name of embedded.names) {
    context.step?.(`${tool.connectionName}: Datei ${name} als Daten übergeben (data:-URL)`);
  }
  const result = await send(apps, run, tool, embedded.input, classification.effect, signal);
  const answer = truncateResult(await withNewListing(apps, tool, result));
  apps.names.learn(tool, context, mail.input, answer, classification.effect !== 'read');
  return answer;
}

/**
 * Why a built-in tool can't do what the call says. The tool would ignore a field that it doesn't know, such as "bcc",
 * although the card shows it.
 */
function unknownToBuiltin({ appId, name }: VisibleTool, input: Fields): string | null {
  const tool = builtinServerOf(appId)?.tools.find((one) => one.name === name);
  return tool ? unknownFields(fields(tool.inputSchema), input) : null;
}

/** The tool, after the account of a new sign-in was looked up. Its card and its permissions are for this account only. */
async function knownAccount(
  apps: Apps,
  viewer: GatewayContext,
  gatewayName: string,
): Promise<VisibleTool | null> {
  const tool = gatewayTarget(apps, viewer, gatewayName);
  if (!tool || tool.account) return tool;
  const lookup = apps.accountLookups.get(tool.connectionId);
  if (!lookup && apps.accountAttempted.has(tool.connectionId)) return tool;
  apps.accountAttempted.add(tool.connectionId);
  await (lookup ?? apps.resolveAccount(tool.connectionId));
  return gatewayTarget(apps, viewer, gatewayName);
}

/**
 * Sends the call. People read the connection's health on the page of apps, so an access that has ended is noted there at
 * once, and so is one that works.
 *
 * When the run is stopped, only reading calls are cancelled. A server does not answer a cancelled call, so nobody would
 * learn whether a mail went out.
 */
async function send(
  apps: Apps,
  { context, after }: GatewayRun,
  tool: VisibleTool,
  input: Fields,
  effect: Effect,
  signal: AbortSignal,
): Promise<McpResult> {
  const { agentId, runId, taskId, syncFiles } = context;
  const { connectionName: name, slug } = tool;
  // A full disk must not turn a sent call into an error, because the agent would repeat the call.
  const audit = (error?: string | true) =>
    skipDuringOutage(() =>
      apps.store.audit(agentId, 'app.call', taskId, { app: slug, tool: tool.name, error }),
    );

  let isUnknown = false;
  let isSent = false;
  const onSend = () => {
    if (signal.aborted) throw abortedError();
    isUnknown = true;
    isSent = true;
    context.outcome?.('unknown');
  };
  const options = reachesOutside(effect) ? { onSend } : { signal };
  let result: McpResult;
  try {
    ({ result } = await apps.pool.invokeTool(tool, input, { agentId, runId, taskId }, options));
  } catch (error) {
    if (isUnknown && isRefusal(error)) {
      isUnknown = false;
      context.outcome?.('failed');
    }
    const message = apps.scrub(tool.connectionId, errorText(error));
    audit(cut(message, AUDIT_ERROR_MAX));
    const refusal = error instanceof McpError && keyRefusal(error);
    if (refusal) skipDuringOutage(() => apps.health(tool.connectionId, 'error', refusal));
    if (error instanceof SignInRequired) {
      // The approval waits until the connection no longer says this.
      skipDuringOutage(() => apps.health(tool.connectionId, 'sign_in_required', message));
      const kept = signal.aborted ? null : context.giveBack?.('after-sign-in');
      const later = kept ?? NOT_REPEATED;
      const { who, tellThem } = signInWords(tool, context.principal);
      return errorResult(
        `${name}: Die Anmeldung ist abgelaufen. ${who} muss sich unter Werkzeuge → Apps → ${name} neu anmelden. Sag ${tellThem} und versuch es nicht erneut. ${later}`,
      );
    }
    const isNotSent = error instanceof NotReached || (reachesOutside(effect) && !isSent);
    const kept = isNotSent && !signal.aborted ? context.giveBack?.('now') : null;
    const note = kept ?? (isUnknown ? UNKNOWN_OUTCOME : '');
    return errorResult(`Fehler bei ${name}: ${message}${note && `\n${note}`}`);
  }
  context.outcome?.(result.isError ? 'failed' : 'done');
  audit(result.isError || undefined);
  const health = apps.rows.find(tool.connectionId)?.health;
  const refusal = keyRefusal(result);
  if (refusal) {
    skipDuringOutage(() => apps.health(tool.connectionId, 'error', refusal));
  } else if (!result.isError && (health === 'error' || health === 'unchecked')) {
    skipDuringOutage(() => apps.health(tool.connectionId, 'ok', null));
  }

  if (!after || signal.aborted) return result;
  try {
    const shown = await after(result, {
      app: name,
      fetch: memberOf(tool.userId) ? apps.memberFetch : fetch,
    });
    // The result now names copies of its media in the run's folder.
    if (shown !== result) await syncFiles?.();
    return shown;
  } catch (error) {
    console.warn('[norvd] Gateway-Nachbearbeitung', slug, errorText(error));
    return result;
  }
}

/** The codes with which a server that passes calls on says that it got no answer: the connection or the time ended. */
const NO_ANSWER = [-32000, -32001];

/** Whether the app has refused the call. After any other failure, it may have carried it out nevertheless. */
function isRefusal(error: unknown): boolean {
  if (error instanceof SignInRequired || error instanceof NotReached) return true;
  if (!(error instanceof McpError) || error.code === undefined) return false;
  return error.code < 500 && !NO_ANSWER.includes(error.code);
}
