/** The tools of a task's run that belong to the browser of the agent's computer. */

import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { displayText } from '#services/approval/policy/text.ts';
import { isOutsideKey, isRoundKey } from '#services/computers/keys.ts';
import { LOGIN_DEF, LOGIN_TOOL, type LoginCall } from '#services/web-logins/tool.ts';
import {
  ANNOUNCE_TOOL,
  announced,
  loginAsker,
  NO_LOGIN_IN_ROUNDS,
  takeoverAnswer,
  takeoverCard,
} from '../browser-answers.ts';
import { GONE, PAUSE } from '../cards/texts.ts';
import { waitForScreen } from '../check/index.ts';
import { callOrigin, handBackCapped } from '../markers.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep, mustTask } from '../status.ts';
import { ANNOUNCE_DEF, TAKEOVER_DEF } from '../tool-defs.ts';
import { newsBeforeCard, waitForPerson } from './ask.ts';

/** Runs whose screen no person can take over, with the reason for the agent. The first matching row counts. */
const NO_TAKEOVER = [
  {
    applies: isOutsideKey,
    step: 'Übernahme im Auftrag von außen nicht möglich',
    answer:
      'Dieser Auftrag kommt von außen (Webhook, Artefakt) und läuft auf einem eigenen Computer ohne Logins — niemand kann ihn übernehmen. Schreib ins Ergebnis, dass dieser Schritt einen Login braucht; der Nutzer kann ihn dir in seinem Chat geben.',
  },
  {
    applies: isRoundKey,
    step: 'Übernahme in Runden mit weiteren Menschen nicht möglich',
    answer:
      'In einer Runde mit mehreren Menschen kann niemand deinen Bildschirm übernehmen (der Computer der Runde hat keine privaten Logins). Sag in der Runde, dass dieser Schritt einen Login braucht — der Auftraggeber kann den Auftrag in seinem eigenen Chat mit dir geben.',
  },
];

const NO_LOGIN_FROM_OUTSIDE =
  'Dieser Auftrag kommt von außen — dort meldet sich niemand an. Schreib ins Ergebnis, dass dieser Schritt einen Login braucht.';
const NO_LOGIN_FROM_CALL =
  'Aus einem Anruf oder Weckruf meldet sich niemand an. Sag dem Nutzer, dass dieser Schritt einen Login braucht.';

/**
 * Builds the three tools around one run. Announcements go through the same `tasks.check` that the
 * login tool uses for its questions, while a takeover waits on its own card with `waitForPerson`.
 */
export function computerTools(engine: TasksEngine, run: RunContext): McpToolDef[] {
  const { tasks } = engine;
  return [
    {
      ...ANNOUNCE_DEF,
      handler: async (args, { signal }) => {
        const answer = await tasks.check(run, ANNOUNCE_TOOL, args, signal);
        // An allowed announcement is confirmed from both the agent's arguments and `updatedInput`,
        // the input that the check returned. A refusal passes the check's message to the agent as
        // a normal result, not as an error.
        return answer.behavior === 'allow' ? announced(run.news, args, answer.updatedInput) : answer.message;
      },
    },
    {
      ...TAKEOVER_DEF,
      handler: ({ reason }, { signal }) => requestTakeover(engine, run, displayText(reason), signal),
    },
    { ...LOGIN_DEF, handler: ({ site }, { signal }) => loginTool(engine, run, displayText(site), signal) },
  ];
}

/**
 * Logs the run in with a stored web login, and returns the answer for the agent. A login that this run may not use is
 * still passed to the web-login service, which logs the attempt.
 */
