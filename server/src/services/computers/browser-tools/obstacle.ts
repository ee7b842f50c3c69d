import { setTimeout as sleep } from 'node:timers/promises';
import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { isUnfinished } from '@norv/shared/tasks';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { changeCard } from '#services/announce.ts';
import { ANNOUNCE_TOOL, screenReturnedText } from '#services/tasks/browser-answers.ts';

const LOGIN_IN_PROGRESS =
  'Norvd meldet sich gerade an (Web-Login) — der Browser ist kurz gesperrt. Warte auf das Ergebnis von login und versuch es dann noch einmal.';
const OTHER_PAGE =
  'Inzwischen hat ein anderer Auftrag oder Chat von dir den Browser benutzt. Sieh mit einem Snapshot nach, welche Seite offen ist. Gehört sie nicht zu deiner Arbeit, öffne deine Seite neu.';

/** Added to the reason of a takeover card whose page may be gone. After the hand-back, the agent opens it again. */
const OTHER_PAGE_FOR_PERSON =
  ' (Inzwischen wurde der Browser für etwas anderes benutzt. Ist die falsche Seite offen, gib den Bildschirm gleich wieder zurück.)';

/** Added when the browser was started anew. The person may open the page again, so the agent then looks what is there. */
const NEW_BROWSER_FOR_PERSON =
  ' (Der Browser wurde inzwischen neu gestartet. Ist die Seite nicht mehr offen, gib den Bildschirm gleich wieder zurück.)';

/** The same as `OTHER_PAGE_FOR_PERSON` for the agent. The person has probably worked on the other job's page. */
const OTHER_PAGE_RETURNED =
  'Offen war dabei aber die Seite eines anderen Auftrags oder Chats von dir, und auch eine Notiz kann ihr gelten. Öffne deine Seite neu, und bitte wieder um Übernahme, wenn dort noch etwas fehlt.';

/** How long a job keeps the browser after a call. After that, others go on, unless a person is to see its page. */
const KEEP_MS = 180_000;
const POLL_MS = 500;

/** The setting with the latest uses. After a restart, the browser still shows the page of the last one. */
const USES_SETTING = 'browser-uses';
const STORED_USES = 200;

type TakeoverEngine = Pick<Engine, 'emit' | 'store' | 'workKey'>;

/** The last use of a computer's browser by a job, which is a task or a chat. */
export interface BrowserUse {
  /** The computer key. */
  key: string;
  job: string | null;
  /** Null if a person has returned the page to the job, which has not used it since. */
  runId: string | null;
  at: number;
}

/**
 * Prepares a computer's browser for an agent's call, in a chat or a task. Returns the reason if the agent cannot use
 * it now. While a person controls the screen, `waitForScreen` decides. All jobs share one tab, so a call waits while
 * another job uses it: in a chat only briefly, because a person waits for the answer.
 */
export async function browserObstacle(
  engine: TakeoverEngine &
    Pick<Engine, 'browserUses' | 'computer' | 'daemonOptions' | 'now' | 'tasks' | 'webLogins'>,
  { key, runId, tool, signal }: { key: string; runId: string; tool: string; signal: AbortSignal },
  waitForScreen: () => Promise<string | null>,
): Promise<string | null> {
  const { browserUses, computer, daemonOptions, store, webLogins } = engine;
  const { taskId = null, chatId = null } = store.runPlace(runId) ?? {};
  const job = taskId ?? chatId;
  const maxWaitMs = daemonOptions.waitMs / (taskId ? 2 : 10);
  let last: BrowserUse | undefined;
  for (let waitedMs = 0; ; waitedMs += POLL_MS) {
    if (webLogins.busy(key)) return LOGIN_IN_PROGRESS;
    if (!computer) return null;
    const wasTaken = computer.info(key).control !== 'agent';
    const obstacle = wasTaken ? await waitForScreen() : null;
    if (obstacle !== null) return obstacle;
    const now = engine.now().getTime();
    last = browserUses.findLast((use) => use.key === key);
    // The job on whose page a person has worked or is to decide goes on first.
    if (last && (wasTaken || showsPage(engine, last))) last.at = now;
    if (!last || last.job === job || now - last.at > KEEP_MS) break;
    if (hasEnded(engine, last)) break;
    if (signal.aborted || waitedMs >= maxWaitMs) return inUse(last.job && store.task(last.job)?.title);
    await sleep(POLL_MS);
  }
  const isFirst = noteUse(engine, { key, job, runId });
  if (last?.job !== job) tellOfOtherPage(engine, key, job);
  if (!isFirst && last?.job !== job && needsPage(tool)) return OTHER_PAGE;
  await computer.browserReady(key);
  await webLogins.flushWipes(key);
  return null;
}

