/** The tools with which an agent asks its person a question or asks for an app, and waits for the answer. */

import { isRecord, listOf } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { isTitled } from '#services/approval/distinct-title.ts';
import { APP_REQUESTS_SCHEMA, APP_REQUESTS_TOOL } from '#services/apps/requests/tool.ts';
import { announceTaskNews } from '#services/ceo/task-news.ts';
import { asText } from '#services/text.ts';
import { ASK_AGAIN, appGranted, insteadResult } from '../cards/texts.ts';
import { canContinue, suspendRun } from '../cards/waits.ts';
import { screenFor } from '../screen.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep, mustTask } from '../status.ts';
import { unreadNews } from '../supplements/news.ts';
import type { Verdict } from '../types.ts';

/** The answer of a call whose run was stopped. */
export const ABORTED = 'Abgebrochen.';

/**
 * Lengths are counted in UTF-16 units, as `length` gives them, on the agent's own wording. The
 * task's title that `distinctQuestion` may put in front comes on top, so a stored question can
 * exceed this number.
 */
const QUESTION_MAX = 2000;
const OPTION_MAX = 500;
/**
 * Used twice: as `maxItems` in the schema that the agent sees, and again in `assertFits`, which
 * turns a longer list into an error the agent can act on.
 */
const OPTIONS_MAX = 4;

const NO_ANSWER = 'Keine Antwort.';
/**
 * Added to an answer only if a screenshot was made, because framing a text on the page can move
 * the browser away from where the agent last saw it.
 */
const SCROLL_NOTE =
  ' (Für den Ausschnitt ist die Seite womöglich gescrollt — sieh sie dir vor dem nächsten Klick neu an.)';

export function askQuestionTool(engine: TasksEngine, run: RunContext): McpToolDef {
  return {
    name: 'ask_question',
    description:
      'Stellt dem Nutzer eine Rückfrage, wenn eine echte Lücke besteht. Wartet auf die Antwort. Geht es um etwas, das du gerade im Browser deines eigenen Computers siehst (zwei Konten, ein unklares Feld), zeig es mit `screen` — dann sieht der Nutzer, was du siehst.',
    inputSchema: schema(
      {
        question: { type: 'string' },
        options: {
          type: 'array',
          items: { type: 'string' },
          maxItems: OPTIONS_MAX,
          description: '2–4 Antwortoptionen',
        },
        freeText: { type: 'boolean', description: 'Darf der Nutzer frei antworten? Standard: ja' },
        screen: {
          type: 'object',
          description:
            'Nur für deinen eigenen Computer (nicht den Rechner des Nutzers): Bildschirmfoto zur Frage. `text` = ein Text, der genau an der Stelle steht (z. B. „Geschäftskonto“) — Norvd rahmt sie im Browser und zeigt die Umgebung. Leer {} = ganzer Bildschirm.',
          properties: {
            text: text(
              'Text an der Stelle, wörtlich wie auf der Seite — einer, der nur dort steht. Geht es um mehrere Stellen nebeneinander, die Überschrift darüber; sonst {}.',
            ),
          },
        },
      },
      ['question'],
    ),
    handler: (args, { signal }) => askQuestion(engine, run, args, signal),
  };
}

export function requestAppTool(engine: TasksEngine, run: RunContext): McpToolDef {
  return {
    name: APP_REQUESTS_TOOL,
    description:
      'Brauchst du einen externen Dienst (Linear, Notion, GitHub, Google Kalender …), den du nicht hast oder nur lesend hast? Frag ihn hier an — der Nutzer verbindet bzw. schaltet ihn mit einem Klick frei. Wartet darauf. Frag nie nach Tokens oder Passwörtern.',
    inputSchema: APP_REQUESTS_SCHEMA,
    handler: (args, { signal }) => requestApp(engine, run, args, signal),
  };
}

/**
 * Checks the input, takes the optional screenshot, looks for news, shows or reuses a card and then
 * waits. Everything that can end the call early comes before the card, so a person doesn't see a
 * question that nobody waits for.
 */
