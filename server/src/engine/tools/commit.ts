/*
 * Stores an agent's promise as a commitment and returns the words the agent reads next. A run from
 * outside is turned away before anything is stored. Otherwise the turn's flags go into the
 * commitment, so that the later wake-up keeps this turn's restrictions.
 */
import { sentences } from '#prompts/text.ts';
import { quietNote } from '#services/devices/push/quiet-hours.ts';
import type { ToolHandler } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';
import { toolFlags } from './turn-flags.ts';

/** The tool `commit`, with which an agent promises the person to do something later. */
export const commitTool: ToolHandler = (engine, turn, args) => {
  const unasked = turn.unasked();
  const { agent, chat, context, external } = turn;
  if (external) {
    return 'Aus einem Lauf von außen (Webhook, Artefakt) gibst du keine Zusagen. Sag im Text, was als Nächstes passiert.';
  }
  const flags = toolFlags(engine, turn, unasked);
  const { message, commitment } = createCommitment(engine, agent, chat, args, 'agent', {
    isWake: unasked || context.group?.wake === true,
    flags,
  });
  // Without a commitment the message is the refusal, and the run's counter must stay as it is.
  if (!commitment) return message;
  context.run.commitments += 1;
  const person = flags.requestedBy ?? engine.store.chatOwner(chat.id);
  return sentences(message, commitment.due && quietNote(engine, person, [new Date(commitment.due)]));
};
