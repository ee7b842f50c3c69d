import { setTimeout as sleep } from 'node:timers/promises';
import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { changeCard } from '#services/announce.ts';
import { screenReturnedText } from '#services/tasks/browser-answers.ts';
import { type BrowserUse, isForPage, isLook, needsPage, whoNeedsTab } from './needed-page.ts';
import { changeTab, openTabs } from './tabs.ts';

const LOGIN_IN_PROGRESS =
  'Norvd meldet sich gerade an (Web-Login) — der Browser ist kurz gesperrt. Warte auf das Ergebnis von login und versuch es dann noch einmal.';
const CHOOSE_TAB =
  'Diese Aktion lief nicht: Im Browser können Seiten offen sein, die der Nutzer oder ein anderer Auftrag oder Chat von dir noch braucht. Wechsle zuerst mit `browser_tabs` in deinen eigenen Tab: Hattest du schon eine Seite oder sollst du mit einer des Nutzers weitermachen, such sie mit „list“ und hol sie mit „select“ nach vorn. Sonst öffne mit „new“ einen neuen Tab. Sieh dann mit einem Snapshot nach, wo du stehst. Die anderen Tabs lässt du, wie sie sind.';
const TABS_CHANGED =
  'Es wurde kein Tab gewechselt, weil gerade andere geschlossen wurden und die Nummern nicht mehr stimmen. Sieh mit „list“ nach und hol deinen Tab dann noch einmal mit „select“ nach vorn.';
const CLOSE_OWN_TAB =
  'Im Browser ist eine Seite offen, die der Nutzer oder ein anderer Auftrag oder Chat von dir noch braucht. Schließ nur deinen eigenen Tab: Ruf dafür `browser_tabs` mit „close“ und ohne index auf.';
const OTHER_PAGE =
  'Inzwischen hat ein anderer Auftrag oder Chat von dir den Browser benutzt. Sieh mit einem Snapshot nach, welche Seite offen ist. Gehört sie nicht zu deiner Arbeit, öffne deine Seite neu.';

const USED_AT_ONCE =
  'Ein anderer Auftrag oder Chat von dir hat im selben Moment den Browser benutzt. Diese Aktion lief deshalb noch nicht, ruf sie gleich noch einmal auf.';

/** Added to the reason of a takeover card when another job has used the browser since. */
const OTHER_TAB_FOR_PERSON =
  ' (Inzwischen wurde der Browser auch für etwas anderes benutzt. Siehst du die falsche Seite, ist die richtige in einem anderen Tab.)';

/** Added when the browser was started anew. The person may open the page again, so the agent then looks what is there. */
const NEW_BROWSER_FOR_PERSON =
  ' (Der Browser wurde inzwischen neu gestartet. Ist die Seite nicht mehr offen, gib den Bildschirm gleich wieder zurück.)';

/** How long other jobs wait after a call, because only the tab in front reacts to clicks, and how long at most. */
const CALL_MS = 5000;
const WAIT_MAX_MS = 30_000;
const POLL_MS = 500;

/** The setting with the latest uses. After a restart, the browser still shows the same pages. */
const USES_SETTING = 'browser-uses';
const STORED_USES = 200;

/**
 * How many tabs a job keeps from its earlier runs beside the last one, and how many of other jobs stay only for a person. A
 * chat opens a new one for most questions, and a browser without memory answers no agent any more.
 */
const KEPT_TABS = 4;

const TABS_TOOL = `${BROWSER_PREFIX}browser_tabs`;
const CLOSE_TOOL = `${BROWSER_PREFIX}browser_close`;

type TakeoverEngine = Pick<Engine, 'emit' | 'store' | 'workKey'>;
type BrowserEngine = TakeoverEngine & Pick<Engine, 'browserUses' | 'computer' | 'now'>;

/** A call of the browser's tool server by a run, in a chat or a task. */
interface BrowserCall {
  /** The computer key. */
  key: string;
  runId: string;
  tool: string;
  input: unknown;
}

/**
 * Prepares a computer's browser for an agent's call. Returns the reason if the agent cannot use it now. While a person
 * controls the screen, `waitForScreen` decides.
 */
