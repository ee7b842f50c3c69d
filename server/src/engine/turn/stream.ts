/** The events of a run on their way to the people. */

import { ifStorable } from '#db/outage.ts';
import type { RunEvent, RunHandle } from '#runtime/adapter.ts';
import { fetchesWeb } from '#services/chat-tools/network.ts';
import type { Engine } from '../index.ts';
import type { RunTimer } from '../types.ts';
import { toolLabel } from './tool-label.ts';
import type { Answer, Carrier, Turn } from './turn.ts';

/** How often a growing answer is written down, so that little of it is lost with the daemon. */
const SAVE_EVERY_MS = 500;

/** Reads a run to its end. `hash` is that of the instructions which the session knows from now on. */
export async function readEvents(
  engine: Engine,
  turn: Turn,
  { gate }: Carrier,
  { events }: RunHandle,
  hash: string,
  timer: RunTimer,
  answer: Answer,
): Promise<void> {
  const { chat, agent, live, options } = turn;
  const { call } = options;
  const { write, stop } = writer(engine, turn, answer);
  try {
    for await (const event of events) {
      timer.event(event);
      switch (event.type) {
        case 'text':
          write(event.delta);
          break;
        case 'session':
          noteSession(engine, turn, event.sessionRef, hash);
          break;
        case 'tool':
          answer.toolCalled = true;
          if (gate) engine.chatRun.noteTool(gate, event.input);
          if (readsForeign(event)) engine.noteForeign(chat.id);
          call?.onTool(event.name);
          if (live) {
            const label = toolLabel(event.name, event.input);
            engine.live.activity({ artifactId: live, agentId: agent.id, state: 'working', label });
          }
          break;
        case 'done':
        case 'error':
          answer.end = event;
      }
    }
  } finally {
    stop();
  }
}

/** Runs for every word: whoever has the chat open hears it at once, and the store only now and then. */
function writer(
  engine: Engine,
  { bubble, options: { call } }: Turn,
  answer: Answer,
): { write: (delta: string) => void; stop: () => void } {
  let saved = 0;
  let later: NodeJS.Timeout | undefined;
  const stop = () => {
    clearTimeout(later);
    later = undefined;
  };
  const save = () => {
    stop();
    saved = engine.now().getTime();
    if (bubble) ifStorable(() => engine.store.saveStreamedText(bubble.messageId, bubble.chatId, answer.text));
  };
  const saveAlone = () => {
    try {
      save();
    } catch (error) {
      console.error('[norvd] Zwischenstand einer Antwort nicht gespeichert', error);
    }
  };
  const write = (delta: string) => {
    const at = answer.text.length;
    answer.text += delta;
    call?.onDelta(delta);
    if (!bubble) return;
    engine.emit({ type: 'message.delta', ...bubble, delta, at });
    // Either way: the clock may have been set back.
    if (Math.abs(engine.now().getTime() - saved) > SAVE_EVERY_MS) save();
    // No further word may come for minutes, while a tool runs or a card waits.
    else later ??= setTimeout(saveAlone, SAVE_EVERY_MS).unref();
  };
  return { write, stop };
}

function noteSession(
  { store }: Engine,
  { agent, chat, options }: Turn,
  sessionRef: string,
  hash: string,
): void {
  if (options.group) {
    store.setGroupSession(chat.id, agent.id, { sessionRef, systemHash: hash });
  } else {
    store.transaction(() => {
      store.setSessionRef(chat.id, sessionRef);
      store.setSystemHash('chat', chat.id, hash);
    });
  }
}

const READS_OTHERS = /(?:^|__)(?:WebFetch|WebSearch|read_chat|mac_files)$/;

/** Whether the result can hold what somebody outside wrote, who may want something of the agent. */
function readsForeign({ name, input }: Extract<RunEvent, { type: 'tool' }>): boolean {
  const fromApp = name.startsWith('mcp__') && !name.startsWith('mcp__norv__');
  return fromApp || READS_OTHERS.test(name) || fetchesWeb(name, input);
}
