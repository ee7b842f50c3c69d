/**
 * App tools as the data sources of live artifacts. The daemon calls a source without a run and without a card, so
 * only a purely reading tool that the artifact's agent may use qualifies. Ask again at every use.
 */
import { EFFECT_LABEL } from '@norv/shared/approvals/effects';
import { errorText } from '@norv/shared/errors';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { isUserId } from '@norv/shared/team/people';
import type { McpResult } from '#base/mcp/tool.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { catalogApp } from '../catalog/index.ts';
import { withDeadline } from '../client/deadline.ts';
import { timeoutError } from '../client/errors.ts';
import type { Apps } from '../index.ts';
import { SignInRequired } from '../oauth/errors.ts';
import { pinnedEffect } from '../tools/classification.ts';
import { callEffect } from './effect.ts';
import { safeSchema } from './schema.ts';
import {
  changesReason,
  gatewayTarget,
  hiddenReason,
  isOfOthers,
  toolLabel,
  type Viewer,
  type VisibleTool,
} from './visibility.ts';

/** A tool that may serve as a source right now. */
interface SourceTarget {
  connectionId: string;
  /** The connection's display name. */
  connection: string;
  /** The tool's name at the server. */
  name: string;
  title: string;
  inputSchema: Fields;
  /** The id tells the tool from one with the same name in a connection that was deleted and created again. */
  toolId: string;
  /** Who classified the tool as reading: a person, the server's hint, or the daemon's own rules. */
  classifiedBy: 'human' | 'provider' | 'norv';
}

export interface SourceRequest extends Viewer {
  /** The gateway name, without `mcp__apps__`. */
  tool: string;
  input: Fields;
  timeoutMs: number;
  maxBytes: number;
}

/**
 * The reason is one German sentence. `isPrivate` means that the connection belongs to somebody else, so what it has
 * answered before may no longer be shown either. The reason doesn't tell that.
 */
type Refusal = { ok: false; reason: string; isPrivate?: true };

export type SourceLookup = { ok: true; target: SourceTarget } | Refusal;

export type SourceCall =
  | {
      ok: true;
      result: McpResult;
      target: SourceTarget;
      /** Removes the connection's secrets from a text and cuts it. Show the result's error texts only through this. */
      clean(text: string, max: number): string;
      /** Whether the text contains a secret of the connection. Such an answer must not be stored. */
      leaks(text: string): boolean;
    }
  | Refusal;

const ONLY_READING = 'als Quelle gehen nur lesende Werkzeuge.';

export function sourceTarget(apps: Apps, viewer: Viewer, gatewayName: string): SourceLookup {
  const found = usableTool(apps, viewer, gatewayName);
  return found.ok ? { ok: true, target: toTarget(found.tool) } : found;
}

export async function callSource(apps: Apps, request: SourceRequest): Promise<SourceCall> {
  const { agentId, input, timeoutMs, maxBytes } = request;
  const found = usableTool(apps, request, request.tool);
  if (!found.ok) return found;
  const { tool } = found;
  if (callEffect(tool, input) !== 'read') {
    return { ok: false, reason: `${toolLabel(tool)} verändert mit dieser Eingabe etwas — ${ONLY_READING}` };
  }
  const { connectionId, connectionName: name } = tool;
  const signInExpired: Refusal = {
    ok: false,
    reason: `Die Anmeldung bei ${name} ist abgelaufen — unter Werkzeuge → Apps → ${name} neu anmelden.`,
  };
  if (apps.rows.get(connectionId).health === 'sign_in_required') return signInExpired;

  try {
    // The client's own time limit does not cover connecting, which can take two minutes.
    const errors = { timeout: () => timeoutError(timeoutMs, 'tools/call') };
    const { result, client } = await withDeadline({ timeoutMs }, errors, (signal) =>
      apps.pool.invokeTool(tool, input, { agentId }, { signal, timeoutMs, maxBytes }),
    );
    return {
      ok: true,
      result,
      target: toTarget(tool),
      clean: (text, max) => apps.scrub(connectionId, client.clean(text), max),
      leaks: (text) => client.leaks(text),
    };
  } catch (error) {
    if (!(error instanceof SignInRequired)) {
      return { ok: false, reason: `Fehler bei ${name}: ${apps.scrub(connectionId, errorText(error))}` };
    }
    skipDuringOutage(() => apps.health(connectionId, 'sign_in_required', error.message));
    return signInExpired;
  }
}

function usableTool(
  apps: Apps,
  viewer: Viewer,
  gatewayName: string,
): { ok: true; tool: VisibleTool } | Refusal {
  const tool = gatewayTarget(apps, viewer, gatewayName);
  if (!tool) {
    return {
      ok: false,
      reason: hiddenReason(apps, viewer, gatewayName) ?? unknownToolReason(viewer, gatewayName),
      ...(isOfOthers(apps, viewer.principal, gatewayName) && { isPrivate: true }),
    };
  }
  const reason = unsuitableReason(tool);
  return reason ? { ok: false, reason } : { ok: true, tool };
}

function unknownToolReason({ principal }: Viewer, gatewayName: string): string {
  const round = isUserId(principal)
    ? ''
    : ' (in einer Runde mit weiteren Menschen gelten nur Verbindungen „für alle“)';
  return `Ein Werkzeug „${gatewayName}“ gibt es unter den Verbindungen nicht${round} — Name wie bei mcp__apps__<name>, ohne „mcp__apps__“. Die Konnektoren des Claude-Kontos gehen nicht als Quelle; der Nutzer richtet die Verbindung stattdessen in Norvd unter Werkzeuge → Apps ein.`;
}

function unsuitableReason(tool: VisibleTool): string | null {
  const { risk, effect, rule } = tool;
  const label = toolLabel(tool);
  if (risk !== 'read') return changesReason(tool);
  if (effect === 'internal') return `${label} ist als „Intern“ eingestuft (erzeugt etwas) — ${ONLY_READING}`;
  if (effect !== 'read')
    return `${label} hat die Wirkung „${EFFECT_LABEL[effect] ?? effect}“ — ${ONLY_READING}`;
  if (rule === 'default' || rule === 'allow') return null;
  return `Für ${label} gilt „immer fragen“ — eine Quelle läuft ohne Rückfrage, darum nicht.`;
}

function toTarget(tool: VisibleTool): SourceTarget {
  const hasHint =
    fields(parseJson(tool.annotations)).readOnlyHint === true &&
    !pinnedEffect(catalogApp(tool.appId), tool.name);
  const automatic = hasHint ? 'provider' : 'norv';
  return {
    connectionId: tool.connectionId,
    connection: tool.connectionName,
    name: tool.name,
    title: tool.title || tool.name,
    inputSchema: safeSchema(tool.inputSchema),
    toolId: tool.id,
    classifiedBy: tool.effectManual ? 'human' : automatic,
  };
}