export async function browserObstacle(
  { browserUses, computer, now, store, webLogins }: BrowserEngine & Pick<Engine, 'webLogins'>,
  { key, runId, signal }: { key: string; runId: string; signal: AbortSignal },
  waitForScreen: () => Promise<string | null>,
): Promise<string | null> {
  const job = jobOf({ store }, runId);
  const isFree = () => {
    const last = browserUses.findLast((use) => use.key === key);
    if (!last?.runId || last.job === job || now().getTime() - last.at > CALL_MS) return true;
    return store.runStatus(last.runId) !== 'running' || signal.aborted;
  };
  let isReady = false;
  for (let waitedMs = 0; ; waitedMs += POLL_MS) {
    if (webLogins.busy(key)) return LOGIN_IN_PROGRESS;
    if (!computer) return null;
    const obstacle = computer.info(key).control === 'agent' ? null : await waitForScreen();
    if (obstacle !== null) return obstacle;
    if (!isFree() && waitedMs < WAIT_MAX_MS) {
      await sleep(POLL_MS);
      continue;
    }
    // Another job or a person may take the browser while it gets ready.
    if (isReady) return null;
    await computer.browserReady(key);
    await webLogins.flushWipes(key);
    isReady = true;
  }
}

/**
 * Makes sure that a call meets the page of its own job. Returns null if it does, and otherwise what the agent has to do
 * first. Ask right before the call runs, and again after a person has approved it. The approval stays valid meanwhile.
 *
 * The browser's tool server begins each run in any of the open tabs, and only the agent can make it change to another.
 * So while other jobs need their pages, a new run has to choose its tab first.
 */
export async function pageObstacle(
  engine: BrowserEngine,
  { key, runId, tool, input }: BrowserCall,
): Promise<string | null> {
  const { action, index } = tool === TABS_TOOL ? fields(input) : {};
  if (!tool.startsWith(BROWSER_PREFIX) || action === 'list') return null;
  const use = { key, job: jobOf(engine, runId), runId };
  const lastUse = () => engine.browserUses.findLast((other) => other.key === key);
  const before = lastUse();
  const open = await openTabs(engine, key);
  // Two jobs that have waited for the browser would open their tabs at once, and each could be taken for the other's.
  if (lastUse() !== before && lastUse()?.job !== use.job) return USED_AT_ONCE;
  const tabs = tabsFor(engine, use, open, isLook(tool));
  const { own, needed } = tabs;
  const isInTab = tabs.isOwnOpen && own?.runId === runId;

  if (action === 'close' || tool === CLOSE_TOOL) {
    if (needed && (tool === CLOSE_TOOL || index !== undefined)) return CLOSE_OWN_TAB;
    return needed && !isInTab ? CHOOSE_TAB : null;
  }
  const isChoosing = action === 'new' || action === 'select';
  if (!isInTab || isChoosing) {
    return enterTab(engine, use, tabs, isChoosing ? action : needsPage(tool) ? 'act' : 'open');
  }
  noteUse(engine, { ...use, tab: own.tab, wasWithPerson: own.wasWithPerson && isLook(tool) }, tabs.open);
  // A tab in the background doesn't react to clicks. A person may have opened the one in front.
  if (own.tab !== tabs.open[0]) await changeTab(engine, 'activate', own);
  return null;
}

interface Tabs {
  /** The ids of the open tabs, the one in front first. */
  open: string[];
  /** The computer's last use, and that of the asking job. */
  last: BrowserUse | undefined;
  own: BrowserUse | undefined;
  isOwnOpen: boolean;
  /** Another job's open tab that somebody needs, and all that nobody needs or that are too many. */
  needed: BrowserUse | undefined;
  left: BrowserUse[];
}

function tabsFor(
  engine: BrowserEngine,
  { key, job, runId }: Omit<BrowserUse, 'at'>,
  answer: string[] | null,
  isLooking: boolean,
): Tabs {
  const whoNeeds = whoNeedsTab(engine, key);
  const uses = engine.browserUses.filter((use) => use.key === key);
  const last = uses.at(-1);
  // An agent that selects a returned tab and looks at it goes on there, for example to send what a person has filled in.
  const mayTake = isLooking && last?.runId === runId ? [null, 'person'] : [null];
  noteFront(engine, uses, answer, (holder) => mayTake.includes(whoNeeds(holder)));
  // Without an answer of the browser, nothing counts as changed.
  const open = answer ?? [...new Set(uses.flatMap(({ tab }) => tab ?? []).reverse())];
  const holders = open.flatMap((id) => uses.findLast(({ tab }) => tab === id) ?? []);
  const own = uses.findLast((use) => use.job === job);
  const others = holders.filter((use) => use.job !== job);
  const earlier = holders.filter((use) => use.job === job && use !== own && use.runId !== runId);
  const returned = others.filter((use) => whoNeeds(use) === 'person');
  return {
    open,
    last,
    own,
    isOwnOpen: own !== undefined && holders.includes(own),
    needed: others.find((use) => whoNeeds(use) === 'job') ?? others.find(whoNeeds),
    left: [...others.filter((use) => !whoNeeds(use)), ...tooMany(earlier), ...tooMany(returned)],
  };
}

