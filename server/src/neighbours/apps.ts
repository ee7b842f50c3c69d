import type { Agent } from '@norv/shared/records/agent';
import type { AccessScope, ToolRule } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { oneOf, schema, text } from '#base/mcp/schema.ts';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { AppsWatcher } from '#services/apps/index.ts';
import { missing, notFound } from './missing.ts';

/** The run for which the gateway works. */
export interface GatewayContext {
  agentId: string;
  runId: string;
  /** Null in a chat. */
  taskId: string | null;
  principal: string;
  /** Reads mail attachments by path, or says why not. */
  files?: (paths: string[]) => { files: MailAttachment[] } | { error: string };
  /** The file behind a path in a URL field; null leaves the value as it is. */
  urlFile?: (value: string) => { file: UrlFile; data: Uint8Array } | { error: string } | null;
  /** Adds a line to the task's timeline. */
  step?: (text: string) => void;
}

/** Asks the run's gate before a call. */
export type GatewayCheck = (call: {
  /** With its prefix `mcp__apps__`. */
  tool: string;
  input: unknown;
  classification: Classification;
  rule: ToolRule;
  signal: AbortSignal;
  files?: PlannedFile[];
}) => Promise<
  | { allowed: true; input?: unknown; files?: PlannedFile[] | null }
  /** The message is for the agent. */
  | { allowed: false; message: string }
>;

/** May replace a result; `fetch` is the one that counts for the connection's owner. */
export type GatewayAfter = (
  result: McpResult,
  source: { app: string; fetch: typeof globalThis.fetch },
) => Promise<McpResult>;

/** The instructions of the MCP server `apps`. */
export const APPS_INSTRUCTIONS =
  'Externe Dienste, über Norvd verbunden. Aufrufe mit Wirkung brauchen ggf. die Freigabe des Nutzers; die Zugangsdaten verwaltet Norvd.';

export const APP_REQUESTS_TOOL = 'request_app';

export const APP_REQUESTS_SCHEMA = schema(
  {
    service: text(
      'Name des Dienstes, z. B. „Linear“, „Notion“, „GitHub“, „Google Kalender“, „Venice“. Kennst du keinen Anbieter, nenn die Fähigkeit kurz auf Englisch (danach wird gesucht), z. B. „image generation“, „text to speech“.',
    ),
    reason: text('Ein Satz, wofür du ihn brauchst, z. B. „um die offenen Tickets aus dem Sprint zu lesen“.'),
    scope: oneOf(
      ['read', 'all'],
      '„read“ reicht zum Nachschauen; „all“, wenn du dort auch anlegen/ändern musst. Standard: read.',
    ),
  },
  ['service', 'reason'],
);

/** Agents ask for an app, and a person connects it or says no. */
export interface AppRequests extends AppsWatcher {
  /** Posts a request card or finds the open one. Without a card, `message` tells the agent why there is none. */
  requests(
    agent: Agent,
    where: { chatId: string; taskId: string | null; external: boolean },
    args: Record<string, unknown>,
  ): { card: Message | null; message: string; name: string };
  /** The tool `request_app` of a chat turn. `onCard` hears of each card it makes. */
  chatTool(
    agent: Agent,
    chatId: string,
    onCard: (message: Message) => void,
    options?: { external?: boolean; withTools?: boolean },
  ): McpToolDef[];
  decide(
    messageId: string,
    decision: {
      decision: 'grant' | 'reject';
      connectionId?: string;
      scope?: AccessScope;
      rationale?: string;
    },
    userId: string,
  ): Message;
  /** A person switched a connection on for an agent: settles the requests that this answers. */
  sync(agentId: string, connectionId: string): void;
  /** What the agent reads when it is woken after a grant; null when there is nothing to say any more. */
  wakeCallText(messageId: string): string | null;
  dismissSignIn(messageId: string): Message;
}

export const noAppRequests = (): AppRequests => ({
  signInRequired: () => {},
  signedIn: () => {},
  removed: () => {},

  requests: () => ({ card: null, message: 'Apps gibt es in diesem norvd noch nicht.', name: '' }),
  chatTool: () => [],
  decide: () => notFound('Keine App-Anfrage gefunden'),
  sync: () => {},
  wakeCallText: () => null,
  dismissSignIn: () => notFound('Keine Anmelde-Karte gefunden'),
});

/** Where providers send the browser back to. */
export function redirectUriOf(_base: string): string {
  return missing('Apps');
}
