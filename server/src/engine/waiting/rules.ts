/** The rules for each cause of a waiting turn. A new cause needs a row in `RULES` and a call of `add`. */

import type { WaitingCause, WaitingTurn } from '#db/store/waiting-turns.ts';
import type { NoticeOptions } from '#services/announce.ts';
import { approvalMaxAgeMs } from '#services/approval/same-call.ts';
import type { Engine } from '../index.ts';
import { app } from './causes/apps.ts';
import { artifact } from './causes/artifacts.ts';
import { card, isPayment } from './causes/cards.ts';
import { commitment } from './causes/commitments.ts';
import { machine } from './causes/machines.ts';
import { message } from './causes/messages.ts';
import { webhook } from './causes/webhooks.ts';
import type { Start } from './start.ts';

/** Why entries end before their work is done. */
export interface Over {
  kind: /** The chat, the agent or the record of the cause is gone, or needs no agent any more. */
    | 'gone'
    /** The entry has waited for longer than `maxAgeMs`. */
    | 'old'
    /** A turn knew the approval and has not used it. */
    | 'unused'
    /** The daemon was stopped after the agent had begun. */
    | 'restarted'
    /** The daemon was stopped during each of several turns. */
    | 'crashed'
    | 'stopped'
    | 'failed';
  /** The error of a failed turn. Otherwise empty. */
  reason: string;
}

/** The agent that takes over an entry, and the chat in which it will answer. */
interface Heir {
  nr: number;
  agentId: string;
  chatId: string;
  text: string | null;
}

/** The part of a rule that depends on the records of its cause. */
export interface CauseActions {
  /** A known reason why no turn could take the entry now, in words that everybody in the chat may read. */
  obstacle(engine: Engine, entry: WaitingTurn): string | null;
  /** Whether the record of the cause is gone, or needs no agent any more. */
  isGone(engine: Engine, entry: WaitingTurn): boolean;
  start(engine: Engine, entry: WaitingTurn, start: Start): void;
  /** Returns for how many milliseconds the entry still waits for others, before anything else is asked for. */
  collectingMs?(engine: Engine, entry: WaitingTurn): number;
  /**
   * Returns after how many milliseconds to ask again whether a turn for the entries may start; 0 if it may start now.
   * Nobody is told of such a short delay.
   */
  delayMs?(engine: Engine, entries: readonly WaitingTurn[]): number;
  /** Returns who takes over entries of an agent that has left. Without this function, they end with their agent. */
  heirs?(engine: Engine, entries: readonly WaitingTurn[]): Heir[];
  /** Whether the entry has to stay for a while after a turn that knew it. */
  staysValid?(engine: Engine, entry: WaitingTurn): boolean;
  /** Whether a turn that knew the entry has left it after people had written something. */
  isCalledOff?(engine: Engine, entry: WaitingTurn): boolean;
  /** Why the entry counts as waiting if its agent says nothing for some minutes after the turn was queued. */
  queueReason?(engine: Engine, entry: WaitingTurn): string;
  /** Returns the line about a wait. Without this function, the turn itself says in the chat why it can't begin. */
  waiting?(engine: Engine, entries: readonly WaitingTurn[], reason: string): string | null;
  /** Tells people a line about the entry. Without this function, they read it in the entry's chat. */
  tell?(engine: Engine, entry: WaitingTurn, text: string, options?: NoticeOptions): void;
  /** Settles the records of entries that end, in the transaction that removes them. Returns the line for people. */
  over(engine: Engine, entries: readonly WaitingTurn[], why: Over): string | null;
}

