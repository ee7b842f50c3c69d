import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { sections } from '#prompts/text.ts';
import { noteForAgent } from '#services/node/hub/run-files.ts';
import { chatWork, lastMachine, noteMachine } from '#services/node/last-machines.ts';
import type { Engine } from '../../index.ts';
import { agentObstacle, isPlaceGone } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { continueInChat } from '../start.ts';

/** The agent reads this prompt together with a note that its last answer was cut off. */
const CONTINUE = 'Mach mit deiner letzten Antwort weiter.';
/** The agent reads this after that note if the person has stopped the answer. */
const STOPPED =
  'Danach hat dein Gegenüber diese Antwort gestoppt. Mach damit nur weiter, wenn es das jetzt ausdrücklich verlangt.';

/**
 * An answer that was cut off when the person's machine was lost. `ref` is the answered message, and `text` the device id.
 */
export const machine: CauseActions = {
  obstacle: (engine, entry) => machineObstacle(engine, entry) ?? agentObstacle(engine, entry),

  // An interrupted answer needs no turn of its own once the person has written again: the turn of the new message goes
  // on with the answer.
  isGone: (engine, entry) =>
    isPlaceGone(engine, entry) || engine.store.newestHumanMessage(entry.chatId) !== entry.ref,

  start: (engine, entry, start) => {
    const { agentId, chatId, ref } = entry;
    const read = () => {
      // The agent may have been woken in the chat meanwhile, and have worked on the server.
      noteMachine(engine.store, chatWork(chatId, agentId ?? ''), machineOf(engine, entry));
      // An approved action may have been carried out although its result never reached the laptop. The agent must not
      // repeat it. Without its tools, the agent could not carry out what was approved since.
      if (engine.chatRun.toolsObstacle(chatId)) return { text: CONTINUE };
      const { text, ...told } = engine.chatRun.untoldCards(chatId);
      return { text: sections(text, CONTINUE), ...told };
    };
    continueInChat(engine, chatId, start, read, ref);
  },

  // The answer that was cut off says that it goes on.
  waiting: () => null,

  over(engine, [entry], { kind }) {
    if (kind === 'stopped' && entry) noteForAgent(engine.store, entry.chatId, STOPPED, { isForAnswer: true });
    return kind === 'old' && entry
      ? `Die letzte Antwort brach ab, und ${engine.projects.deviceName(entry.text ?? '')} war seitdem nicht da. Brauchst du sie noch, schreib noch einmal.`
      : null;
  },
};

/** Null also if the agent goes on on the server, because the machine is gone for ever. */
function machineObstacle(engine: Engine, entry: WaitingTurn): string | null {
  const { agentId, chatId } = entry;
  const agent = agentId === null ? null : engine.store.agent(agentId);
  const machine = machineOf(engine, entry);
  if (!agent || machine === null) return null;
  const awaited = engine.awaitedMachine(agent, engine.workKey(agent.id, chatId), machine);
  if (awaited !== null && engine.machineState(awaited) === 'there') void engine.closeIdleChats(agent.id);
  const isReady = awaited === null && engine.computer?.node(machine)?.isSettled !== false;
  return isReady ? null : `${engine.projects.deviceName(machine)} ist nicht bereit`;
}

/** The machine on which the answer was cut off. It may have been paired again since, under another device id. */
function machineOf(engine: Engine, { agentId, chatId, text }: WaitingTurn): string | null {
  const isGone = text === null || engine.machineState(text) === 'gone';
  return isGone ? lastMachine(engine.store, chatWork(chatId, agentId ?? '')) : text;
}