/** Whether a job has ended without the page: its run, or the whole task if a person has returned the page to it. */
function hasEnded({ store }: Pick<Engine, 'store'>, { job, runId }: BrowserUse): boolean {
  if (runId) return store.runStatus(runId) !== 'running';
  const task = job ? store.task(job) : null;
  return task !== null && !isUnfinished(task);
}

/** The uses before the last restart, for `engine.browserUses`. */
export function storedBrowserUses(engine: Pick<Engine, 'store' | 'workKey'>): BrowserUse[] {
  const setting = engine.store.readSetting(USES_SETTING);
  if (!setting) return usesBehindCards(engine);
  return listOf(parseJson(setting.value)).map((stored) => {
    const { key, job, runId, at } = fields(stored);
    return { key: textOf(key), job: textOf(job) || null, runId: textOf(runId) || null, at: Number(at) };
  });
}

/** The uses of which open cards tell, that of the oldest card at the end. Version 0.40 stored no uses. */
function usesBehindCards(engine: Pick<Engine, 'store' | 'workKey'>): BrowserUse[] {
  return engine.store.openCards(null).flatMap(({ agentId, chatId, taskId, card, created }) => {
    if (!agentId || !isForPage(card)) return [];
    const key = engine.workKey(agentId, chatId, taskId);
    return { key, job: taskId ?? chatId, runId: null, at: Date.parse(created) };
  });
}

/** Stores the latest use of the browser. Returns whether it is the job's first. */
function noteUse(
  { browserUses, now, store }: Pick<Engine, 'browserUses' | 'now' | 'store'>,
  use: Omit<BrowserUse, 'at'>,
): boolean {
  const last = browserUses.findLast(({ key }) => key === use.key);
  const earlier = browserUses.findIndex(({ key, job }) => key === use.key && job === use.job);
  if (earlier >= 0) browserUses.splice(earlier, 1);
  browserUses.push({ ...use, at: now().getTime() });
  if (last?.job !== use.job || last.runId !== use.runId) {
    const latest = JSON.stringify(browserUses.slice(-STORED_USES));
    skipDuringOutage(() => store.writeSetting(USES_SETTING, latest));
  }
  return earlier < 0;
}

/**
 * Keeps the open page for its job. Call when a person returns the screen, before their cards are closed: this continues
 * all jobs that asked, and another one could replace a form that the person has filled in.
 */
export function keepReturnedPage(
  engine: TakeoverEngine & Pick<Engine, 'browserUses' | 'now'>,
  key: string,
): void {
  const { browserUses } = engine;
  const asked = takeoverCards(engine, key).filter(({ card }) => !isPageReplaced(card));
  const jobs = asked.map(({ chatId, card }) => card.taskId ?? chatId);
  const last = browserUses.findLast((use) => use.key === key);
  // If no job has used the browser, the oldest card tells whose page it is. Newer ones may be of jobs that waited for it.
  const job = last ? last.job : jobs.at(-1);
  // A job that has not asked goes on with its page by itself.
  if (job && jobs.includes(job)) noteUse(engine, { key, job, runId: null });
}

