/*
 * Hands part of an agent's work to a colleague from within a chat turn. The handler condenses the
 * turn into options, and `askColleague` then runs its checks from cheap to specific: where the run
 * comes from, what the agent may do, who the colleague is, whether that colleague can take the
 * work, and whether the texts are complete. Only after the last check does `giveTask` create the
 * task. The model sees just the `message` of the answer, so each refusal has to say in words what
 * to do instead.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import { singleLine } from '@norv/shared/text';
import { withDeliveryNote } from '#prompts/delivery-note.ts';
import { inertLine } from '#prompts/result-block.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText } from '#services/text.ts';
import { chatWithSamePerson } from '../chats/project-chats.ts';
import type { Engine } from '../index.ts';
import type { AskColleagueOptions, ToolAnswer, ToolHandler } from '../types.ts';
import {
  agentsIn,
  type DelegationRules,
  delegationRefusal,
  giveTask,
  namesOf,
  refused,
  workerRefusal,
} from './delegation.ts';
import { toolFlags } from './turn-flags.ts';

/**
 * Limit and German wordings with which `delegationRefusal` judges this tool. The texts address the
 * agent, because they reach it as the tool's answer.
 */
const RULES: DelegationRules = {
  max: 3,
  tasks: 'Teilaufträge, die du abgegeben hast',
  observer: 'Als Beobachter (L0) gibst du keine Aufträge ab — sag dem Nutzer, wer das übernehmen könnte.',
  unasked:
    'Aus einem Weckruf heraus gibst du keine Teilaufträge ab — schlag es dem Nutzer in 1–2 Sätzen vor.',
};

/**
 * A routine of the user lifts the lock but not the flag: with `unasked` and `userRoutine` both
 * true, `isLocked` is false, while `toolFlags` still receives true.
 */
export const askColleagueTool: ToolHandler = (engine, turn, args) => {
  const unasked = turn.unasked();
  const { agent, chat, context, external } = turn;
  const { chain, run } = context;
  const flags = toolFlags(engine, turn, unasked);
  const isLocked = unasked && !turn.userRoutine;
  const options = { unasked: isLocked, external, chain, fromMessage: context.fromMessage(), flags, run };
  return askColleague(engine, agent, chat, args, options).message;
};

/** Gives a colleague part of the agent's work as a task. The agent is woken with the result and then continues. */
function askColleague(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  args: Record<string, unknown>,
  options: AskColleagueOptions,
): ToolAnswer {
  // Checked here because `delegationRefusal` below is given `unasked` but not `external`.
  if (options.external) {
    return refused(
      'Aus einem Lauf von außen (Webhook, Artefakt) gibst du keine Teilaufträge ab — sag im Text, wer helfen kann.',
    );
  }
  const forbidden = delegationRefusal(engine, agent, chat, options.unasked, RULES);
  if (forbidden) return refused(forbidden);
  const agents = agentsIn(engine, chat.id);
  const colleague = namedAgent(agents, args.agent);
  if (!colleague) {
    const others = agents.filter(({ id, incognito }) => id !== agent.id && !isCeo(id) && !incognito);
    return refused(
      sameNameRefusal(agents, args.agent) ??
        `Keinen Kollegen „${inertLine(asText(args.agent))}“ gefunden. Kollegen: ${namesOf(others)}`,
    );
  }
  // Needs the resolved colleague, and the chain of agents that the request has already passed
  // through.
  const obstacle = workerRefusal(engine, agent, chat, colleague, options.chain);
  if (obstacle) return refused(obstacle);

  // Trimming comes before the check, so a title or brief of mere spaces counts as missing. `then`
  // becomes a single line because it ends up inside the sentence of the promise.
  const title = asText(args.title).trim();
  const brief = asText(args.brief).trim();
  const next = singleLine(asText(args.then));
  if (!title || !brief) {
    return refused('title und brief fehlen — der Kollege sieht nur, was du ihm hier mitgibst.');
  }
  if (!next) return refused('then fehlt — was machst du mit dem Ergebnis? Ein Satz in Ich-Form.');
  const workerChat = chatWithSamePerson(engine, chat, colleague.id);
  if (!workerChat) return refused(`${colleague.name} hat keinen Chat.`);

  // No refusal follows this call. The colleague gets the brief plus an excerpt of the agent's
  // conversation as context.
  const task = giveTask(engine, {
    delegator: agent,
    chat,
    worker: colleague,
    workerChat,
    title,
    description: withDeliveryNote(brief, agent.name, Boolean(workerChat.projectId)),
    context: `Von ${agent.name} als Teilauftrag an dich gegeben. Auszug aus dem Gespräch von ${agent.name} mit dem Nutzer:\n${engine.chatExcerpt(chat.id)}`,
    origin: undefined,
    fromMessage: options.fromMessage,
    flags: options.flags,
    // Built from the created task. For Ada, „Logo“ and „ich baue es ein“ it reads: Sobald Ada
    // „Logo“ fertig hat: ich baue es ein.
    promise: (task) => `Sobald ${colleague.name} „${task.title}“ fertig hat: ${next}`,
    run: options.run,
  });
  return {
    ok: true,
    message: `Teilauftrag „${task.title}“ an ${colleague.name} gegeben (id ${task.id}). Kosten und Freigaben laufen über ${colleague.name}, höchstens mit deiner Stufe. Du wirst geweckt, sobald ${colleague.name} fertig ist, und machst dann weiter. Sag dem Nutzer jetzt nur in einem Satz, was passiert — kein hand_off dazu.`,
  };
}
