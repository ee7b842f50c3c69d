/**
 * Services that are being built right now, as far as the engine and its callers need them. Each goes from here
 * when its own file stands: its field in `index.ts` then takes the real type, and its line in `compose.ts`
 * makes the real thing.
 */

import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { HarnessOrderSettings, HarnessOrderState } from '@norv/shared/harness';
import type { Agent, Harness } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { keyAgent } from '../computer-keys.ts';
import type { McpToolDef } from '../mcp/tool.ts';
import { missing, notFound } from '../neighbours/missing.ts';
import { EMPTY_CONTEXT, type PromptContext } from '../prompts/context.ts';
import type { Execution, HarnessLimitSignal, RunEnd } from '../runtime/adapter.ts';
import type { RunLocation } from './types.ts';

/** The agents as folders, and what stands in them. */
export interface Configuration {
  readonly root: string;
  init(): { taken: number; git: boolean };
  watch(): void;
  stop(): void;
  /** The work folder of a computer key. */
  keyWorkDir(key: string): string;
  promptContext(agent: Agent, principal: string): PromptContext;
  create(values: Record<string, unknown>, author: string, userId: string): { agent: Agent; chat: Chat };
  change(
    agentId: string,
    patch: Record<string, unknown>,
    author: string,
    message?: string,
    options?: { byMember?: boolean },
  ): Agent;
}

export const noConfiguration = (dataDir: string): Configuration => ({
  root: dataDir,
  init: () => ({ taken: 0, git: true }),
  watch: () => {},
  stop: () => {},
  keyWorkDir: (key) => join(dataDir, 'work', keyAgent(key)),
  promptContext: () => EMPTY_CONTEXT,
  create: () => missing('Agenten-Ordner'),
  change: () => missing('Agenten-Ordner'),
});

/** Cards on which agents propose settings, memories and rules. */
export interface Settings {
  tools(agentId: string, where: { chatId: string; taskId: string | null; external: boolean }): McpToolDef[];
  decide(messageId: string, decision: Record<string, unknown>, userId: string): Promise<Message>;
}

export const noSettings = (): Settings => ({
  tools: () => [],
  decide: async () => notFound('Kein Einstellungsvorschlag gefunden'),
});

/** The sign-ins of the harnesses. */
export interface HarnessService {
  /** The variables with which the harness signs in inside a container. */
  loginEnv(harness: Harness, agentId: string): Record<string, string>;
  /** How Codex or Grok stood at the last check. */
  known(harness: Harness): { installed: boolean; login: 'subscription' | 'api-key' | null } | null;
}

export const noHarnessService = (): HarnessService => ({ loginEnv: () => ({}), known: () => null });

/** Which harness runs when the first choice can't. */
export interface HarnessOrder {
  settings(): HarnessOrderSettings;
  /** The agent with the harness and the models that run now. */
  effective(agent: Agent, forOwner: boolean): Agent;
  resolve(
    agent: Agent,
    forOwner: boolean,
  ): { harness: Harness | null; model: string; chatModel: string | null; reason: string | null };
  first(forOwner?: boolean): Harness | null;
  /** A short German sentence why the harness can't run now, or null. */
  reason(harness: Harness, settings?: HarnessOrderSettings, forOwner?: boolean): string | null;
  state(forOwner: boolean): HarnessOrderState;
  markExhausted(harness: Harness, signal: HarnessLimitSignal): void;
  switchNote(chatId: string, stored: Agent, running: Agent, forOwner: boolean): string | null;
  helperRun(input: HelperRunInput): Promise<HelperRunResult>;
  /** Puts away what interrupted helper runs left behind. */
  removeLeftovers(): void;
}

export interface HelperRunInput {
  chatId: string | null;
  kind: 'short' | 'norv';
  prompt: string;
  system: string;
  tier: 'small' | 'default';
  jsonSchema?: Record<string, unknown>;
  maxBudgetUsd?: number;
}

export interface HelperRunResult {
  end: RunEnd | null;
  runId: string | null;
  harness: Harness | null;
  /** Why none could run. */
  skipped: string | null;
}

export const noHarnessOrder = (): HarnessOrder => ({
  settings: () => ({ order: ['claude', 'codex', 'grok'], disabled: [] }),
  effective: (agent) => agent,
  resolve: ({ harness, model, chatModel }) => ({ harness, model, chatModel, reason: null }),
  first: () => 'claude',
  reason: () => null,
  state: () => ({
    order: ['claude', 'codex', 'grok'],
    disabled: [],
    exhausted: {},
    available: { claude: true, codex: false, grok: false },
    reasons: { claude: null, codex: null, grok: null },
    first: 'claude',
  }),
  markExhausted: () => {},
  switchNote: () => null,
  helperRun: async () => ({ end: null, runId: null, harness: null, skipped: 'Kein Harness verfügbar' }),
  removeLeftovers: () => {},
});

/** Forwards the model requests of containers, so that no login lies in them. */
export interface LlmProxy {
  /** The same place; each Claude process started there gets a stand-in for the login. */
  wrap(execution: Execution, lease: LlmLeaseInfo): Execution;
  handle(request: IncomingMessage, response: ServerResponse, options?: { hidden?: boolean }): Promise<void>;
}

export interface LlmLeaseInfo {
  agentId: string;
  /** Whose vault values are masked in what the tools say. */
  userId: string;
  kind: 'oauth' | 'api-key';
  /** How the run reaches the daemon. */
  baseUrl: string;
  /** The real login as it is now; null when there is none any more. */
  credential(): string | null;
}

export const noLlmProxy = (): LlmProxy => ({
  wrap: (execution) => execution,
  handle: async (_request, response) => {
    response.writeHead(404).end();
  },
});

/** The rules that people gave in a sentence. */
export interface ApprovalRules {
  list(userId: string): ApprovalRule[];
}

export const noApprovalRules = (): ApprovalRules => ({ list: () => [] });

/** Offers a person to let the CEO decide what they always approve. */
export interface CeoTrust {
  decide(messageId: string, decision: 'accept' | 'dismiss', userId: string): Message;
}

export const noCeoTrust = (): CeoTrust => ({ decide: () => notFound('Kein Vorschlag gefunden') });

/** Real tools in a chat, each call checked. */
export interface ChatTools {
  on(agent: Agent, origin: object): boolean;
  located(gate: ChatGate, location: RunLocation): void;
}

/** What the tools of one chat know about their run. */
export interface ChatGate {
  readonly chatId: string;
  readonly agentId: string;
  /** The computer key. */
  readonly key: string;
  /** A wait ran out in this turn. */
  timedOut: boolean;
}

export const noChatTools = (): ChatTools => ({ on: () => false, located: () => {} });

/** Shares what is left of the month among runs that strangers cause. */
export interface ExternalBudget {
  /** Euros for the run; null: it has to wait. */
  reserve(key: string): number | null;
  release(key: string): void;
  whenFree(key: string, retry: () => void): void;
  wouldWait(key: string): boolean;
  forget(key: string): void;
  /** The limit was changed. */
  changed(): void;
}

export const noExternalBudget = (remaining: () => number): ExternalBudget => ({
  reserve: () => remaining(),
  release: () => {},
  whenFree: () => {},
  wouldWait: () => false,
  forget: () => {},
  changed: () => {},
});

/** Brings files that lay in the owner's work folder into those of members and rounds. */
export const moveMemberWork = (_engine: object): void => {};
