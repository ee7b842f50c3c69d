import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import type { Engine } from '../../index.ts';
import { agentObstacle, isPlaceGone } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { continueInChat } from '../start.ts';

/** The agent reads this prompt together with a note that its last answer was cut off. */
const CONTINUE = 'Mach mit deiner letzten Antwort weiter.';

/**
 * An answer that was cut off when the person's machine was lost. `ref` is the answered message, and `text` the device id.
 */
export const machine: CauseActions = {
  obstacle: (engine, entry) => machineObstacle(engine, entry) ?? agentObstacle(engine, entry),

  // An interrupted answer needs no turn of its own once the person has written again: the turn of the new message goes
  // on with the answer.
  isGone: (engine, entry) =>
    isPlaceGone(engine, entry) || engine.store.newestHumanMessage(entry.chatId) !== entry.ref,

  start: (engine, { chatId, ref }, start) =>
    continueInChat(engine, chatId, start, () => ({ text: CONTINUE }), ref),

  // The answer that was cut off says that it goes on.
  waiting: () => null,

  over: (engine, [entry], { kind }) =>
    kind === 'old' && entry
      ? `Die letzte Antwort brach ab, und ${engine.projects.deviceName(entry.text ?? '')} war seitdem nicht da. Brauchst du sie noch, schreib noch einmal.`
      : null,
};

/** Null also for a machine that is gone for ever: then the agent goes on on the server. */
function machineObstacle(engine: Engine, { text: deviceId }: WaitingTurn): string | null {
  if (!deviceId || engine.machineState(deviceId) === 'gone') return null;
  const node = engine.computer?.node(deviceId);
  return node?.isSettled && runsComputers(node)
    ? null
    : `${engine.projects.deviceName(deviceId)} ist nicht bereit`;
}