/** The tabs that are closed because newer ones may still be needed. What a person may have filled in stays longest. */
function tooMany(uses: BrowserUse[]): BrowserUse[] {
  const isLess = (a: BrowserUse, b: BrowserUse) =>
    Number(a.wasWithPerson ?? false) - Number(b.wasWithPerson ?? false) || a.at - b.at;
  return uses.toSorted(isLess).slice(0, -KEPT_TABS);
}

/** Notes the tab in front for the last use, if its tab is not known yet and no other job keeps the one in front. */
function noteFront(
  engine: BrowserEngine,
  uses: BrowserUse[],
  open: string[] | null,
  isFree: (holder: BrowserUse) => boolean,
): void {
  const last = uses.at(-1);
  const front = open?.[0];
  if (!last || last.tab !== undefined || !front) return;
  const holder = uses.findLast(({ tab }) => tab === front);
  if (holder && holder.job !== last.job && !isFree(holder)) return;
  Object.assign(last, { tab: front, wasWithPerson: last.wasWithPerson || holder?.wasWithPerson });
  storeUses(engine);
}

/** Decides on the first call of a run, or on one that changes the tab, and closes the tabs that nobody needs. */
async function enterTab(
  engine: BrowserEngine,
  use: Omit<BrowserUse, 'at'>,
  { open, last, own, isOwnOpen, needed, left }: Tabs,
  step: 'new' | 'select' | 'open' | 'act',
): Promise<string | null> {
  const isChoosing = step === 'new' || step === 'select';
  // The browser would end with its last tab.
  const unused = left.slice(left.length < open.length ? 0 : 1);
  const changes = unused.map((other) => changeTab(engine, 'close', other));
  // If the agent then gets no tab or a wrong one, its next call finds this one in front.
  if (isChoosing && needed) changes.push(changeTab(engine, 'activate', needed));

  const [tab, ...more] = open.filter((id) => !unused.some((other) => other.tab === id));
  // A new address would replace what a person has filled in on the job's own page since its last run.
  const isFilledIn = step === 'open' && isOwnOpen && own?.wasWithPerson;
  // The agent may have meant one of the closed tabs, and the numbers of the others have changed.
  const mustChoose =
    step === 'select'
      ? unused.length > 0
      : !isChoosing && (needed !== undefined || more.length > 0 || isFilledIn);
  const wasWithPerson = step === 'act' && own?.wasWithPerson;
  if (!mustChoose) noteUse(engine, isChoosing ? use : { ...use, tab, wasWithPerson }, open);
  if (isChoosing && last?.job !== use.job) tellOfOtherTab(engine, use.key, use.job);
  await Promise.all(changes);
  if (mustChoose) return isChoosing ? TABS_CHANGED : CHOOSE_TAB;
  return step === 'act' && own && last?.job !== use.job && !isOwnOpen ? OTHER_PAGE : null;
}

/**
 * Brings a page to which a job has asked a person to the front, if another job's is there. Call when the person takes
 * over the screen.
 */
export async function showAskedPage(engine: BrowserEngine, key: string): Promise<void> {
  const open = await openTabs(engine, key);
  const uses = engine.browserUses.filter((use) => use.key === key);
  noteFront(engine, uses, open, () => false);
  const jobs = takeoverCards(engine, key).map(jobOfCard);
  const hasAsked = ({ job }: BrowserUse) => job !== null && jobs.includes(job);
  const asked = uses.findLast((use) => use.tab && open?.includes(use.tab) && hasAsked(use));
  const shown = uses.findLast(({ tab }) => tab === open?.[0]);
  if (asked && shown?.job && !hasAsked(shown)) await changeTab(engine, 'activate', asked);
}

function jobOf({ store }: Pick<Engine, 'store'>, runId: string): string | null {
  const { taskId = null, chatId = null } = store.runPlace(runId) ?? {};
  return taskId ?? chatId;
}

function jobOfCard({ chatId, card }: { chatId: string; card: CardOf<'takeover'> }): string {
  return card.taskId ?? chatId;
}

