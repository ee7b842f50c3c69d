/** The CEO's delegation of tasks to other agents. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { CEO_MAX_DELEGATIONS, type CeoRunContext, unaskedNow } from '#services/ceo/index.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import type { TaskOrigin } from '#services/tasks/types.ts';
import { asText } from '#services/text.ts';
import type { Engine } from '../index.ts';
import {
  agentsIn,
  type DelegationRules,
  delegationRefusal,
  giveTask,
  namesOf,
  refused,
  workerRefusal,
} from '../tools/delegation.ts';
import type { ToolAnswer } from '../types.ts';

/** The CEO decides approvals by these words, and a person may add what must not happen below a pasted mail. */
const ORIGIN_MAX = 20_000;

/**
 * The limit and the refusals that delegationRefusal uses for the CEO. The texts are read by the
 * model, so they also say what it can do instead, such as making a suggestion to the user.
 */
const RULES: DelegationRules = {
  max: CEO_MAX_DELEGATIONS,
  tasks: 'Aufträge, die du vergeben hast',
  observer:
    'Als Beobachter (L0) vergibst du keine Aufträge selbst — schlag dem Nutzer vor, wem du was geben würdest.',
  unasked: 'Aus einem Weckruf heraus vergibst du keine Aufträge — schlag es dem Nutzer in 1–2 Sätzen vor.',
};

/**
 * Checks first whether the CEO may delegate at all, then the worker, its chat and the two texts.
 * Each failure comes back as an answer that the model can react to, and giveTask runs only after
 * all checks, so a refusal creates no task.
 */
export function delegateTask(
  engine: Engine,
  ceo: Agent,
  conversation: Chat,
  args: Record<string, unknown>,
  context: CeoRunContext,
): ToolAnswer {
  const unasked = unaskedNow(context);
  const { store } = engine;
  // A routine may delegate although nobody has asked just now. The flag itself stays set, so such
  // a task still gets no origin below.
  const forbidden = delegationRefusal(engine, ceo, conversation, unasked && !context.routine, RULES);
  if (forbidden) return refused(forbidden);
  const agents = agentsIn(engine, conversation.id);
  const worker = namedAgent(agents, args.agent);
  if (!worker) {
    // The CEO is left out of the names offered, since it should pick somebody else.
    const others = agents.filter(({ id }) => !isCeo(id));
    return refused(
      sameNameRefusal(agents, args.agent) ??
        `Keinen Agenten „${inertLine(asText(args.agent))}“ gefunden. Agenten: ${namesOf(others)}`,
    );
  }
  const obstacle = workerRefusal(engine, ceo, conversation, worker, context.chain);
  if (obstacle) return refused(obstacle);
  // The worker's chat with the same person who talks to the CEO, or with the owner if the
  // conversation has no person of its own.
  const workerChat = store.chatForAgent(worker.id, store.chatOwner(conversation.id) ?? OWNER_ID);
  if (!workerChat) return refused(`${worker.name} hat keinen Chat.`);
  // Trimmed before the check, so a title or brief of spaces alone counts as missing.
  const title = asText(args.title).trim();
  const brief = asText(args.brief).trim();
  if (!title || !brief) {
    return refused('title und brief fehlen — der Agent sieht nur, was du ihm hier mitgibst.');
  }

  const task = giveTask(engine, {
    delegator: ceo,
    chat: conversation,
    worker,
    workerChat,
    title,
    description: brief,
    context: `Vom ${ceo.name} (CEO) an dich delegiert. Auszug aus seinem Gespräch mit dem Nutzer:\n${engine.chatExcerpt(conversation.id)}`,
    origin: (!unasked && delegationOrigin(engine, conversation, context)) || undefined,
    fromMessage: context.fromMessage,
    flags: { call: context.call === true, chain: context.chain },
    // A function, because it quotes the title of the task that giveTask creates.
    promise: (task) => `Ich fasse dir das Ergebnis von ${worker.name} zu „${task.title}“ zusammen.`,
    run: context.run,
  });
  return {
    ok: true,
    message: `Auftrag „${task.title}“ an ${worker.name} vergeben (id ${task.id}). Kosten und Freigaben laufen über ${worker.name}, höchstens mit deiner Stufe. Du wirst geweckt, sobald er fertig ist, und fasst dem Nutzer dann das Ergebnis zusammen. Antworte jetzt nur mit 1–2 Sätzen.`,
  };
}

/**
 * The person's message behind a delegation, which the CEO may later use to decide approvals. Null if anybody else could
 * have written the text or influenced the turn that answers it.
 */
export function delegationOrigin(
  { store, tasks, foreignTurns }: Pick<Engine, 'store' | 'tasks' | 'foreignTurns'>,
  conversation: Chat,
  { chain, call, external, wake, fromMessage }: CeoRunContext,
): TaskOrigin | null {
  // Each of these means that something other than a direct message from the person may have led to
  // this turn.
  if (chain.length > 0 || call || external || wake || !fromMessage) return null;
  if (foreignTurns.has(conversation.id)) return null;
  const message = store.message(fromMessage);
  const person = store.chatOwner(conversation.id) ?? OWNER_ID;
  // The person always has a value here, so a message without a userId fails as well, as does one
  // by another member or from another chat.
  if (message?.chatId !== conversation.id || message.author !== 'human' || message.userId !== person) {
    return null;
  }
  // The author "human" alone proves too little: the text may have been written by Norvd or copied
  // in a hand-off.
  if (tasks.isWrittenByNorvd(message.id) || isHandOffCopy({ store }, message.id)) return null;
  // A message of spaces alone, for example one that only carries a file, gives no origin.
  const text = cut(message.text.trim(), ORIGIN_MAX);
  return text ? { chatId: conversation.id, messageId: message.id, text } : null;
}
