import type { ToolHandler } from '../types.ts';
import { handBackWake, markHandBack } from './hand-back.ts';

/** The tool `commit`, with which an agent promises the person to do something later. */
export const commitTool: ToolHandler = (engine, turn, args) => {
  const unasked = turn.unasked();
  const { agent, chat, context, external } = turn;
  if (external) {
    return 'Aus einem Lauf von außen (Webhook, Artefakt) gibst du keine Zusagen. Sag im Text, was als Nächstes passiert.';
  }
  const { message, commitment } = engine.createCommitment(agent, chat, args, 'agent', {
    wake: context.wakeCall,
  });
  if (commitment) {
    context.run.commitments += 1;
    const capped = (context.call && unasked) || handBackWake(engine, agent, context.wakeCall);
    if (capped) markHandBack(engine, commitment.id);
  }
  return message;
};
