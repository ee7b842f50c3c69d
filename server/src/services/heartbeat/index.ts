/**
 * The tick that starts time-based work once a minute.
 *
 * A tick handles a new month, due commitments, what waits for an agent, stuck tasks, card reminders, agents' check-ins,
 * routines and live artifacts, in that order. It calls no model itself and only queues work. A step that fails is logged and
 * does not stop the others.
 */

import type { HeartbeatInfo } from '@norv/shared/api/routines';
import type { Agent } from '@norv/shared/records/agent';
import type { Card } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { joinNames } from '@norv/shared/text';
import { nextHeartbeat, takeSlot } from '#base/time/due-times.ts';
import { ScheduleCache } from '#base/time/schedule-cache.ts';
import { attempt } from '#db/attempt.ts';
import { monthKey } from '#db/store/core.ts';
import { taskOfCard } from '#db/store/deciders.ts';
import { userName } from '#db/store/user-names.ts';
import type { Engine } from '#engine/index.ts';
import { emitCosts, tellPeople } from '#services/announce.ts';
import { NORV_LIMIT_REASON } from '#services/budget/texts.ts';
import { isSilentAt } from '#services/devices/push/quiet-hours.ts';
import { GO_ON_WHERE_CUT_OFF } from '#services/tasks/prompts.ts';
import { clockWatch } from './clock-watch.ts';

const MINUTE = 60_000;
/** A task that is marked as running but has no run is resumed after this long without a change. */
const STUCK_MS = 2 * MINUTE;
/** A waiting card gets its one reminder when it is this old. */
const RECALL_MS = 180 * MINUTE;
/** After this many reports in a row without a person's reply, an agent's check-ins are suspended. */
const MAX_UNANSWERED = 2;

const RESUME_PROMPT = `Dein Lauf wurde unterbrochen (norvd-Neustart oder Absturz). ${GO_ON_WHERE_CUT_OFF}`;

interface Entry {
  value: string | null;
  time: Timestamp;
}

/** The engine fields that the heartbeat uses. Read them at each tick, because some services are created after it. */
type HeartbeatEngine = Pick<
  Engine,
  | 'store'
  | 'now'
  | 'groups'
  | 'devices'
  | 'push'
  | 'tasks'
  | 'waiting'
  | 'routines'
  | 'live'
  | 'fulfillCommitment'
  | 'emit'
  | 'emitMessage'
  | 'externalBudget'
  | 'wake'
  | 'runObstacle'
  | 'agentBusy'
  | 'norvRemaining'
>;

/** Runs the minute tick, and calculates what an agent's profile shows of its check-ins. */
export class Heartbeat {
  readonly #engine: HeartbeatEngine;
  #timer: NodeJS.Timeout | null = null;
  #active = false;
  #intervalMs = MINUTE;
  readonly #schedules = new ScheduleCache();
  /** When clients were last known to have this month's costs. */
  #costsAt: Date;

  constructor(engine: HeartbeatEngine) {
    this.#engine = engine;
    this.#costsAt = engine.now();
  }

