/**
 * Work tools in a chat turn (files, browser, apps), and the approval check of each call.
 *
 * A turn gets a gate (`gate.ts`), which is completed once the run's location is known. `check.ts` then allows each
 * call, refuses it, or holds it until a person decides on a card. If the wait times out, the turn ends without
 * running the call, and a later decision starts a new turn (`late.ts`).
 */

import type { Agent } from '@norv/shared/records/agent';
import type { ActionOutcome } from '@norv/shared/records/approval';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { ExternalRun, RunLocation, ToldCards, WakeReason } from '#engine/types.ts';
import type { ChatToolsInfo } from '#prompts/work-rules.ts';
import type { RuntimeTools } from '#runtime/adapter.ts';
import { APPS_INSTRUCTIONS } from '#services/apps/gateway/index.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { appsTools } from './apps.ts';
import { browserServer, browserTools } from './browser-tools.ts';
import { type ChatCheck, check, type Preset } from './check.ts';
import {
  CHAT_TOOLS,
  type ChatGate,
  type ChatToolsEngine,
  completeGate,
  connectorsOf,
  makeGate,
  noteTool,
  PAUSE,
  projectOf,
  promptInfo,
  refresh,
} from './gate.ts';
import * as late from './late.ts';
import { MAC_FILES_TOOL, macFilesTool } from './mac-files.ts';
import { officeRun } from './office.ts';
import { commitProject, writeBack } from './project-files.ts';

/** The trigger of a turn. */
export interface TurnOrigin {
  group?: GroupRun | null;
  wakeCall?: WakeReason | null;
  call?: unknown;
  external?: ExternalRun | null;
  /** The agents that have already handed off this request. */
  chain?: readonly string[];
  artifactId?: string | null;
}

/** The tool settings for the harness. They depend on where the run takes place. */
export type Attached = Pick<RuntimeTools, 'extraMcp' | 'appsMcpUrl' | 'accountConnectors'> & {
  /** Unregisters the app tools. */
  release(): void;
};

/** The file, web, shell, browser and app tools of chats: which turns get them, and whether each call may run. */
export class ChatTools {
  readonly #engine: ChatToolsEngine;
  /** The turns that have used tools and have not ended. */
  readonly #working = new Set<ChatGate>();

  constructor(engine: ChatToolsEngine) {
    this.#engine = engine;
  }

  /** Whether a turn gets tools. The agent must run on Claude, and a person must have written to it directly. */
  on(agent: Pick<Agent, 'harness'>, origin: TurnOrigin): boolean {
    const { group, wakeCall, call, external, chain, artifactId } = origin;
    const indirect = group || wakeCall || call || external || chain?.length || artifactId;
    return agent.harness === 'claude' && !indirect;
  }

