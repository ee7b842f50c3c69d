/** The tool with which an agent delivers a task's result. */

import { fields } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import { cut, unescapeNewlines } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '#services/announce.ts';
import { isTooLongForCard } from '#services/approval/policy/gate-order.ts';
import type { CheckOutcome } from '#services/memory/learning/check.ts';
import { bringBack, newsPlace } from '#services/news-place.ts';
import { asText } from '#services/text.ts';
import { fetchFiles, placeOf, resultPath } from '../files.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep, mustTask } from '../status.ts';
import { unreadNews } from '../supplements/news.ts';
import { ABORTED } from './ask.ts';

/** The result is checked before delivery if the run had more tool calls than this. */
const SHORT_TASK_STEPS = 6;

/** The maximum number of files, and of links, in one result. Opening each file briefly blocks the event loop. */
const LIST_MAX = 200;

export function reportResultTool(engine: TasksEngine, run: RunContext): McpToolDef {
  return {
    name: 'report_result',
    description:
      'Liefert das fertige Ergebnis des Auftrags an den Nutzer (Markdown). Genau einmal, am Ende; nach einer späteren Änderung wieder, mit dem ganzen neuen Ergebnis. Dateien relativ zu deinem Arbeitsordner.',
    inputSchema: schema(
      {
        title: { type: 'string' },
        content: text('Markdown: Ergebnis, Tabellen, Quellen.'),
        files: {
          type: 'array',
          items: { type: 'string' },
          description: 'Erstellte Dateien (Pfad relativ zum Arbeitsordner).',
        },
        links: {
          type: 'array',
          items: schema({ title: { type: 'string' }, url: { type: 'string' } }, ['url']),
        },
      },
      ['title', 'content'],
    ),
    handler: (args, { signal }) => reportResult(engine, run, args, signal),
  };
}

/**
 * Runs the gates in a fixed order: unread words of the person, the length, the check, the abort
 * signal, then unread words once more. A call must pass them all before `deliver` stores a card.
 * Except for the length error, the agent reads the outcome as the returned string.
 */
