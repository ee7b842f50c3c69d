/** The tool with which the CEO reads the state of the workforce, as far as the person it talks to may see it. */

import { fmtEur } from '@norv/shared/format';
import { HARNESSES } from '@norv/shared/harness';
import { roundWaitsFor } from '@norv/shared/messages/needs-you';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Department } from '@norv/shared/records/project';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { departmentLead, departmentPath } from '@norv/shared/team/departments';
import { isCeo, isOwner } from '@norv/shared/team/people';
import { truncate } from '@norv/shared/text';
import { Slices } from '#base/async/slices.ts';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { dayTimeText, weekdayDayTimeText } from '#base/time/berlin-time.ts';
import type { Store } from '#db/store/index.ts';
import { readAhead } from '#db/store/read-ahead.ts';
import type { Engine } from '#engine/index.ts';
import { type ListedMission, missionLine } from '#prompts/blocks.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { costsFor, readBudgetSettings } from '#services/budget/settings.ts';
import { norvLimitText } from '#services/budget/texts.ts';
import { badgeNumber } from '#services/devices/push/badges.ts';
import { artifactSchedulesFor } from '#services/live/rules/schedules.ts';
import { roundOf } from '#services/routines/prompt-text.ts';
import { readableSchedule } from '#services/routines/schedules.ts';
import { WEBHOOK_SCHEDULE_TEXT } from '#services/routines/values.ts';
import { asText } from '#services/text.ts';
import { type TaskNames, taskNames } from '../task-name.ts';
import { findAgent, personOf, unknownAgent } from './known-agents.ts';

/**
 * Puts together a German text about agents, costs, tasks and dates, limited to what the chat's
 * person may see. The handler warms the store's caches in steps, builds a `StatusView` and asks it
 * for the overview or for one agent. The view takes the person's agents, tasks and missions once
 * in its constructor, so the sections agree with each other. The overview runs its sections one by
 * one and pauses in between. Text that people or agents wrote goes through `inertLine` or the task
 * names before it is quoted, and content of incognito agents is replaced by a fixed phrase.
 */
type Host = Pick<Engine, 'store' | 'departments' | 'memory' | 'missions' | 'now' | 'rules'>;

const DAY_MS = 24 * 60 * 60_000;
/**
 * The limit is inclusive: an agent is listed as quiet from the 14th full day on.
 */
const QUIET_DAYS = 14;
/** The longest part of a reminder that is quoted. */
const REMINDER_MAX = 200;

/** The share of the cost limit, in percent, from which it counts as nearly reached. */
const NEARLY_REACHED = 80;

/** How the overview calls open tasks on which nobody works at the moment. */
const HANGING: Partial<Record<TaskStatus, string>> = {
  waiting: 'wartet',
  paused: 'angehalten',
  blocked: 'hängt',
};

/**
 * Goes into the overview when the store has members. Without it, the model could take a lack of
 * tasks for this person as a lack of work.
 */
const ONLY_OWN_WORK =
  'Aufträge, Vorhaben und Ruhezeiten hier sind nur die des Nutzers. Was die Agenten für andere Menschen im Team tun, siehst du nicht: Ein Agent, der für ihn lange ruhig war, kann für sie täglich arbeiten.';

const COMING_UP =
  'Routinen und Erinnerungen des Nutzers. Ändern oder beenden kann sie nur ihr Agent: Gib ihm die Bitte mit `hand_off`.';

/**
 * The caller owns the set and shares it with the tool, which adds ids to it during the run.
 */
export interface StatusOptions {
  /** The agents whose whole job description was read. The tool adds to them. */
  readDescriptions: Set<string>;
  /** Whether the same run has the tool `read_chat`. */
  canReadChats: boolean;
}

