/** Reads a run's events and forwards them to the chat, the call and the live artifact. */

import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { abortedEnd, type RunEvent, type RunHandle } from '#runtime/adapter.ts';
import { mayChangeFiles } from '#services/approval/policy/harness-tools.ts';
import { storeEstimate } from '#services/budget/estimates.ts';
import { fetchesWeb } from '#services/chat-tools/network.ts';
import { MASK, MIN_SECRET } from '#services/vault/redact.ts';
import type { Engine } from '../index.ts';
import type { Bubble, RunTimer } from '../types.ts';
import { sessionOf } from './prepare.ts';
import { toolLabel } from './tool-label.ts';
import { type Answer, isStopped, type Turn, type TurnProcess } from './turn.ts';
import { noteAnswered, noteOthersRead } from './unanswered.ts';

/** The events that only a model that has read the prompt can cause. */
const SIGNS_OF_READING: ReadonlySet<RunEvent['type']> = new Set(['text', 'toolStart', 'tool', 'done']);

/** How often a streaming answer is saved. Bounds how much text a crash can lose. */
const SAVE_EVERY_MS = 500;

/**
 * Records that the model has read the turn's prompt. Call at its first word, tool call or good end, or when the vendor
 * has refused the prompt; later calls do nothing. A tool can be called before the harness has reported the call. Until
 * then, whatever the prompt contains has to be told again.
 */
export function noteRead(engine: Engine, turn: Turn, answer: Answer): void {
  if (answer.wasRead) return;
  answer.wasRead = true;
  noteAnswered(engine, turn, answer, () => {
    noteOthersRead(engine, turn, answer);
    turn.options.onRead?.();
  });
  turn.options.call?.onRead?.();
}

/**
 * Reads a run's events into `answer` until it ends. `hash` identifies the system prompt and is stored with the
 * session.
 */
export async function readEvents(
  engine: Engine,
  turn: Turn,
  { gate, news, onEvent }: TurnProcess,
  { events }: RunHandle,
  hash: string,
  timer: RunTimer,
  answer: Answer,
): Promise<void> {
  const { chat, agent, liveArtifactId, options } = turn;
  const { call } = options;
  const { write, stop } = createDeltaWriter(engine, turn, answer);
  const costs = createCostWriter(engine, turn);
  try {
    for await (const event of events) {
      onEvent?.(event);
      news.event(event);
      if (event.type === 'compacted') {
        answer.compacted = true;
        forgetInstructions(engine, turn);
        continue;
      }
      // After a stop, the harness's words and activity are dropped. Only its session and its costs still count.
      if (isStopped(turn) && event.type !== 'session') {
        if (event.type === 'done' || event.type === 'error') {
          answer.end = abortedEnd({ usage: event.usage, sessionRef: event.sessionRef });
        }
        continue;
      }
      timer.event(event);
      const isRefused = event.type === 'error' && event.isRefused === true;
      if (isRefused || SIGNS_OF_READING.has(event.type)) noteRead(engine, turn, answer);
      switch (event.type) {
        case 'text':
          write(event.delta);
          break;
        case 'session':
          saveSession(engine, turn, event.sessionRef, hash);
          break;
        case 'tool':
          answer.toolCalled = true;
          if (mayChangeFiles(event.name)) answer.mayHaveWritten = true;
          if (gate) engine.chatRun.noteTool(gate, event.input, event.name);
          if (readsUntrustedContent(event)) engine.noteForeign(chat.id);
          call?.onTool(event.name);
          if (liveArtifactId) {
            const label = engine.store.mask(toolLabel(event.name, event.input), engine.maskUserFor(chat.id));
            engine.live.activity({ artifactId: liveArtifactId, agentId: agent.id, state: 'working', label });
          }
          break;
        case 'cost':
          costs.write(event.usd);
          break;
        case 'done':
        case 'error':
          answer.end = event;
      }
    }
  } finally {
    stop();
    costs.stop();
  }
}

/** Stores what the run has cost so far, after a moment, so that no write delays the first word. */
function createCostWriter(engine: Engine, turn: Turn): { write: (usd: number) => void; stop: () => void } {
  const { agent, runId } = turn;
  let usd = 0;
  let timer: NodeJS.Timeout | undefined;
  const save = () => {
    timer = undefined;
    attempt('Kosten eines laufenden Laufs', () => {
      const sessionRef = sessionOf(engine, turn);
      storeEstimate(engine, runId, { agentId: agent.id, model: agent.model, sessionRef, usd });
    });
  };
  return {
    write(value) {
      usd = value;
      timer ??= setTimeout(save, SAVE_EVERY_MS).unref();
    },
    stop: () => clearTimeout(timer),
  };
}

/**
 * Creates the handler for text deltas. Each delta is masked and emitted at once, except for a tail that could begin
 * a vault value. Writes to the store are throttled. Call `stop` when the run has ended.
 */
function createDeltaWriter(
  engine: Engine,
  turn: Turn,
  answer: Answer,
): { write: (delta: string) => void; stop: () => void } {
  const { chat, options } = turn;
  const mask = engine.redactor.stream(engine.maskUserFor(chat.id));
  let saveTimer: NodeJS.Timeout | undefined;
  const save = ({ messageId, chatId }: Bubble) => {
    saveTimer = undefined;
    try {
      skipDuringOutage(() => engine.store.saveStreamedText(messageId, chatId, answer.shownText));
    } catch (error) {
      console.error('[norvd] Zwischenstand einer Antwort nicht gespeichert', error);
    }
  };
  const show = (delta: string) => {
    if (!delta) return;
    const at = answer.shownText.length;
    answer.shownText += delta;
    options.call?.onDelta(delta);
    const { bubble } = turn;
    if (!bubble) return;
    engine.emit({ type: 'message.delta', ...bubble, delta, at });
    // Save on a timer, because the next delta may be minutes away while a tool runs or a card waits.
    saveTimer ??= setTimeout(save, SAVE_EVERY_MS, bubble).unref();
  };
  const write = (delta: string) => {
    answer.text += delta;
    show(mask.push(delta));
  };
  const stop = () => {
    const tail = mask.end();
    if (answer.end?.type === 'done') show(tail);
    // An answer that broke off inside a value would otherwise keep the value's beginning in the chat.
    else if (tail.length >= MIN_SECRET) answer.text = answer.shownText + MASK;
    clearTimeout(saveTimer);
  };
  return { write, stop };
}

function saveSession(
  { store }: Engine,
  { agent, chat, options }: Turn,
  sessionRef: string,
  hash: string,
): void {
  if (options.group) {
    store.setGroupSession(chat.id, agent.id, { sessionRef, systemHash: hash });
  } else {
    store.setSession(chat.id, sessionRef, hash);
  }
}

/** Empties the session's fingerprint, so that its next turn brings the instructions again. */
function forgetInstructions({ store }: Engine, { agent, chat, options }: Turn): void {
  skipDuringOutage(() => {
    if (options.group) store.setGroupSession(chat.id, agent.id, { systemHash: '' });
    else store.setSystemHash('chat', chat.id, '');
  });
}

const UNTRUSTED_CONTENT_TOOLS = /(?:^|__)(?:WebFetch|WebSearch|read_chat|mac_files)$/;

/** Whether the tool's result can contain text from outsiders, and therefore a prompt injection. */
function readsUntrustedContent({ name, input }: Extract<RunEvent, { type: 'tool' }>): boolean {
  const fromApp = name.startsWith('mcp__') && !name.startsWith('mcp__norv__');
  return fromApp || UNTRUSTED_CONTENT_TOOLS.test(name) || fetchesWeb(name, input);
}