async function reportResult(
  engine: TasksEngine,
  run: RunContext,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<string> {
  const { learning } = engine;
  const task = mustTask(engine, run.taskId);
  // Asked before the check, so a result that already misses the person's words is held back
  // without checking it.
  const noteBefore = unreadNews(engine, run, signal);
  if (noteBefore) return resultHeldBack(engine, run, noteBefore);
  // Measures the whole arguments, so one huge link is refused just like long content.
  if (isTooLongForCard(args)) {
    throw new Error(
      'Das Ergebnis ist zu lang für den Chat. Schreib es in eine Datei, nenn sie unter files und fass es hier zusammen.',
    );
  }

  const title = asText(args.title).trim() || task.title;
  const content = unescapeNewlines(asText(args.content));
  const names = listOf(args.files).map(asText);
  // All four conditions must hold. A run with 6 tool steps is still short and one with 7 is not.
  // One named file is enough to make it not short, even if that file does not exist.
  const short =
    !run.planned && task.plan.length === 0 && (run.toolSteps ?? 0) <= SHORT_TASK_STEPS && names.length === 0;
  const check = await learning.beforeResult(task, { title, content, files: names }, { short });
  const checkText = check && checkStep(check);
  if (checkText) addStep(engine, run, 'check', 'internal', checkText, 'auto');
  if (check?.result === 'returned') {
    // The message is the answer to this call and also stays on the run. No card is stored, and a
    // later call passes through all the gates again.
    run.checkReturned = check.message;
    return check.message;
  }
  // An aborted call cannot take supplements, so its result would ignore them.
  if (signal.aborted) return ABORTED;

  // Do not await anything from here on. A supplement that arrived in between would never reach the agent.
  const note = unreadNews(engine, run, signal);
  if (note) return resultHeldBack(engine, run, note);
  // `path` is null for a name that cannot be delivered. The name stays beside it so that the
  // answer can quote it.
  const files = names.map((name) => ({ name, path: resultPath(engine, run, name) }));
  // `path ?? []` turns null into an empty array, which `flatMap` drops. The set lists a file once
  // even if two names lead to it.
  const paths = new Set(files.flatMap(({ path }) => path ?? []));
  deliver(engine, run, task.chatId, {
    type: 'result',
    taskId: run.taskId,
    title: cut(title, 160),
    content,
    files: [...paths].map((path) => ({ name: path, path })),
    links: linksOf(args.links),
    status: 'new',
  });
  // The card is already stored here. Missing files change the answer to the agent, not the
  // delivery.
  const missing = files.filter(({ path }) => path === null).map(({ name }) => `„${name}“`);
  if (missing.length === 0) return 'Ergebnis an den Nutzer übergeben. Schließ jetzt mit einem Satz ab.';
  return `Ergebnis an den Nutzer übergeben, aber ohne ${missing.join(', ')}. Das ist keine Datei in deinem Arbeitsordner, die er öffnen darf. Braucht er sie, leg sie dort ab und ruf report_result noch einmal auf. Sonst schließ jetzt mit einem Satz ab.`;
}

/**
 * Logs the hold-back as a step and builds the agent's answer around `note`. Both looks for unread
 * words in `reportResult` end here.
 */
function resultHeldBack(
  engine: Pick<Engine, 'tasks' | 'store' | 'emit'>,
  run: RunContext,
  note: string,
): string {
  const text = 'Ergebnis zurückgehalten — der Nutzer hat den Auftrag ergänzt';
  addStep(engine, run, 'supplement', 'internal', text, 'auto');
  const heldBack = `Noch nicht abgegeben. ${note}`;
  // A granted app ends this run, and the next one delivers the result.
  if (run.restart) return heldBack;
  run.supplementReturned = `${heldBack}\nPass das Ergebnis daran an und ruf report_result danach noch einmal auf.`;
  return run.supplementReturned;
}

/**
 * Gives the text of the step, or null if none should be logged. There is no default case, so under
 * strict null checks a new kind of outcome fails to compile until it is handled here.
 */
function checkStep(check: CheckOutcome): string | null {
  switch (check.result) {
    case 'returned':
      return `Vor der Abgabe ist aufgefallen: ${check.note}`;
    case 'passed':
      return 'Vor der Abgabe geprüft — passt.';
    case 'revised':
      return 'Nachgebessert und abgegeben.';
    case 'skipped':
      return null;
  }
}

/** Stores the result. If the lists do not show its chat, people find it all the same. */
function deliver(engine: TasksEngine, run: RunContext, chatId: string, card: CardOf<'result'>): void {
  const { store, media, artifacts } = engine;
  const { agentId, taskId } = run;
  // The notice or the return of the chat belongs to the same transaction as the message, so the
  // two are stored together.
  const message = store.transaction(() => {
    const place = newsPlace(store, chatId);
    if (place?.project) tellPeople(engine, chatId, `Ergebnis „${card.title}“ ist da.`, { taskId });
    else if (place) bringBack(store, place.chat);
    return store.addMessage({ chatId, author: 'agent', agentId, taskId, card });
  });
  run.result = true;
  // Read before the fetch starts, because the agent may call more tools while it runs.
  // `fetchedSteps` then claims no step that came later.
  const steps = run.toolSteps ?? 0;
  // Not awaited, so that `deliver` stays synchronous for its caller.
  void fetchFiles(engine, run).then((areHere) => {
    if (areHere) run.fetchedSteps = steps;
  });
  // The card is stored by now. An error with its files is logged, and the result still reaches the
  // chat.
  try {
    if (card.files.length > 0) {
      const where = { chatId, taskId, agentId };
      const artifactSource = artifacts.resultSource(taskId, card.files);
      // Compares by identity, so `resultSource` has to return an element of `card.files`, not a
      // copy.
      const shown = card.files.filter((file) => file !== artifactSource);
      const places = shown.map(({ path }) => placeOf(run, path));
      media.toMessage(where, message.id, media.resultFiles(where, places));
    }
  } catch (error) {
    console.warn('[norvd] Ergebnis-Dateien', error);
  }
  // Read again so that the event carries what `toMessage` may have added to the stored message.
  engine.emitMessage(store.message(message.id) ?? message, true);
  addStep(engine, run, 'result', 'internal', `Ergebnis geliefert: ${card.title}`, 'auto');
}

function linksOf(value: unknown): CardOf<'result'>['links'] {
  return listOf(value).flatMap((item) => {
    const url = asText(fields(item).url);
    return url ? [{ title: asText(fields(item).title) || url, url }] : [];
  });
}

/**
 * Anything but an array counts as empty. Of 250 entries the first 200 are kept, and the rest are
 * dropped silently.
 */
function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value.slice(0, LIST_MAX) : [];
}
