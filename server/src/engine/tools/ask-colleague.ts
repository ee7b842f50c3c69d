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
  delegationRefusal,
  giveTask,
  levelNow,
  limitRefusal,
  namesOf,
  refused,
  workObstacle,
} from './delegation.ts';
import { toolFlags } from './turn-flags.ts';

/** The maximum number of unfinished tasks that an agent may have given to colleagues. */
const AGENT_MAX_ASKS = 3;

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
  const forbidden = whyNotNow(engine, agent, chat, options);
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
  const obstacle = whyNot(engine, agent, chat, colleague, options.chain);
  if (obstacle) return refused(obstacle);

  const title = asText(args.title).trim();
  const brief = asText(args.brief).trim();
  const next = singleLine(asText(args.then));
  if (!title || !brief) {
    return refused('title und brief fehlen — der Kollege sieht nur, was du ihm hier mitgibst.');
  }
  if (!next) return refused('then fehlt — was machst du mit dem Ergebnis? Ein Satz in Ich-Form.');
  const workerChat = chatWithSamePerson(engine, chat, colleague.id);
  if (!workerChat) return refused(`${colleague.name} hat keinen Chat.`);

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
    promise: (task) => `Sobald ${colleague.name} „${task.title}“ fertig hat: ${next}`,
    run: options.run,
  });
  return {
    ok: true,
    message: `Teilauftrag „${task.title}“ an ${colleague.name} gegeben (id ${task.id}). Kosten und Freigaben laufen über ${colleague.name}, höchstens mit deiner Stufe. Du wirst geweckt, sobald ${colleague.name} fertig ist, und machst dann weiter. Sag dem Nutzer jetzt nur in einem Satz, was passiert — kein hand_off dazu.`,
  };
}

function whyNotNow(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  { external, unasked }: AskColleagueOptions,
): string | null {
  if (external) {
    return 'Aus einem Lauf von außen (Webhook, Artefakt) gibst du keine Teilaufträge ab — sag im Text, wer helfen kann.';
  }
  if (unasked) {
    return 'Aus einem Weckruf heraus gibst du keine Teilaufträge ab — schlag es dem Nutzer in 1–2 Sätzen vor.';
  }
  if (levelNow(engine, agent) === 'L0') {
    return 'Als Beobachter (L0) gibst du keine Aufträge ab — sag dem Nutzer, wer das übernehmen könnte.';
  }
  const limit = limitRefusal(engine, chat);
  if (limit) return limit;
  return delegationRefusal(engine, agent, chat, {
    max: AGENT_MAX_ASKS,
    what: 'Teilaufträge, die du abgegeben hast',
  });
}

function whyNot(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  colleague: Agent,
  chain: readonly string[],
): string | null {
  if (colleague.id === agent.id) return 'Das bist du selbst — eigene Arbeit erledigst du selbst.';
  if (isCeo(colleague.id)) {
    return 'Den CEO bittest du nicht um Teilaufträge. Gehört die ganze Bitte zu jemand anderem, nimm hand_off.';
  }
  // The agent would be woken without the result, because nothing of an incognito agent's work reaches other chats.
  if (colleague.incognito) {
    return `${colleague.name} ist inkognito und gibt keine Ergebnisse weiter. Der Nutzer kann direkt mit ${colleague.name} sprechen.`;
  }
  if (chain.includes(colleague.id)) {
    return `${colleague.name} hat dir die Bitte gerade weitergereicht — mach es selbst oder frag jemand anderen.`;
  }
  return workObstacle(engine, colleague, chat);
}