async function loginTool(
  engine: TasksEngine,
  run: RunContext,
  site: string,
  signal: AbortSignal,
): Promise<string> {
  const { store, tasks, computer, webLogins } = engine;
  const { runId, taskId, computerKey } = run;
  const agent = store.agent(run.agentId);
  if (!agent) return GONE;
  // The refusal is worked out first because it decides whether the browser is touched at all. It
  // doesn't end the call, but travels to `webLogins.login` as `blocked`.
  const blocked = loginRefusal(engine, run);
  // The browser is prepared only for a login that may go ahead and while no person controls the
  // screen. It must be ready before the pending wipes are flushed, so the two steps run one after
  // the other.
  if (computer && !blocked && !personHasScreen(engine, run)) {
    await computer.browserReady(computerKey);
    await webLogins.flushWipes(computerKey);
  }

  // Control is checked at the moment the login service calls this, since a person may have taken
  // the screen after the check above. With nobody there it returns "ok" at once; otherwise it
  // waits, and a `PAUSE` refusal becomes "timeout" and any other refusal "aborted".
  const waitForControl: LoginCall['waitForControl'] = async () => {
    const refusal = personHasScreen(engine, run) ? await waitForScreen(engine, run, signal) : null;
    if (refusal === null) return 'ok';
    return refusal === PAUSE ? 'timeout' : 'aborted';
  };
  return webLogins.login({
    userId: store.taskOwner(taskId),
    agentId: agent.id,
    agentName: agent.name,
    site,
    runId,
    taskId,
    computerKey,
    blocked,
    signal,
    waitForControl,
    ask: loginAsker((tool, input, preset) => tasks.check(run, tool, input, signal, preset)),
    step: (text, decision) => addStep(engine, run, LOGIN_TOOL, 'internal', text, decision),
  });
}

/**
 * Refuses at once where nobody can take over, before any news is read or card is posted. Otherwise
 * it posts the card and waits until the person reacts or the wait ends.
 */
async function requestTakeover(
  engine: TasksEngine,
  run: RunContext,
  reason: string,
  signal: AbortSignal,
): Promise<string> {
  const { store } = engine;
  const { agentId, taskId } = run;
  // Both rows judge by the computer's key alone. The refusal is recorded as a blocked step, so the
  // person can see in the task why no takeover was requested.
  const refusal = NO_TAKEOVER.find(({ applies }) => applies(run.computerKey));
  if (refusal) {
    addStep(engine, run, 'takeover', 'internal', refusal.step, 'blocked');
    return refusal.answer;
  }

  const news = newsBeforeCard(engine, run, signal);
  if (news) return news;
  const card = takeoverCard(agentId, taskId, reason);
  const { chatId } = mustTask(engine, taskId);
  const message = store.addMessage({ chatId, author: 'agent', agentId, taskId, card });
  engine.emitMessage(message, true);
  addStep(engine, run, 'takeover', 'internal', `Bittet um Übernahme: ${card.reason}`, 'waiting');
  const step = `braucht dich am Bildschirm: ${card.reason}`;
  const verdict = await waitForPerson(engine, run, message.id, step, signal);
  // Who holds the screen is read after the wait, not before, because the person's control can
  // change during it and `takeoverAnswer` needs the current state.
  return typeof verdict === 'string' ? verdict : takeoverAnswer(verdict, personHasScreen(engine, run));
}

/**
 * Returns the text for the first reason that applies, or null if the run may log in. The order
 * matters: a task from outside that also belongs to a round gets the text about outside tasks.
 */
function loginRefusal(engine: TasksEngine, { taskId, computerKey, external }: RunContext): string | null {
  const { store, tasks } = engine;
  // Any one of the three signs is enough. The key and `external` describe this run, while
  // `externalOrigin` looks at the task, so a task from outside is refused even if the run itself
  // isn't marked.
  if (isOutsideKey(computerKey) || external || tasks.externalOrigin(taskId)) return NO_LOGIN_FROM_OUTSIDE;
  // The chat is checked besides the key, so a round is refused even if the run's computer doesn't
  // have a round's key.
  if (isRoundKey(computerKey) || store.isRound(mustTask(engine, taskId).chatId)) return NO_LOGIN_IN_ROUNDS;
  return callOrigin(store, taskId) || handBackCapped(engine.store, taskId) ? NO_LOGIN_FROM_CALL : null;
}

/**
 * If the engine has no computer service, this compares undefined with "human" and returns false,
 * so callers need no check of their own.
 */
function personHasScreen({ computer }: Pick<Engine, 'computer'>, run: RunContext): boolean {
  return computer?.info(run.computerKey).control === 'human';
}