  start(intervalMs = MINUTE): void {
    this.stop();
    this.#intervalMs = intervalMs;
    const watchClock = clockWatch();
    this.#timer = setInterval(() => {
      watchClock();
      attempt('Herzschlag', () => this.tick());
    }, intervalMs);
    this.#timer.unref();
  }

  stop(): void {
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = null;
  }

  tick(now = this.#engine.now()): void {
    if (this.#active) return;
    this.#active = true;
    const { groups, routines, live, tasks, waiting } = this.#engine;
    attempt('Herzschlag: neuer Monat', () => this.#newMonth(now));
    attempt('Herzschlag: Zusagen', () => this.#commitments(now));
    attempt('Herzschlag: wartende Arbeit', () => waiting.offer());
    attempt('Herzschlag: hängende Aufträge', () => this.#stuckTasks(now));
    attempt('Herzschlag: Aufträge auf eigenen Rechnern', () => tasks.resumeWaitingForMachines());
    attempt('Herzschlag: Aufträge ohne Modell', () => tasks.resumeWaitingForModel());
    attempt('Herzschlag: Arbeitsrunden ohne Modell', () => groups.resumeWaitingForModel());
    attempt('Herzschlag: Runden nach der Kostengrenze', () => groups.resumeAfterCostLimit());
    attempt('Herzschlag: Erinnerungen', () => this.#remind(now));
    attempt('Herzschlag: Herzschlag der Agenten', () => this.#proactive(now));
    attempt('Herzschlag: Routinen', () => routines.tick(now, this.#intervalMs));
    attempt('Herzschlag: Live-Artefakte', () => live.tick(now));
    this.#active = false;
  }

  info(agent: Agent, now = this.#engine.now()): HeartbeatInfo {
    const { store } = this.#engine;
    const schedule = this.#schedules.parse(agent.heartbeat ?? '');
    const last = store.readSetting(`agent:${agent.id}`)?.time ?? null;
    return {
      schedule: agent.heartbeat || 'off',
      last,
      next: schedule && nextHeartbeat(schedule, now, last),
      paused: isPaused(store.readSetting(`unanswered:${agent.id}`)),
    };
  }

  /** Announces that all costs begin at zero again. External runs that waited for their share may start. */
  #newMonth(now: Date): void {
    const isNew = monthKey(now) !== monthKey(this.#costsAt);
    this.#costsAt = now;
    if (!isNew) return;
    const { store, externalBudget } = this.#engine;
    emitCosts(this.#engine, null);
    for (const project of store.projects()) this.#engine.emit({ type: 'project.updated', project });
    externalBudget.changed();
  }

  #commitments(now: Date): void {
    const { store, tasks } = this.#engine;
    for (const { id } of store.dueCommitments(now.toISOString())) this.#engine.fulfillCommitment(id);

    // A task's end normally wakes its agent at once. This also finds ends that were missed, for example by a restart. A
    // task that is still busy reports its end later: its files may be on their way to a laptop that has newer ones.
    for (const { id, taskId } of store.commitmentsOfEndedTasks()) {
      if (!taskId || !tasks.busy(taskId)) this.#engine.fulfillCommitment(id);
    }
  }

  #stuckTasks(now: Date): void {
    const { store, tasks } = this.#engine;
    for (const { id, updated } of store.interruptedTasks()) {
      if (tasks.busy(id) || now.getTime() - Date.parse(updated) < STUCK_MS) continue;
      tasks.start(id, RESUME_PROMPT);
      store.audit('norv', 'heartbeat.resumed', id, undefined, now.toISOString());
    }
  }

  #remind(now: Date): void {
    const { store } = this.#engine;
    const cutoff = new Date(now.getTime() - RECALL_MS).toISOString();
    for (const waitingCard of store.waitingCardsBefore(cutoff)) {
      const { id, chatId, card, created } = waitingCard;
      const waiting = card && waitingText(card);
      const key = reminderKey(id);
      if (!waiting || store.readSetting(key)) continue;
      // The only reminder would be lost in the night, so it comes at the end of the quiet hours.
      if (store.addressees(waitingCard).every((person) => isSilentAt(this.#engine, person, now, 'decide')))
        continue;
      const since = waitedText(now.getTime() - Date.parse(created));
      const text = `Erinnerung: ${waiting} wartet seit ${since} auf ${whoActs(store, waitingCard)}.`;
      // One transaction: a stop between marking the reminder as sent and storing it would lose the reminder.
      store.transaction(() => {
        store.writeSetting(key, null, now.toISOString());
        // The line goes to the person who has to act, because it belongs to the same task.
        tellPeople(this.#engine, chatId, text, { taskId: taskOfCard(waitingCard), isReminder: true });
      });
    }
  }

  #proactive(now: Date): void {
    const { store } = this.#engine;
    const entries = this.#engine.store.agentHeartbeats();
    const time = now.toISOString();
    for (const agent of store.agents()) {
      const schedule = this.#schedules.parse(agent.heartbeat ?? '');
      if (!schedule || schedule.kind === 'off') continue;

      const key = `agent:${agent.id}`;
      const last = entries.get(key);
      const taken = takeSlot(schedule, now, last ? { time: last.time, slot: last.value } : null);
      if (!taken) continue;
      // Store the slot before checking obstacles. Otherwise an agent that cannot run would be due again every minute.
      const { slot, isDue } = taken;
      store.writeSetting(key, slot, time);
      if (!isDue) continue;

      const reason = this.#obstacle(agent, entries.get(`unanswered:${agent.id}`));
      if (reason) {
        store.audit('norv', 'heartbeat.suspended', agent.id, { reason }, time);
      } else {
        store.audit('norv', 'heartbeat', agent.id, { slot }, time);
        this.#engine.wake(agent.id, { kind: 'heartbeat' });
      }
    }
  }

  #obstacle(agent: Agent, unanswered: Entry | undefined): string | null {
    if (this.#engine.runObstacle(agent, true)) return 'Konfiguration';
    if (this.#engine.agentBusy(agent.id)) return 'arbeitet gerade';
    if (this.#engine.norvRemaining() <= 0) return NORV_LIMIT_REASON;
    if (isPaused(unanswered)) return 'keine Antwort auf die letzten Meldungen';
    return null;
  }
}

/** The key of a card that has had its reminder. Delete it when the card is for somebody else. */
export function reminderKey(messageId: string): string {
  return `reminded:${messageId}`;
}

function isPaused(unanswered: Entry | null | undefined): boolean {
  return Number(unanswered?.value ?? 0) >= MAX_UNANSWERED;
}

/** A duration after "seit": "5 Std.", or "3 Tagen" from two days on. */
function waitedText(ms: number): string {
  const hours = Math.max(1, Math.round(ms / (60 * MINUTE)));
  return hours < 48 ? `${hours} Std.` : `${Math.round(hours / 24)} Tagen`;
}

/** The person who has to decide a card, as the end of a sentence that everybody in the chat reads. */
function whoActs(store: Engine['store'], message: Message): string {
  if (!store.sharedRound(message.chatId)) return 'dich';
  return joinNames(store.addressees(message).map((person) => userName(store, person) ?? 'jemanden'));
}

function waitingText(card: Card): string | null {
  switch (card.type) {
    case 'approval':
      return `Freigabe „${card.title}“`;
    case 'question':
      return `Rückfrage „${card.question}“`;
    case 'takeover':
      return `Übernahme: ${card.reason}`;
    default:
      return null;
  }
}