export function statusTool(engine: Host, chat: Chat, options: StatusOptions): McpToolDef {
  return {
    name: 'norv_status',
    description:
      'Der Stand der Belegschaft: alle Agenten mit Rolle, Stufe, Modell, Abteilung, Status und offenen Aufträgen, die Abteilungen, die Kosten dieses Monats mit der Kostengrenze, was auf den Nutzer wartet, und seine Routinen und Erinnerungen bei allen Agenten. Mit agent=<Name> die vollständige Stellenbeschreibung und die Einstellungen dieses Agenten.',
    inputSchema: schema({ agent: text('Name eines Agenten, für die Einzelansicht.') }, []),
    handler: async (args) => {
      // One `Slices` serves the whole call, from reading ahead to the last section of the
      // overview.
      const slices = new Slices();
      // After a start the caches are empty, and reading all chats and tasks at once would block the event loop.
      for (const _step of readAhead(engine.store, personOf(chat))) await slices.pause();
      // The constructor reads without a pause, so it must come after the reading ahead, which has
      // filled the caches.
      const view = new StatusView(engine, chat);
      await slices.pause();
      if (!asText(args.agent)) return view.overview(options.canReadChats, slices);
      // The search covers the agents this person can see. The name of a hidden agent gets the same
      // answer as a name that doesn't exist.
      const agent = findAgent(view.agents, args.agent);
      if (!agent) return unknownAgent(args.agent, view.agents);
      // The id is noted just before the full description is returned. The overview doesn't do
      // this, since it shows roles and no descriptions.
      options.readDescriptions.add(agent.id);
      return view.details(agent);
    },
  };
}

/** One answer of the tool. Reads the person's tasks, chats and open cards once each. */
class StatusView {
  readonly agents: Agent[];
  readonly #store: Store;
  readonly #memory: Host['memory'];
  readonly #rules: Host['rules'];
  readonly #person: string;
  readonly #now: number;
  readonly #departments: Department[];
  readonly #tasks: Task[];
  readonly #names: TaskNames;
  readonly #missions: ListedMission[];