  gate(agent: Agent, chat: Chat, runKey: () => string | null): ChatGate {
    return makeGate(this.#engine, agent, chat, runKey);
  }

  /** Call once the run's location is known, to complete the gate. */
  located(gate: ChatGate, location: RunLocation): void {
    completeGate(this.#engine, gate, location);
  }

  /** The names of the harness's built-in tools. */
  builtin(gate: ChatGate): string[] {
    return gate.containerShell ? [...CHAT_TOOLS, 'Bash'] : [...CHAT_TOOLS];
  }

  promptInfo(gate: ChatGate, hasApps: boolean): ChatToolsInfo {
    return promptInfo(this.#engine, gate, hasApps);
  }

  /**
   * Records whether a call reads from the person's Mac folders, and which file it writes. Call for every tool call of
   * the harness, including those that it runs without asking.
   */
  noteTool(gate: ChatGate, input: unknown, name?: string): void {
    this.#working.add(gate);
    noteTool(gate, input, name);
  }

  /**
   * Call after a turn that has used tools, so that the project's history names the turn's agent for its changes, and a
   * folder on another device gets them.
   */
  async commitProject(gate: ChatGate): Promise<void> {
    const written = [...gate.written];
    gate.written.clear();
    this.#working.delete(gate);
    await this.#commitWritten(gate, written);
    await writeBack(this.#engine, gate).catch((error: unknown) =>
      console.warn('[norvd] Änderungen aus dem Chat nicht zurückgeschrieben', error),
    );
  }

  /** Commits what agents have written so far in unfinished turns. Call before a task commits everything. */
  async commitUnfinished(): Promise<void> {
    for (const gate of this.#working) await this.#commitWritten(gate, [...gate.written]);
  }

  async #commitWritten(gate: ChatGate, written: readonly string[]): Promise<void> {
    await commitProject(this.#engine, gate, written).catch((error: unknown) =>
      console.warn('[norvd] Projekt sichern', error),
    );
  }

  /** The daemon's own work tools. They refuse every call after a wait for a person has timed out. */
  workTools(agent: Agent, gate: ChatGate): McpToolDef[] {
    const { tasks, projects, store } = this.#engine;
    const project = projectOf(this.#engine, gate);
    const tools = [
      ...browserTools(this.#engine, gate),
      ...tasks.officeTools(officeRun(this.#engine, gate), agent.name, null),
      ...(project ? [projects.noteTool(project.id, agent, () => store.requesterIn(gate.chatId))] : []),
      ...(gate.macNode.length ? [macFilesTool(this.#engine, gate)] : []),
    ];
    return tools.map((tool) => ({
      ...tool,
      handler: async (args, meta) => {
        refresh(gate);
        return gate.paused ? PAUSE : tool.handler(args, meta);
      },
    }));
  }

  /** The names of the work tools that the harness may call without asking. */
  workAllowed(gate: ChatGate): string[] {
    return [
      'announce',
      'request_takeover',
      'login',
      'read_document',
      'create_document',
      'create_spreadsheet',
      'create_presentation',
      'create_pdf',
      ...(projectOf(this.#engine, gate) ? ['project_note'] : []),
      ...(gate.macNode.length ? [MAC_FILES_TOOL] : []),
    ];
  }

  /** The tools of the apps. They check their calls themselves, so the harness does not have to ask. */
  appsTools(gate: ChatGate): McpToolDef[] {
    return appsTools(this.#engine, gate);
  }

  /** Prepares the harness's access to the browser, apps and account connectors. Call `release` after the run. */
  attach(gate: ChatGate, location: RunLocation, appTools: McpToolDef[]): Attached {
    const browser = browserServer(this.#engine, gate, location);
    const apps = appTools.length
      ? this.#engine.mcp.register(appTools, {
          name: 'apps',
          instructions: APPS_INSTRUCTIONS,
          progress: WAITS_FOR_PEOPLE,
          userId: this.#engine.maskUserFor(gate.chatId),
        })
      : null;
    const connectors = connectorsOf(gate, this.#engine.store.agent(gate.agentId));
    return {
      ...(browser && { extraMcp: { browser } }),
      ...(apps && { appsMcpUrl: `${location.norvUrl}/mcp/${apps.token}` }),
      ...(connectors.length > 0 && { accountConnectors: true }),
      release: () => apps?.signOut(),
    };
  }

  /** Decides on one call and may wait for a person. Pass `preset` if the caller has already classified the call. */
  async check(
    gate: ChatGate,
    tool: string,
    input: unknown,
    signal: AbortSignal,
    preset?: Preset,
  ): Promise<ChatCheck> {
    const result = await check(this.#engine, gate, tool, input, signal, preset);
    const { ownFolders, store } = this.#engine;
    const [runId, { chatId }] = [gate.runKey(), gate];
    if (result.behavior === 'allow' && !signal.aborted && runId !== null) {
      const run = { runId, chatId, taskId: null };
      await ownFolders.beforeCall(run, store.chatProject(chatId), tool, result.updatedInput);
    }
    return result;
  }

  /**
   * Call in the transaction in which a person decides on a card after the end of its turn. A later turn tells the agent.
   * `details` is the approved input, or the reason of a rejection. `isAwaited` says that a call still waits for it.
   */
  decided(message: Message, approve: boolean, details: string | null, isAwaited = false): void {
    late.decided(this.#engine, message, approve, details, isAwaited);
  }

  /** Call when an approved action was certainly not carried out. `input` repeats the approved arguments. */
  givenBack(message: Message, input: string, when: 'now' | 'after-sign-in'): void {
    late.givenBack(this.#engine, message, input, when);
  }

  /** Everything that the chat's agent does not know yet of its cards, with the text that tells it. */
  untoldCards(chatId: string): ToldCards & { text: string } {
    return late.untoldCards(this.#engine, chatId);
  }

  /** Call with the result of `untoldCards` in the transaction that stores the end of a turn that knew it. */
  cardsTold(cards: ToldCards): void {
    late.cardsTold(this.#engine, cards);
  }

  /** Tells the chat's next turn the outcome of the card's action. Starts no turn. */
  tellOutcome(card: Message, outcome: ActionOutcome, note: string): void {
    late.tellOutcome(this.#engine, card, outcome, note);
  }

  /** Why the chat's agent, which can run, could not carry out an approved action; null if it could. */
  toolsObstacle(chatId: string): string | null {
    return late.toolsObstacle(this.#engine, chatId);
  }

  /** Call when a person returns the screen after the end of the turn. Starts a new turn that tells the agent. */
  takeoverReturned(message: Message, note: string): void {
    late.takeoverReturned(this.#engine, message, note);
  }
}
