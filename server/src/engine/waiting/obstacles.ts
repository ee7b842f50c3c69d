/** Why an agent can't begin now, in words that everybody in the chat may read. */

import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { firstSentence } from '#prompts/text.ts';
import { roundObstacle } from '#services/rounds/obstacle.ts';
import { startObstacle } from '#services/routines/reasons.ts';
import type { Engine } from '../index.ts';
import { isChatGone } from '../turn/checks.ts';

/** The obstacles that everything but a message waits for: a round that rests, quota, login and cost limit. */
export function agentObstacle(engine: Engine, { agentId, chatId }: WaitingTurn): string | null {
  const resting = roundObstacle(engine, chatId);
  if (resting) return resting;
  const agent = agentId ? engine.store.agent(agentId) : null;
  const obstacle = agent && startObstacle(engine, { chatId }, agent);
  return obstacle ? firstSentence(obstacle) : null;
}

/** Why the agent, which can run, could not carry out actions in its chat. */
export function toolsObstacle({ chatRun }: Engine, { chatId }: WaitingTurn): string | null {
  const obstacle = chatRun.toolsObstacle(chatId);
  return obstacle && firstSentence(obstacle);
}

/** Whether the chat is gone, or the agent that was to answer there. */
export function isPlaceGone({ store }: Pick<Engine, 'store'>, { agentId, chatId }: WaitingTurn): boolean {
  return isChatGone({ store }, { id: chatId }) || (agentId !== null && store.archived(agentId) !== null);
}

/** Why an approved action would fail, although its agent can run: the sign-in of its app has ended. */
export function signInObstacle({ store, apps }: Engine, { ref }: WaitingTurn): string | null {
  const card = store.message(ref)?.card;
  if (card?.type !== 'approval' || card.status !== 'approved') return null;
  const app = apps.lacksSignIn(card.tool);
  return app && `${app.name}: Anmeldung abgelaufen`;
}