/** The prompt that continues a job whose run no longer waited for the screen. */
export function screenReturnedPrompt(card: CardOf<'takeover'>, note: string): string {
  const next = isPageReplaced(card)
    ? OTHER_PAGE_RETURNED
    : 'Prüfe mit einem Snapshot, wo du stehst, und mach weiter.';
  return `${screenReturnedText(note)} ${next}`;
}

function isPageReplaced({ reason }: CardOf<'takeover'>): boolean {
  return reason.endsWith(OTHER_PAGE_FOR_PERSON);
}

/** Whether a job's run waits for a person who needs the open page: to take over, or to approve a click on it. */
function showsPage({ store, tasks }: Pick<Engine, 'store' | 'tasks'>, { job }: BrowserUse): boolean {
  return tasks.cards.awaited().some((messageId) => {
    const message = store.message(messageId);
    const card = message?.card;
    return isForPage(card) && (message?.taskId ?? message?.chatId) === job;
  });
}

/** Whether the card asks a person to the open page, or to approve a step there. */
export function isForPage(card: Card | null | undefined): boolean {
  return card?.type === 'takeover' || isActionOnPage(card);
}

/** Whether the card asks for the approval of a step on the open page, such as an order with its full cart. */
export function isActionOnPage(card: Card | null | undefined): boolean {
  return card?.type === 'approval' && (card.tool === ANNOUNCE_TOOL || needsPage(card.tool));
}

/** Tells on the takeover cards of other jobs that this one has used the browser, because their runs have paused. */
function tellOfOtherPage(engine: TakeoverEngine, key: string, job: string | null): void {
  for (const { id, chatId, card } of takeoverCards(engine, key)) {
    if ((card.taskId ?? chatId) === job || isPageReplaced(card)) continue;
    changeCard(engine, id, { ...card, reason: card.reason + OTHER_PAGE_FOR_PERSON });
  }
}

/** Tells on the computer's takeover cards that their pages may be gone. Call after its browser was started anew. */
export function tellOfNewBrowser(engine: TakeoverEngine, key: string): void {
  for (const { id, card } of takeoverCards(engine, key)) {
    if (isPageReplaced(card) || card.reason.endsWith(NEW_BROWSER_FOR_PERSON)) continue;
    changeCard(engine, id, { ...card, reason: card.reason + NEW_BROWSER_FOR_PERSON });
  }
}

/** The open cards that ask a person to take over this computer, newest first. */
export function takeoverCards(
  engine: Pick<Engine, 'store' | 'workKey'>,
  key: string,
): (Message & { card: CardOf<'takeover'> })[] {
  return engine.store.openCards(null, 'takeover').flatMap((message) => {
    const { chatId, card } = message;
    if (card?.type !== 'takeover') return [];
    return engine.workKey(card.agentId, chatId, card.taskId) === key ? { ...message, card } : [];
  });
}

/**
 * Why a call can't run although a person has just approved it: during the wait, another job has used the browser. Null
 * if none has. The approval stays valid for the repeated call.
 */
export function pageObstacle(
  { browserUses }: Pick<Engine, 'browserUses'>,
  { key, runId, tool }: { key: string; runId: string; tool: string },
): string | null {
  const last = needsPage(tool) && browserUses.findLast((use) => use.key === key);
  return last && last.runId !== runId ? OTHER_PAGE : null;
}

/** Whether a call acts on the page that is open. */
function needsPage(tool: string): boolean {
  return tool.startsWith(BROWSER_PREFIX) && !tool.endsWith('browser_navigate');
}

function inUse(title: string | null | undefined): string {
  const job = title ? `dein Auftrag „${inertLine(title)}“` : 'ein anderer Chat mit dir';
  return `Den Browser benutzt gerade ${job}. Mach zuerst, was ohne ihn geht, und ruf das Werkzeug dann wieder auf. Geht nichts anderes mehr: In einem Auftrag rufst du es gleich wieder auf, denn jeder Aufruf wartet eine Weile auf den Browser; gib den Auftrag deshalb nicht auf. In einem Chat sagst du dem Nutzer, dass er dir danach noch einmal schreiben soll.`;
}