  /**
   * The person comes first, because the lists depend on it, and the agents come before the task
   * names, which are built from them. The time is fixed here too, so all ages in one answer are
   * measured from the same moment.
   */
  constructor(host: Host, chat: Chat) {
    const { store, departments, memory, missions, now, rules } = host;
    this.#store = store;
    this.#memory = memory;
    this.#rules = rules;
    this.#person = personOf(chat);
    this.#now = now().getTime();
    this.#departments = departments.all();
    this.agents = store.agentsSeenBy(this.#person);
    this.#tasks = store.tasks(this.#person);
    this.#names = taskNames(host, this.agents);
    this.#missions = missions.running(this.#person);
  }

  details(agent: Agent): string {
    // Shows the agent's line from the overview, then its settings, then the description in full.
    // An agent without a chat model has no entry for it, and a missing heartbeat reads as "off".
    const { effort, chatModel, heartbeat, description } = agent;
    return sections(
      lines(
        this.#agentLine(agent, this.#openTasks()),
        [`Aufwand ${effort}`, chatModel && `Chat-Modell ${chatModel}`, `Herzschlag ${heartbeat ?? 'off'}`]
          .filter(Boolean)
          .join(' · '),
      ),
      `Stellenbeschreibung (vollständig):\n${description || '(leer)'}`,
    );
  }

  /** Creates the overview. Pauses between its sections, so that the event loop can run. */
  async overview(canReadChats: boolean, slices: Slices): Promise<string> {
    // The sections are functions and not finished texts, so that each does its work inside the
    // loop below, between two pauses. Their order here is their order in the answer, and null
    // stands for a section with nothing to say.
    const parts = [
      () => this.#agentLines(),
      () => (this.#store.hasMembers() ? ONLY_OWN_WORK : null),
      () => {
        const paths = this.#departments.map(({ id }) => departmentPath(id, this.#departments));
        return `Abteilungen: ${paths.join(', ') || '(noch keine)'}`;
      },
      () => this.#costs(),
      () => this.#waitingCards(canReadChats),
      () => this.#waitingRounds(),
      () => this.#runningMissions(),
      () => this.#hangingTasks(),
      () => this.#runningTasks(),
      () => this.#justDone(),
      () => this.#comingUp(),
    ];
    const texts: (string | null)[] = [];
    for (const part of parts) {
      texts.push(part());
      await slices.pause();
    }
    // Read in a step of its own, because the quiet agents need it and the pause after it splits
    // the work.
    const taskChanges = this.#store.latestTaskChanges(this.#person);
    await slices.pause();
    return sections(...texts, this.#quietAgents(taskChanges));
  }

  #agentLines(): string {
    // Counted once for all rows, so the tasks aren't gone through again for each agent.
    const openTasks = this.#openTasks();
    const rows = this.agents.map((agent) => this.#agentLine(agent, openTasks));
    return `Agenten:\n${rows.join('\n') || '(noch keine)'}`;
  }

  #agentLine(agent: Agent, openTasks: ReadonlyMap<string, number>): string {
    const { id, name, role, level, model, harness, departmentId, status } = agent;
    const department = this.#departments.find((candidate) => candidate.id === departmentId);
    // The lead is worked out from the department and the visible agents. An agent in no department
    // is shown as "ohne Abteilung".
    const isLead = departmentLead(department, this.agents)?.id === id;
    const open = openTasks.get(id);
    const path = department ? departmentPath(department.id, this.#departments) : 'ohne Abteilung';
    // The harness is named if it is set and differs from `claude`. One that is missing in
    // `HARNESSES` appears under its raw id.
    const via = harness && harness !== 'claude' ? ` über ${HARNESSES[harness]?.name ?? harness}` : '';
    return [
      `- ${name}${isCeo(id) ? ' (du)' : ''}: ${role}`,
      `Stufe ${level}`,
      `Modell ${model}${via}`,
      `${path}${isLead ? ' (Leitung)' : ''}`,
      status,
      ...(open ? [`${open} offene Aufträge`] : []),
    ].join(' · ');
  }

  /**
   * Open means neither done nor cancelled, so paused and blocked tasks count. Tasks without an
   * agent are skipped. Agents with no open task are missing from the map, and their line then has
   * no count.
   */
  #openTasks(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { agentId, status } of this.#tasks) {
      if (!agentId || status === 'done' || status === 'cancelled') continue;
      counts.set(agentId, (counts.get(agentId) ?? 0) + 1);
    }
    return counts;
  }

  #costs(): string {
    const { monthEur, perAgent, norvMonthEur } = costsFor(this.#store, this.#person);
    // Agents without costs get no line. The names come from the visible agents, so an agent that
    // this person can't see isn't named here.
    const ofAgents = this.agents.flatMap(({ id, name }) => {
      const eur = perAgent[id] ?? 0;
      return eur > 0 ? [`- ${name}: ${fmtEur(eur)}`] : [];
    });
    // The total of all people is undefined for some persons, and its line is then left out.
    return lines(
      norvMonthEur !== undefined && `Kosten diesen Monat, alle Personen zusammen: ${fmtEur(norvMonthEur)}`,
      `Kosten diesen Monat, nur Läufe des Nutzers: ${fmtEur(monthEur)}`,
      ...ofAgents,
      this.#costLimit(),
    );
  }

  /** The line about the cost limit. Only the owner may see the costs of all people together. */
  #costLimit(): string {
    const { enabled, monthlyEur } = readBudgetSettings(this.#store);
    if (!enabled) return 'Kostengrenze: aus (Kosten werden gezählt, nichts wird gestoppt).';
    // Members leave here, before the total is read.
    if (!isOwner(this.#person)) {
      return `Kostengrenze: ${fmtEur(monthlyEur)} pro Monat (stellt der Besitzer ein).`;
    }
    const spent = this.#store.monthSpentEur();
    // Reaching the limit exactly is enough. This also catches a limit of 0, so the division below
    // doesn't divide by zero.
    if (spent >= monthlyEur) return norvLimitText(this.#store, true);
    // The rounded share is what is compared: 79.5 % becomes 80 and brings the warning. 99.6 % is
    // shown as 100 %, although the limit isn't reached yet.
    const share = Math.round((spent / monthlyEur) * 100);
    const warning = share >= NEARLY_REACHED ? ' — fast erreicht' : '';
    return `Kostengrenze: ${fmtEur(spent)} von ${fmtEur(monthlyEur)} diesen Monat (${share} %)${warning}.`;
  }

  /**
   * The hint names `read_chat` only if this run has the tool, or the model would try to call
   * something it lacks.
   */
  #waitingCards(canReadChats: boolean): string {
    const count = badgeNumber(this.#store, this.#person, false);
    const hint = canReadChats ? ' — den Wortlaut aus freigegebenen Chats liefert read_chat' : '';
    return `Wartet auf den Nutzer: ${count} (Freigaben, Rückfragen, Vorschläge${hint})`;
  }

  /** The rounds that wait for an answer of the person. The inbox shows them, too, but they have no card. */
  #waitingRounds(): string | null {
    const rounds = this.#store.chats(this.#person).filter((chat) => roundWaitsFor(chat, this.#person));
    const titles = rounds.map(({ title }) => `„${inertLine(title)}“`);
    return titles.length > 0 ? `Runden, die auf eine Antwort des Nutzers warten: ${titles.join(', ')}` : null;
  }

  #runningMissions(): string | null {
    if (this.#missions.length === 0) return null;
    return lines('Laufende Vorhaben:', ...this.#missions.map(missionLine));
  }

  #hangingTasks(): string {
    // The keys of `HANGING` serve as the filter, so a status added there appears in this list with
    // its word.
    const tasks = this.#tasks.filter(({ status }) => status in HANGING);
    if (tasks.length === 0) return 'Keine hängenden Aufträge.';
    const rows = tasks.map((task) => {
      // A hint can tell as much as a title, so it is left out for hidden tasks.
      const hint = task.hint && !this.#names.isHidden(task) ? `: ${inertLine(task.hint)}` : '';
      // The days count from the task's `updated` time and not from its creation.
      return `- ${this.#taskName(task)} — ${HANGING[task.status]} seit ${this.#daysSince(task.updated)} Tagen${hint}`;
    });
    return lines('Hängende oder wartende Aufträge:', ...rows);
  }

  #runningTasks(): string {
    // New tasks are listed as running. Together with the hanging ones, this covers the statuses
    // new, running, waiting, paused and blocked.
    const tasks = this.#tasks.filter(({ status }) => status === 'running' || status === 'new');
    if (tasks.length === 0) return 'Keine laufenden Aufträge.';
    const rows = tasks.map((task) => {
      // Counted from the creation in spans of 24 hours, so "heute" means less than one such span
      // and can include yesterday evening.
      const days = this.#daysSince(task.created);
      return `- ${this.#taskName(task)} — läuft seit ${days < 1 ? 'heute' : `${days} Tagen`}`;
    });
    return lines('Laufende Aufträge:', ...rows);
  }

  #justDone(): string | null {
    // The window slides with the current time and isn't bound to the calendar day. The filter has
    // dropped tasks without a finishing time, so the fallback in the row below doesn't take
    // effect.
    const done = this.#tasks.filter(
      ({ status, finished }) =>
        status === 'done' && finished !== null && this.#now - Date.parse(finished) < DAY_MS,
    );
    if (done.length === 0) return null;
    const rows = done.map((task) => {
      return `- ${this.#taskName(task)} — fertig (${dayTimeText(new Date(task.finished ?? 0))})`;
    });
    return lines('In den letzten 24 Stunden fertig:', ...rows);
  }

  /**
   * The routines and reminders that agents have set up with the person, and the schedules of their live pages. Each
   * agent's prompt has only its own.
   */
  #comingUp(): string {
    // The store is asked for routines without naming a person. Those of other people are dropped
    // further down, where the rows are made.
    const routines = this.#store.routines().flatMap((routine) => {
      const { title, trigger, status } = routine;
      if (status === 'ended') return [];
      // A webhook routine starts on a call from outside and has no times, so a fixed text takes
      // the place of the schedule.
      const when = trigger === 'webhook' ? WEBHOOK_SCHEDULE_TEXT : readableSchedule(routine);
      return { ...routine, title: `Routine „${inertLine(title)}“`, when, isPaused: status === 'paused' };
    });
    const reminders = this.#store.commitments({ status: 'open' }).flatMap(({ text, due, ...promise }) => {
      // A promise without a due time has no date to list.
      if (due === null) return [];
      // The text is cut before it is made harmless, so the limit applies to the text as written.
      const title = `Erinnerung „${inertLine(truncate(text, REMINDER_MAX))}“`;
      return { ...promise, title, when: weekdayDayTimeText(new Date(due)), isPaused: false };
    });
    const schedules = this.agents.flatMap(({ id: agentId }) =>
      artifactSchedulesFor(this.#rules, agentId, this.#person).map((schedule) => {
        const title = `„${inertLine(schedule.label)}“ auf der Live-Seite „${inertLine(schedule.title)}“`;
        // A schedule doesn't bring its chat along. The chat is looked up through the page, because
        // the filter below needs it.
        const chatId = this.#store.artifact(schedule.artifactId)?.chatId ?? '';
        return { agentId, chatId, title, when: schedule.whenText, isPaused: schedule.paused };
      }),
    );
    // The three kinds now have the same fields and pass one filter, so the rule for what is
    // visible stands in one place.
    const rows = [...routines, ...schedules, ...reminders].flatMap(
      ({ agentId, chatId, title, when, isPaused }) => {
        const agent = this.agents.find(({ id }) => id === agentId);
        // Two conditions must hold: the person can see the agent, and the chat belongs to the
        // person's context. Without the second, reminders from a colleague's chat with a shared
        // agent would appear.
        if (!agent || !this.#store.inContext(chatId, this.#person)) return [];
        // For an incognito agent the time is hidden along with the title. The row still tells that
        // something exists and whether it is paused.
        const what = this.#memory.incognito(agentId)
          ? 'inkognito — Inhalt nicht einsehbar'
          : `${title}, ${when}`;
        const round = roundOf(this.#store, { chatId });
        return [`- ${agent.name}${round ? ` in der ${round}` : ''}: ${what}${isPaused ? ' (pausiert)' : ''}`];
      },
    );
    if (rows.length === 0) return 'Keine Routinen und keine Erinnerungen.';
    return lines(COMING_UP, ...rows);
  }

  /**
   * The title of a hidden task already names its agent, as in "Auftrag von Bo (inkognito …)", so
   * adding the name would repeat it.
   */
  #taskName(task: Task): string {
    const title = this.#names.title(task);
    return this.#names.isHidden(task) ? title : `${title} (${this.#names.agent(task)})`;
  }

  /** `taskChanges` has the time of the latest change of each agent's tasks. */
  #quietAgents(taskChanges: ReadonlyMap<string, string>): string | null {
    const mainChats = this.#mainChats();
    const quiet = this.agents.flatMap(({ id, name, created }) => {
      // The last message in the main chat and the latest task change both count as activity.
      // Either can be missing.
      const times = [mainChats.get(id)?.lastMessage?.created, taskChanges.get(id)].filter((time) => time);
      // The times are ISO texts, so sorting them as text puts the latest last. An agent with
      // neither counts from its creation, which keeps a new agent off the list for its first 14
      // days.
      const days = this.#daysSince(times.sort().at(-1) ?? created);
      return !isCeo(id) && days >= QUIET_DAYS ? [`- ${name}: seit ${days} Tagen nichts`] : [];
    });
    return quiet.length > 0 ? lines('Lange ruhig:', ...quiet) : null;
  }

  /** The person's oldest chat with each agent outside projects, by agent. */
  #mainChats(): Map<string, Chat> {
    const chats = new Map<string, Chat>();
    for (const chat of this.#store.chats(this.#person)) {
      // Group chats, project chats and chats without an agent don't count, so an agent that was
      // active only there can still be listed as quiet.
      if (chat.type !== 'direct' || chat.projectId || !chat.agentId) continue;
      const known = chats.get(chat.agentId);
      // The oldest chat wins whatever the order of the list, because the creation times are
      // compared.
      if (!known || chat.created < known.created) chats.set(chat.agentId, chat);
    }
    return chats;
  }

  #daysSince(time: string): number {
    // The system clock may have been set back, so the difference can be negative.
    return Math.max(0, Math.floor((this.#now - Date.parse(time)) / DAY_MS));
  }
}
