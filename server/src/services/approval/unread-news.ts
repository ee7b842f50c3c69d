/**
 * Remembers what an agent was told in the answer of a tool call and may not have read yet.
 *
 * A model can request several calls in one message, and reads their answers together. If the first call is refused
 * because the person wrote "Halt!", the others have to be held back too. Once the model has written its next message, it
 * has read all answers.
 *
 * Claude names the message of each call. For calls of other harnesses, the time since the last answer decides: a call
 * that follows at once was requested before it.
 */

import { AsyncLocalStorage } from 'node:async_hooks';
import { reachesOutside } from '@norv/shared/approvals/effects';
import { textOf } from '@norv/shared/json';
import type { ActionOutcome, Effect } from '@norv/shared/records/approval';
import type { McpEndpoint } from '#base/mcp/index.ts';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { type ApprovedAction, ApprovedActions } from './approved-actions.ts';

/** How long a call waits until the harness has reported it. */
const REPORT_WAIT_MS = 2000;
/**
 * No model reads an answer and requests another call within this time. Codex starts the next call of the same message
 * some 30 ms after an answer.
 */
const FASTEST_REPLY_MS = 400;

interface News {
  text: string;
  /** Whether the news may forbid the use of this tool. */
  mayForbid(tool: string): boolean;
  /** The call that ran when the agent was told. */
  callId: string;
}

/** A note for which the running call may have no answer of the daemon, because the harness executes it. */
export interface ChangeNote {
  text: string;
  /** Called when another answer has told the agent. Removes the stored note. */
  onTold(): void;
}

/** The running call of a watched tool. */
interface RunningCall {
  id: string;
  /** The approval tool, whose answer the harness reads and not the model. */
  asksApproval: boolean;
  /** The notes that its answer has to begin with. */
  notes: string[];
  /** The approved actions that the call carries out, and what is known of their outcome. */
  actions: ApprovedAction[];
  outcome: ActionOutcome | null;
  /** The call was certainly not carried out, so its approvals are valid again. */
  givesBack: 'now' | 'after-sign-in' | null;
}

const runningCall = new AsyncLocalStorage<RunningCall>();

export class UnreadNews {
  #news: News[] = [];
  /** The id of the model's message that requested a call, by the call's id. */
  readonly #messageOf = new Map<string, string>();
  readonly #reportListeners = new Set<() => void>();
  #latestCallId = '';
  #runningCalls = 0;
  #lastAnswerMs = 0;
  #changes: ChangeNote[] = [];
  #hasAnnounced = false;
  readonly #actions = new ApprovedActions();