/** The uses before the last restart, for `engine.browserUses`. */
export function storedBrowserUses(engine: Pick<Engine, 'store' | 'workKey'>): BrowserUse[] {
  const setting = engine.store.readSetting(USES_SETTING);
  if (!setting) return usesBehindCards(engine);
  return listOf(parseJson(setting.value)).map((stored) => {
    const { key, job, runId, at, tab, wasWithPerson } = fields(stored);
    return {
      key: textOf(key),
      job: textOf(job) || null,
      runId: textOf(runId) || null,
      at: Number(at),
      tab: textOf(tab) || undefined,
      wasWithPerson: wasWithPerson === true,
    };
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

/** Stores the latest use of the browser. `open` are the tabs that are still open. */
function noteUse(
  engine: Pick<Engine, 'browserUses' | 'now' | 'store'>,
  use: Omit<BrowserUse, 'at'>,
  open: string[],
): void {
  const { browserUses, now } = engine;
  const last = browserUses.findLast(({ key }) => key === use.key);
  // The job keeps its other open tabs.
  for (const earlier of browserUses.filter(({ key, job }) => key === use.key && job === use.job)) {
    const isOther = earlier.tab !== undefined && earlier.tab !== use.tab && open.includes(earlier.tab);
    if (isOther) earlier.runId = use.runId;
    else browserUses.splice(browserUses.indexOf(earlier), 1);
  }
  browserUses.push({ ...use, at: now().getTime() });
  if (last?.job !== use.job || last.runId !== use.runId) storeUses(engine);
}

function storeUses({ browserUses, store }: Pick<Engine, 'browserUses' | 'store'>): void {
  const latest = JSON.stringify(browserUses.slice(-STORED_USES));
  skipDuringOutage(() => store.writeSetting(USES_SETTING, latest));
}

/**
 * Keeps the open pages for the jobs that have asked a person to them. Call when the person returns the screen, before
 * their cards are closed: until such a job has looked at its page, no other one may replace it.
 */
export function keepReturnedPages(
  engine: TakeoverEngine & Pick<Engine, 'browserUses' | 'now'>,
  key: string,
): void {
  const jobs = takeoverCards(engine, key).map(jobOfCard);
  const uses = engine.browserUses.filter((use) => use.key === key);
  // A run that still waits goes on by itself.
  const isOver = ({ runId }: BrowserUse) => !runId || engine.store.runStatus(runId) !== 'running';
  const returned = uses.filter((use) => use.job && jobs.includes(use.job) && isOver(use));
  for (const use of returned) Object.assign(use, { runId: null, at: engine.now().getTime() });
  for (const use of uses) use.wasWithPerson = true;
  // The tab in front is the person's own if no job has it. If no job has used the browser at all, the oldest card tells whose
  // page it is. Newer ones may be of jobs that waited for it.
  const job = (uses.length === 0 && jobs.at(-1)) || null;
  const known = uses.flatMap(({ tab }) => tab ?? []);
  noteUse(engine, { key, job, runId: null, wasWithPerson: true }, known);
  storeUses(engine);
}

/** The prompt that continues a job whose run no longer waited for the screen. */
export function screenReturnedPrompt(note: string): string {
  return `${screenReturnedText(note)} Prüfe mit einem Snapshot, wo du stehst, und mach weiter.`;
}

/** Tells on the takeover cards of other jobs with an open page that this one now has its tab in front. */
function tellOfOtherTab(engine: BrowserEngine, key: string, job: string | null): void {
  const withTab = engine.browserUses.filter((use) => use.key === key && use.tab).map((use) => use.job);
  for (const message of takeoverCards(engine, key)) {
    const { id, card } = message;
    const isTold = [OTHER_TAB_FOR_PERSON, NEW_BROWSER_FOR_PERSON].some((text) => card.reason.endsWith(text));
    if (jobOfCard(message) === job || !withTab.includes(jobOfCard(message)) || isTold) continue;
    changeCard(engine, id, { ...card, reason: card.reason + OTHER_TAB_FOR_PERSON });
  }
}

/** Tells on the computer's takeover cards that their pages may be gone. Call after its browser was started anew. */
export function tellOfNewBrowser(engine: TakeoverEngine, key: string): void {
  for (const { id, card } of takeoverCards(engine, key)) {
    if (card.reason.endsWith(NEW_BROWSER_FOR_PERSON)) continue;
    const reason = card.reason.replace(OTHER_TAB_FOR_PERSON, '') + NEW_BROWSER_FOR_PERSON;
    changeCard(engine, id, { ...card, reason });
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
