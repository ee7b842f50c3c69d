/** The additional tools of an agent in a round: pass, ask a colleague to do a task, and close a work round. */

import { mentionTokens } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { RunCounters } from '#engine/types.ts';
import { inertLine } from '#prompts/result-block.ts';
import { handedOn, joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { asText } from '#services/text.ts';
import { emitState, postNote } from './announce.ts';
import { readableText } from './mentions.ts';
import type { Turn } from './pass/state.ts';
import { roundAgents } from './people.ts';
import type { GroupRun, RoundsEngine } from './types.ts';
import { closeRound } from './work.ts';

const PASS_REASON_MAX = 120;
const TITLE_MAX = 120;
/** The largest number of characters of a title that notes and reasons quote. */
const QUOTED_TITLE_MAX = 80;
/** A colleague's prompt quotes a description of this length whole. */
const DESCRIPTION_MAX = 15_000;
const REASON_MAX = 300;

/** The tool with which an agent says that it has nothing to add. Its post becomes a note. */
export function passTool(run: RunCounters): McpToolDef {
  return {
    name: 'group_pass',
    description:
      'Du bist in der Runde dran, hast aber nichts beizutragen. Dann statt einer Antwort aufrufen — es erscheint kein Beitrag, nur eine leise Zeile.',
    inputSchema: schema({ reason: text('Warum, in ein paar Worten, z. B. „warte auf Emils Ergebnis“') }, []),
    handler: async ({ reason }) => {
      run.passed = cut(singleLine(readableText(reason)), PASS_REASON_MAX);
      return 'Gepasst. Schreib jetzt nichts mehr.';
    },
  };
}

/** The post in which an agent uses its tools. */
interface Post {
  run: RunCounters;
  group: GroupRun;
  /** On whose word the agent speaks. */
  flags(): TaskFlags;
}

/** The agent's other tools for this post. */
export function roundTools(
  engine: RoundsEngine,
  agent: Agent,
  { id: chatId }: Chat,
  post: Post,
): McpToolDef[] {
  const members = engine.store.groupMembers(chatId);
  const hasColleagues = members.some(({ agentId }) => agentId !== agent.id);
  const isLead = members.some(({ agentId, role }) => agentId === agent.id && role === 'lead');
  return [
    ...(hasColleagues ? [requestTaskTool(engine, chatId, agent.id, post)] : []),
    ...(isLead && engine.groups.workMode(chatId)
      ? [closeRoundTool(engine, chatId, agent.id, post.group)]
      : []),
  ];
}

function requestTaskTool(engine: RoundsEngine, chatId: string, askerId: string, post: Post): McpToolDef {
  return {
    name: 'request_task',
    description:
      'Bittet einen Kollegen in dieser Runde um einen Auftrag (Recherche, Datei, Entwurf). Er entscheidet selbst; ab Vertrauensstufe L2 startet der Auftrag direkt — mit seinen Rechten, Freigaben höchstens mit deiner Stufe. Das Ergebnis erscheint in der Runde.',
    inputSchema: schema({
      to: text('Kollege in der Runde: Name oder ID (bei gleichen Namen die ID)'),
      title: text('Kurzer Titel des Auftrags, max. 80 Zeichen'),
      description: text(
        'Was genau zu tun ist und wie das Ergebnis aussehen soll — alles Nötige, der Kollege sieht nur das hier und den Verlauf der Runde',
      ),
      reason: text('Warum dieser Kollege, ein Satz, z. B. „Emil kennt die Zahlen“'),
    }),
    handler: async (args) => requestTask(engine, chatId, askerId, args, post),
  };
}

function closeRoundTool(
  engine: RoundsEngine,
  chatId: string,
  agentId: string,
  { cycleId }: GroupRun,
): McpToolDef {
  return {
    name: 'close_round',
    description:
      'Nur für die Leitung einer Arbeitsrunde: Das Ziel ist erreicht — Runde abschließen. Zusammenfassung und Ergebnisse gehen als Karte an die Menschen der Runde; danach ist die Runde wieder ein Gespräch.',
    inputSchema: schema(
      {
        summary: text(
          'Was zum Ziel herausgekommen ist, als kurzes Markdown — für jemanden, der nicht mitgelesen hat',
        ),
        results: {
          type: 'array',
          items: { type: 'string' },
          description: 'Ergebnisse in Stichpunkten: Artefakte, Dateien, Entscheidungen — mit Namen',
        },
      },
      ['summary'],
    ),
    handler: async (args) => closeRound(engine, chatId, agentId, args, cycleId),
  };
}

/** A task that one agent asks another one to do. */
interface TaskRequest {
  chatId: string;
  asker: Agent;
  target: Agent;
  title: string;
  description: string;
  reason: string;
  post: Post;
}

/**
 * Asks a colleague to do a task, and returns the answer for the asking agent. A trusted colleague's task starts at
 * once. Any other colleague gets a turn and decides. If a wake-up or an outsider caused the post, trusted colleagues
 * are asked first, too.
 */
function requestTask(
  engine: RoundsEngine,
  chatId: string,
  askerId: string,
  args: Record<string, unknown>,
  post: Post,
): string {
  const { store } = engine;
  const asker = store.agent(askerId);
  if (!asker || store.chatDeleted(chatId)) return 'Die Runde gibt es nicht mehr.';
  const found = findColleague(engine, chatId, askerId, asText(args.to));
  if (typeof found === 'string') return found;
  const target = store.archived(found.agentId) ? null : store.agent(found.agentId);
  if (!target) return `${found.name} gibt es nicht mehr.`;

  const title = cut(singleLine(readableText(args.title)), TITLE_MAX);
  const description = readableText(args.description).trim();
  if (!title || !description) {
    return 'title und description fehlen — der Kollege sieht nur, was du hier mitgibst.';
  }
  if (description.length > DESCRIPTION_MAX) {
    return `description ist zu lang (max. ${DESCRIPTION_MAX} Zeichen) — fass dich kürzer, oder teil die Arbeit auf.`;
  }
  const reason = cut(singleLine(readableText(args.reason)), REASON_MAX);
  const request = { chatId, asker, target, title, description, reason, post };
  if (post.group.wake || post.group.external) {
    return ask(engine, request, 'aus einem Weckruf startet nichts direkt');
  }
  return target.level === 'L2' || target.level === 'L3'
    ? startTask(engine, request)
    : ask(engine, request, `${target.name} steht auf ${target.level}, da startet nichts direkt`);
}

/** Finds the colleague by id, mention or name. Returns a German sentence with the reason if there is none. */
function findColleague(
  engine: RoundsEngine,
  chatId: string,
  askerId: string,
  reference: string,
): { agentId: string; name: string } | string {
  const to = cut(
    singleLine(reference)
      .replace(/^@(?!\[)/, '')
      .trim(),
    TITLE_MAX,
  );
  const wanted = mentionTokens(to)[0]?.id ?? to;
  const members = roundAgents(engine, chatId);
  const sameName = members.filter(({ name }) => name.toLowerCase() === wanted.toLowerCase());
  const found = members.find(({ agentId }) => agentId === wanted) ?? (sameName.length === 1 && sameName[0]);
  if (found) {
    return found.agentId === askerId
      ? 'Das bist du selbst — eigene Arbeit legst du mit create_task an.'
      : found;
  }
  const others = members.filter(({ agentId }) => agentId !== askerId);
  const list = others.map(({ agentId, name }) => `${name} (${agentId})`).join(', ') || 'keine';
  return sameName.length > 1
    ? `„${to}“ gibt es mehrmals in der Runde — nimm die ID: ${list}`
    : `„${to}“ ist nicht in dieser Runde. Kollegen hier: ${list}`;
}

function startTask(engine: RoundsEngine, request: TaskRequest): string {
  const { store, tasks } = engine;
  const { chatId, asker, target, title, description, post } = request;
  const { cycleId, fromMessage } = post.group;
  const obstacle = engine.chatObstacle(target, chatId);
  if (obstacle) return `${target.name} kann gerade nicht arbeiten: ${obstacle}`;
  const note = `${asker.name} → Auftrag für ${target.name}: ${truncate(title, QUOTED_TITLE_MAX)}`;
  postNote(engine, chatId, { kind: 'speaker', agentId: target.id, text: note, cycleId });
  const task = tasks.create(
    target,
    chatId,
    { title, description },
    fromMessage,
    engine.chatExcerpt(chatId),
    { by: asker.id, sourceChatId: chatId, sourceMessage: fromMessage },
    post.flags(),
  );
  post.run.tasks.push(task.id);
  store.audit(asker.id, 'group.task_requested', chatId, { to: target.id, task: task.id, direct: true });
  return `Auftrag „${task.title}“ für ${target.name} gestartet (id ${task.id}). ${target.name} arbeitet ihn mit seinen Rechten ab, Freigaben höchstens mit deiner Stufe (${asker.level}); das Ergebnis erscheint in der Runde. Schreib jetzt nur noch 1–2 Sätze.`;
}

/** Writes the request into the round, and plans the colleague's turn if the post's pass is still current. */
function ask(engine: RoundsEngine, request: TaskRequest, why: string): string {
  const { store, groups } = engine;
  const { chatId, asker, target, title, description, reason, post } = request;
  const { cycleId } = post.group;
  const flags = handedOn(asker.id, post.flags());
  const line = `${asker.name} bittet ${target.name} um Hilfe: „${title}“${reason && ` — ${reason}`}`;
  const message = store.transaction(() => {
    const stored = store.addMessage({ chatId, author: 'system', text: `${line}\n\n${description}` });
    store.setMessageGroup(stored.id, { cycleId });
    store.audit(asker.id, 'group.task_requested', chatId, { to: target.id, direct: false });
    return stored;
  });
  engine.emitMessage(message, false);

  const { live, kept } = groups.passes;
  const current = live.get(chatId);
  // All others read the request, too, also if the asking agent says nothing else.
  if (current?.cycleId === cycleId) current.flags = joinFlags(current.flags, flags);
  const plan = [current, current?.late, kept.get(chatId)].find((one) => one?.cycleId === cycleId);
  const planned = plan?.queue.find(({ agentId }) => agentId === target.id);
  if (planned) {
    planned.messageIds = [...planned.messageIds, message.id];
    planned.flags = joinFlags(planned.flags, flags);
    // A wake-up that a new message puts off comes again by itself.
    if (!planned.wakeId) planned.askedBy ??= 'agent';
  } else if (plan) {
    const quoted = inertLine(truncate(title, QUOTED_TITLE_MAX));
    const turn: Turn = {
      agentId: target.id,
      reason: `${inertLine(asker.name)} bittet dich um einen Auftrag: „${quoted}“. Entscheide selbst: übernimm ihn mit create_task — oder sag kurz, warum nicht.`,
      threadId: null,
      messageIds: [message.id],
      askedBy: 'agent',
      // Count this turn in any case. Two agents that pass and ask each other would otherwise never reach a limit.
      again: true,
      flags,
    };
    plan.queue.push(turn);
    emitState(engine, chatId);
  }
  return `Bitte an ${target.name} gestellt (${why}) — ${target.name} ist als Nächstes dran und entscheidet selbst. Schreib jetzt nur noch 1–2 Sätze.`;
}