async function askQuestion(
  engine: TasksEngine,
  run: RunContext,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<string> {
  const { taskId } = run;
  const options = listOf(args.options).map(asText);
  const question = asText(args.question);
  assertFits(question, options);
  // A failed screenshot doesn't stop the question: the error becomes null, and the card then has
  // no `screenId` and the answer no scroll note.
  const screenId = isRecord(args.screen) ? await screenFor(engine, run, args.screen).catch(() => null) : null;
  // The run may have been stopped while the screenshot was taken. Without this check, a stopped
  // call would go on to read the news and post a card.
  if (signal.aborted) return ABORTED;
  const news = newsBeforeCard(engine, run, signal);
  if (news) return news;

  const card: CardOf<'question'> = {
    type: 'question',
    taskId,
    question: distinctQuestion(engine, run, question),
    options: options.filter((option) => option.trim()),
    // A card without buttons can only be answered with text.
    freeText: args.freeText !== false || !options.some((option) => option.trim()),
    status: 'open',
    ...(screenId && { screenId }),
  };
  // The search uses the bare question, while the card stores it with a possible title in front,
  // which is why `openQuestion` compares with `isTitled`. A match is updated in place and keeps
  // its message id; only a new card goes through `postQuestion` and is announced as task news.
  const asked = openQuestion(engine, taskId, question);
  const messageId = asked ? changeCard(engine, asked, card).id : postQuestion(engine, run, card);

  const verdict = await waitForPerson(engine, run, messageId, 'wartet auf deine Antwort', signal);
  // A string means that the wait ended without a verdict (stopped, suspended or cancelled), so it
  // goes back as it is, without the scroll note and without telling `run.news`.
  if (typeof verdict === 'string') return verdict;
  const answer = questionAnswer(verdict);
  // `run.news` gets the answer without the scroll note, which is a hint for the agent and not
  // something the person said.
  run.news.told(answer);
  return answer + (screenId ? SCROLL_NOTE : '');
}

/** Throws if a card has no room for the end of the question, where people are asked, or for all options. */
function assertFits(question: string, options: readonly string[]): void {
  // Throws instead of cutting, since the actual question often stands in the last sentence.
  // Exactly 2000 characters still pass.
  if (question.length > QUESTION_MAX) {
    throw new Error(`question ist zu lang (max. ${QUESTION_MAX} Zeichen) — fass die Frage kürzer.`);
  }
  // Counts the options as the agent sent them, before blank ones are dropped for the card: four
  // filled options and one blank make five and are refused.
  if (options.length > OPTIONS_MAX || options.some(({ length }) => length > OPTION_MAX)) {
    throw new Error(
      `Höchstens ${OPTIONS_MAX} options mit je ${OPTION_MAX} Zeichen — nenn weitere in der Frage und lass frei antworten.`,
    );
  }
}

/**
 * Questions of several tasks often read alike, such as "Welches Zimmer?", and people would mix up the answers, also on a
 * phone's lock screen. If the agent does more than this task, the question begins with the task's title.
 */
function distinctQuestion(engine: TasksEngine, { taskId, agentId }: RunContext, question: string): string {
  // The task's title goes in front if the agent has more than one unfinished task, or if an
  // approval card of the same agent is open in this chat. For a task titled "Reise", "Welches
  // Zimmer?" then becomes "Reise · Welches Zimmer?"; otherwise the question stays as it is.
  const { store } = engine;
  const { title, chatId } = mustTask(engine, taskId);
  const isHere = (card: Message) => card.chatId === chatId && card.agentId === agentId;
  const hasMore = store.unfinishedTasks(agentId).length > 1 || store.openCards(null, 'approval').some(isHere);
  return hasMore ? `${title} · ${question}` : question;
}

/** The open card with the same question, unless another call is waiting for it. */
function openQuestion({ store, tasks }: TasksEngine, taskId: string, question: string): string | null {
  // A card that another call still awaits is left alone, because one click would otherwise have to
  // answer two calls. A card that is open but no longer awaited can be taken over by a repeated
  // question.
  const isAsked = ({ id, card }: Message) =>
    card?.type === 'question' && isTitled(card.question, question) && !tasks.cards.isAwaited(id);
  return store.openCardsForTask(taskId).find(isAsked)?.id ?? null;
}

function postQuestion(
  engine: TasksEngine,
  { taskId, agentId }: RunContext,
  card: CardOf<'question'>,
): string {
  const { chatId } = mustTask(engine, taskId);
  const message = engine.store.addMessage({ chatId, author: 'agent', agentId, taskId, card });
  engine.emitMessage(message, true);
  announceTaskNews(engine, taskId, 'question', message.id);
  return message.id;
}

/** Call before showing a card. Returns the tool's answer if the person has said or decided something meanwhile. */
export function newsBeforeCard(
  engine: Pick<Engine, 'tasks' | 'store' | 'emit' | 'now'>,
  run: RunContext,
  signal: AbortSignal,
): string | null {
  // The caller must return this text instead of going on to its card: the news may already answer
  // the question, and the text tells the agent that no card was shown and that it can call again.
  const news = unreadNews(engine, run, signal);
  if (!news) return null;
  return `${news}\n\nDie Karte wurde deshalb nicht gezeigt — ruf das Werkzeug erneut auf, wenn du sie noch brauchst.`;
}

/**
 * Approval and rejection carry no words that could answer a question, so they count as no answer.
 * An `instead` verdict gets its own text only if `elsewhere` is set; in the remaining cases the
 * person's text is passed on as the answer.
 */
function questionAnswer(verdict: Verdict): string {
  if (verdict.kind === 'approved' || verdict.kind === 'rejected') return NO_ANSWER;
  if (verdict.kind === 'instead' && verdict.elsewhere) return insteadResult(verdict);
  return `Der Nutzer antwortet: ${verdict.text}`;
}

async function requestApp(
  engine: TasksEngine,
  run: RunContext,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<string> {
  const { store, requests } = engine;
  const { taskId, external } = run;
  const agent = store.agent(run.agentId);
  if (!agent) throw new Error('Agent nicht gefunden');
  const news = newsBeforeCard(engine, run, signal);
  if (news) return news;
  const { chatId } = mustTask(engine, taskId);
  // Without a card there is nothing to wait for, and `message` is the tool's whole answer. The
  // news check has to come before this call, since the card exists once it returns.
  const { card, message, name } = requests.requests(agent, { chatId, taskId, external }, args);
  if (!card) return message;

  // The reason is shortened only for the step's text; `requests` received the full arguments. An
  // empty reason also drops the colon, giving "Fragt nach Notion" instead of "Fragt nach Notion:
  // ".
  const reason = cut(asText(args.reason), 160);
  addStep(
    engine,
    run,
    APP_REQUESTS_TOOL,
    'internal',
    `Fragt nach ${name}${reason && `: ${reason}`}`,
    'waiting',
  );
  const verdict = await waitForPerson(engine, run, card.id, `wartet auf dich: ${name} verbinden`, signal);
  if (typeof verdict === 'string') return verdict;
  switch (verdict.kind) {
    case 'answer':
      // Only a granted request sets `run.restart`; the other verdicts leave the run as it was.
      run.restart = verdict.text;
      return appGranted(verdict.text, name);
    case 'rejected':
      return verdict.rationale ?? NO_ANSWER;
    case 'instead':
      return `${insteadResult(verdict)} ${name} bekommst du nicht. ${ASK_AGAIN}`;
    case 'approved':
      return NO_ANSWER;
  }
}

/** Waits for a card. Returns the person's verdict, or the tool's answer if the wait ended without a verdict. */
export async function waitForPerson(
  engine: Pick<Engine, 'tasks' | 'store' | 'updateAgentStatus'>,
  run: RunContext,
  messageId: string,
  step: string,
  signal: AbortSignal,
): Promise<Verdict | string> {
  // The waiting status is set before the wait begins, so that the task and the agent show `step`
  // for as long as the card is open.
  const { tasks } = engine;
  tasks.setStatus(run.taskId, 'waiting', { step });
  engine.updateAgentStatus(run.agentId);
  const outcome = await tasks.humanWait(run, messageId, signal);
  if (outcome.kind === 'aborted') return ABORTED;
  if (outcome.kind === 'timeout') return suspendRun(run);
  // A verdict alone isn't enough: the wait can be long, so the run has to be able to continue
  // before the verdict counts. Callers tell the two results apart by type, a string being the
  // finished answer and an object the verdict.
  return canContinue(engine, run) ? outcome : 'Auftrag wurde abgebrochen.';
}
