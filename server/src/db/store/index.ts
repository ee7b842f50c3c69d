import type { CostOverview } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { LookupCache } from '../lookup-cache.ts';
import type { DB } from '../open.ts';
import { RowCache } from '../row-cache.ts';
import { ACTIVE_AGENT_ROWS, AGENT_ROW, type AgentActivity, type AgentRow, agents } from './agents.ts';
import { approvals } from './approvals.ts';
import { artifacts } from './artifacts.ts';
import { attachments } from './attachments.ts';
import { ceoChats } from './ceo-chats.ts';
import { CHAT_DELETED, CHAT_ROWS, type ChatRow, chats } from './chats.ts';
import { commitments } from './commitments.ts';
import { COMPUTER_USE_ROW, type ComputerUseRow, computerUse } from './computer-use.ts';
import { core, HEARTBEAT_ENTRY } from './core.ts';
import { costs, NEWEST_BOOKING } from './costs.ts';
import { cycles } from './cycles.ts';
import { messages } from './messages.ts';
import { OWN_LOGINS } from './own-logins.ts';
import { ownership } from './ownership.ts';
import { COLLEAGUES, type Colleague, PERSON, type Person, people, type RoundMemberships } from './people.ts';
import { type NamedPlace, PROJECT_PLACES, projects } from './projects.ts';
import { rounds } from './rounds.ts';
import { routines } from './routines.ts';
import { rules } from './rules.ts';
import { runs } from './runs.ts';
import { seenMarkers } from './seen-markers.ts';
import { steps } from './steps.ts';
import { TASK_ROWS, type TaskRow, tasks } from './tasks.ts';
import { waitingTurns } from './waiting-turns.ts';
import { wishes } from './wishes.ts';
import { words } from './words.ts';

/**
 * Each file holds the operations of one domain as functions with `this: Store`, so that all of them can call each
 * other. Write out their return types: the types of the files depend on each other in circles, so TypeScript can't
 * infer them.
 */
const DOMAINS = {
  core,
  people,
  agents,
  computerUse,
  chats,
  ceoChats,
  seenMarkers,
  messages,
  attachments,
  runs,
  costs,
  tasks,
  steps,
  approvals,
  rules,
  commitments,
  routines,
  rounds,
  cycles,
  artifacts,
  projects,
  ownership,
  waitingTurns,
  wishes,
  words,
};

type Operations = typeof core &
  typeof people &
  typeof agents &
  typeof computerUse &
  typeof chats &
  typeof ceoChats &
  typeof seenMarkers &
  typeof messages &
  typeof attachments &
  typeof runs &
  typeof costs &
  typeof tasks &
  typeof steps &
  typeof approvals &
  typeof rules &
  typeof commitments &
  typeof routines &
  typeof rounds &
  typeof cycles &
  typeof artifacts &
  typeof projects &
  typeof ownership &
  typeof waitingTurns &
  typeof wishes &
  typeof words;

export interface Store extends Operations {}

/**
 * The only access to the database. Every call is synchronous. The store emits no events: the code that changes
 * something emits them after the commit.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the interface's operations are joined into the prototype below
export class Store {
  readonly db: DB;

  /** Whether the daemon itself issued a URL signature (64 hexadecimal digits in lower case). */
  ownSignature: (signature: string) => boolean = () => false;

  /** Masks the vault values of a person and of the whole workforce in a text; '' is the workforce's alone. */
  secretMask: ((text: string, person: string | null) => string) | null = null;

  /** The caches of the chat and task lists, which every page loads first. */
  readonly chatRows: RowCache<ChatRow>;
  readonly taskRows: RowCache<TaskRow>;
  readonly agentRows: LookupCache<AgentRow | null>;
  readonly activeAgentRows: LookupCache<readonly AgentRow[]>;
  readonly colleagueRows: LookupCache<readonly Colleague[]>;
  readonly ownLogins: LookupCache<ReadonlyMap<string, readonly string[]>>;
  readonly computerUseRows: LookupCache<ComputerUseRow | null>;
  readonly peopleById: LookupCache<Person | null>;
  readonly deletedChats: LookupCache<boolean>;
  readonly newestBooking: LookupCache<number>;
  readonly projectPlaceRows: LookupCache<readonly NamedPlace[]>;
  readonly heartbeatEntries: LookupCache<{ value: string | null; time: Timestamp } | null>;
  /**
   * The person of each chat, and whether it is a round. They are read for each event and person. Only `setRoundOwner`
   * changes a chat's person, and drops the entry.
   */
  readonly chatKeys = new Map<string, { person: string; round: boolean }>();
  /** The people of each round, without its owner. */
  readonly roundPeopleOf = new Map<string, RoundMemberships>();
  /** This month's costs of each person, up to the booking with the row id `last`. */
  monthCosts: { since: Timestamp; last: number; perUser: Map<string, CostOverview> } | null = null;
  /** This month's costs of everybody together, up to the booking `last`. */
  monthSpent: { since: Timestamp; last: number; eur: number } | null = null;
  /** The costs of each agent by round, up to the booking `last`. Only rounds that were asked for are in the map. */
  readonly roundCosts = { last: 0, perRound: new Map<string, Record<string, number>>() };
  /** The tasks with which each agent waits for a person, and whether it also works. */
  readonly agentActivity = new Map<string, AgentActivity>();
  /** The reasons why changes in a root project are not committed automatically, by the name of its folder. */
  readonly gitWarnings = new Map<string, string>();

  constructor(db: DB) {
    this.db = db;
    // SQLite's own `lower` leaves umlauts as they are, so a search for "überweisung" would not find "Überweisung".
    db.function('lower', { deterministic: true }, (text) => text && String(text).toLowerCase());
    this.chatRows = new RowCache(db, CHAT_ROWS);
    this.taskRows = new RowCache(db, TASK_ROWS);
    this.agentRows = new LookupCache(db, AGENT_ROW);
    this.activeAgentRows = new LookupCache(db, ACTIVE_AGENT_ROWS);
    this.colleagueRows = new LookupCache(db, COLLEAGUES);
    this.ownLogins = new LookupCache(db, OWN_LOGINS);
    this.computerUseRows = new LookupCache(db, COMPUTER_USE_ROW);
    this.peopleById = new LookupCache(db, PERSON);
    this.deletedChats = new LookupCache(db, CHAT_DELETED);
    this.newestBooking = new LookupCache(db, NEWEST_BOOKING);
    this.projectPlaceRows = new LookupCache(db, PROJECT_PLACES);
    this.heartbeatEntries = new LookupCache(db, HEARTBEAT_ENTRY);
  }
}

// The operations are in an object of their own, from which the store inherits. Adding hundreds of methods to a class takes
// V8 ten times as long.
const operations: Record<string, unknown> = {};
for (const [file, own] of Object.entries(DOMAINS)) {
  for (const [name, operation] of Object.entries(own)) {
    // TypeScript doesn't notice two operations with the same name and signature, and the later would replace the
    // earlier.
    if (name in operations) throw new Error(`store/${file}: "${name}" exists in another file already`);
    operations[name] = operation;
  }
}
Object.setPrototypeOf(Store.prototype, operations);