export interface Rule extends CauseActions {
  /** Entries with the same key share a turn, at most `most` of them. */
  turnKey(entry: WaitingTurn): string;
  most: number;
  /** Entries with the same key end in one line. */
  lineKey(entry: WaitingTurn): string;
  /** Entries that come while others with the same line key wait get no line of their own. */
  hasOneLine?: boolean;
  /** How long the first turn waits for more entries, in milliseconds. */
  collectMs?: number;
  /** After this time nobody expects it any more; null if that never happens. */
  maxAgeMs(engine: Engine, entry: WaitingTurn): number | null;
  /** Only the time until the daemon was last started or woke up counts, unless people know why the entry waits. */
  agesOnlyAsleep?: boolean;
  /**
   * The effect on the entry when the agent begins. Either it `ends`; or it stays until the turn ends, and a restart
   * before that counts it as `interrupted`, of which people are told, or makes it `told-again` to the agent.
   */
  whenRead: 'ends' | 'interrupted' | 'told-again';
  /**
   * The entries that end when a person stops the chat: only those of the `running` turn; with `known`, also entries of
   * which people have read that they wait; or `all`.
   */
  stop: 'running' | 'known' | 'all';
}

const HOUR_MS = 60 * 60_000;
const DAY_MS = 24 * HOUR_MS;

const chatKey = ({ cause, chatId }: WaitingTurn) => `${cause} ${chatId}`;
const ownKey = ({ cause, nr }: WaitingTurn) => `${cause} ${nr}`;
const recordKey = ({ cause, ref }: WaitingTurn) => `${cause} ${ref}`;
const pageKey = ({ agentId, ref, chain }: WaitingTurn) => `page ${agentId} ${ref} ${chain?.join() ?? ''}`;

const LIVE_PAGE: Rule = {
  ...artifact,
  turnKey: pageKey,
  most: 10,
  lineKey: pageKey,
  hasOneLine: true,
  maxAgeMs: () => 3 * DAY_MS,
  whenRead: 'interrupted',
  stop: 'running',
};

export const RULES: Readonly<Record<WaitingCause, Rule>> = {
  /** A person's message, also one that a colleague has handed over. */
  message: {
    ...message,
    // Messages that wait for the cost limit share a turn, because a later one may take back an earlier one.
    turnKey: (entry) => (entry.reason && !entry.text && !entry.chain ? chatKey(entry) : ownKey(entry)),
    most: Number.POSITIVE_INFINITY,
    lineKey: chatKey,
    maxAgeMs: (_, { reason }) => (reason ? DAY_MS : 2 * HOUR_MS),
    agesOnlyAsleep: true,
    whenRead: 'ends',
    stop: 'known',
  },
  /** The rest of an answer that was cut off when the person's machine was lost. */
  machine: {
    ...machine,
    turnKey: ownKey,
    most: 1,
    lineKey: ownKey,
    maxAgeMs: () => DAY_MS,
    whenRead: 'told-again',
    stop: 'all',
  },
  /** A person's decision on a card, or a screen that they have handed back, after the end of the turn that asked. */
  card: {
    ...card,
    turnKey: chatKey,
    most: Number.POSITIVE_INFINITY,
    lineKey: chatKey,
    maxAgeMs: (engine, entry) => approvalMaxAgeMs(isPayment(engine, entry)),
    // An approval is used up by its action.
    whenRead: 'told-again',
    stop: 'all',
  },
  /** A promise that is due. */
  commitment: {
    ...commitment,
    turnKey: ownKey,
    most: 1,
    lineKey: ownKey,
    maxAgeMs: () => null,
    whenRead: 'interrupted',
    stop: 'running',
  },
  /** An app that a person has granted to the agent that asked for it. */
  app: {
    ...app,
    turnKey: ownKey,
    most: 1,
    lineKey: ownKey,
    maxAgeMs: () => 7 * DAY_MS,
    whenRead: 'interrupted',
    stop: 'running',
  },
  /** A call of a routine's webhook. Up to ten are told together. */
  webhook: {
    ...webhook,
    turnKey: recordKey,
    most: 10,
    lineKey: recordKey,
    hasOneLine: true,
    // The sender of an accepted call never repeats it.
    maxAgeMs: () => null,
    whenRead: 'interrupted',
    stop: 'running',
  },
  /** A button of a live page, a colleague's request about it, or data that a person has changed there. */
  artifact: LIVE_PAGE,
  /** A trigger of a live page, also one that its webhook has fired. Many arrive together. */
  trigger: { ...LIVE_PAGE, collectMs: 250 },
};