  /** Call with each event of the harness. */
  event(event: RunEvent): void {
    if ((event.type === 'tool' || event.type === 'toolStart') && event.id) {
      this.#messageOf.set(event.id, event.messageId ?? event.id);
      for (const listener of this.#reportListeners) listener();
    }
    this.#actions.event(event);
  }

  /** Wraps a tool of the run. All tools whose calls can be held back, and the approval tool, have to be wrapped. */
  watch(tool: McpToolDef): McpToolDef {
    return {
      ...tool,
      handler: async (args, meta) => {
        const callId = meta.toolUseId ?? textOf(args.tool_use_id);
        if (this.#news.length > 0) await this.#forgetRead(callId);
        this.#latestCallId = callId;
        this.#runningCalls++;
        try {
          const asksApproval = tool.name === APPROVAL_TOOL;
          const call: RunningCall = {
            id: callId,
            asksApproval,
            notes: [],
            actions: [],
            outcome: null,
            givesBack: null,
          };
          try {
            const answer = await runningCall.run(call, async () => tool.handler(args, meta));
            // After a stop, nobody reads the answer. The stored notes are for the next turn.
            const changes = asksApproval || meta.signal.aborted ? [] : this.#takeChanges();
            return asksApproval ? answer : withNotes(answer, [...call.notes, ...changes]);
          } finally {
            const isTold = !meta.signal.aborted;
            for (const action of call.actions) {
              if (call.givesBack) this.#actions.givenBack(action, call.givesBack);
              else this.#actions.answered(action, call.outcome, isTold);
            }
          }
        } finally {
          this.#runningCalls--;
          this.#lastAnswerMs = performance.now();
        }
      },
    };
  }

  /** Returns an endpoint that watches all tools that are registered through it. */
  watching(endpoint: Pick<McpEndpoint, 'register'>): Pick<McpEndpoint, 'register'> {
    return {
      register: (tools, info) =>
        endpoint.register(
          tools.map((tool) => this.watch(tool)),
          info,
        ),
    };
  }

  /** Call when the answer of the running call tells the agent something. */
  told(text: string, mayForbid: News['mayForbid'] = () => true): void {
    if (this.#runningCalls > 0) this.#news.push({ text, mayForbid, callId: this.#latestCallId });
  }

  /** Returns the unread news that may forbid the use of `tool`; without `tool`, any unread news. */
  unread(tool?: string): string | null {
    return this.#news.find(({ mayForbid }) => tool === undefined || mayForbid(tool))?.text ?? null;
  }

  /** Returns everything that the agent may not have read, oldest first. */
  allUnread(): string[] {
    return this.#news.map(({ text }) => text);
  }

  /**
   * Tells the agent what a person has changed in a call before approving it. If the daemon answers the call, its answer
   * begins with the note. Otherwise the next answer of a daemon's tool does; `later` returns the note for it, and also
   * stores that for the next turn, in case there is no such answer.
   */
  changed(note: string, later: () => ChangeNote): void {
    const call = runningCall.getStore();
    if (call && !call.asksApproval) call.notes.push(note);
    else this.tellNext(later());
  }

  /** Tells the agent something with the next answer of a daemon's tool, which can be that of the running call. */
  tellNext(note: ChangeNote): void {
    this.#changes.push(note);
  }

  /** Call when the agent may carry out an action in the browser that it has announced. */
  announced(): void {
    this.#hasAnnounced = true;
  }

  /**
   * Whether a call can act outside of Norvd, so that the agent first has to read what people have said. After an
   * announcement, any click can send the form, seconds after the person has approved it.
   */
  mayActOutside(tool: string, effect: Effect): boolean {
    return (
      reachesOutside(effect) || (this.#hasAnnounced && tool.startsWith(BROWSER_PREFIX) && effect !== 'read')
    );
  }

  /** Call when an approved action begins. */
  begun(action: ApprovedAction): void {
    const call = runningCall.getStore();
    // Only Claude's calls have ids, with which an announced action can be followed.
    const isCarriedOutHere = call && !call.asksApproval && !(action.isAnnounced && call.id);
    if (isCarriedOutHere) call.actions.push(action);
    this.#actions.begun(action, isCarriedOutHere ? null : (call?.id ?? ''));
  }

  /** Sets the outcome of the running call. The latest one counts. */
  outcome(outcome: ActionOutcome): void {
    const call = runningCall.getStore();
    if (call) call.outcome = outcome;
  }

  /**
   * Makes the approval of the running call valid again, because the call was certainly not carried out. Returns false if
   * the call had none.
   */
  giveBack(when: 'now' | 'after-sign-in'): boolean {
    const call = runningCall.getStore();
    if (!call || call.actions.length === 0) return false;
    call.givesBack = when;
    return true;
  }

  clear(): void {
    this.#news = [];
    this.#changes = [];
    this.#hasAnnounced = false;
  }

  #takeChanges(): string[] {
    const changes = this.#changes.splice(0);
    for (const { onTold } of changes) onTold();
    return changes.map(({ text }) => text);
  }

  /** Forgets the news that the model had read when it requested this call. */
  async #forgetRead(callId: string): Promise<void> {
    const isLater = this.#runningCalls === 0 && performance.now() - this.#lastAnswerMs > FASTEST_REPLY_MS;
    // The call can arrive before the harness's report of it.
    if (callId) await this.#reported(callId);
    const messageId = this.#messageOf.get(callId);
    this.#news = this.#news.filter((news) =>
      messageId ? this.#messageOf.get(news.callId) === messageId : !isLater,
    );
  }

  async #reported(callId: string): Promise<void> {
    if (this.#messageOf.has(callId)) return;
    await new Promise<void>((resolve) => {
      const settle = () => {
        clearTimeout(timer);
        this.#reportListeners.delete(listener);
        resolve();
      };
      const listener = () => {
        if (this.#messageOf.has(callId)) settle();
      };
      const timer = setTimeout(settle, REPORT_WAIT_MS);
      this.#reportListeners.add(listener);
    });
  }
}

function withNotes(answer: string | McpResult, notes: readonly string[]): string | McpResult {
  if (notes.length === 0) return answer;
  const text = notes.join('\n');
  if (typeof answer === 'string') return `${text}\n\n${answer}`;
  // A client may show the model only the structured content, which has no place for the note.
  const { structuredContent, content, ...rest } = answer;
  const hasText = content.some(({ type }) => type === 'text');
  const data =
    structuredContent && !hasText ? [{ type: 'text', text: JSON.stringify(structuredContent) }] : [];
  return { ...rest, content: [{ type: 'text', text }, ...content, ...data] };
}
