import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import type { Params } from './scoping.ts';
import { SECRET_ADDRESSES } from './write-guard.ts';

/**
 * Who may act in a round on something that another person requested. Everybody in a round can see everything. The first
 * matching rule decides, and without a matching rule everybody in the round may act.
 */
const RULES: readonly RoundRule[] = [
  {
    on: 'any',
    path: /^\/api\/messages\/[^/]+\/(approve|reject|answer|seen|app-request|sign-in\/dismiss)$/,
    may: ({ requesterOf, message, user }) => requesterOf(taskOfCard(message)) === user,
    refusal: 'Das entscheidet, wer den Auftrag gegeben hat.',
  },
  {
    on: 'any',
    path: /^\/api\/messages\/[^/]+\/(plan|mission)$/,
    may: (round) => mayDecideMission(round, missionOfCard(round.message)),
    refusal: 'Das entscheidet, wer das Vorhaben gegeben hat, oder wer die Runde angelegt hat.',
  },
  {
    on: 'changes',
    path: /^\/api\/missions\/[^/]/,
    may: (round) => mayDecideMission(round, round.id),
    refusal: 'Das entscheidet, wer das Vorhaben gegeben hat, oder wer die Runde angelegt hat.',
  },
  {
    on: 'changes',
    path: /^\/api\/tasks\/[^/]/,
    may: ({ creator, requesterOf, id, user }) => creator === user || requesterOf(id) === user,
    refusal: 'Den Auftrag steuert, wer ihn gegeben hat, oder wer die Runde angelegt hat.',
  },
  // These proposals cause repeated costs or change the workforce.
  creatorOnly(
    'any',
    /^\/api\/messages\/[^/]+\/(routine|accept|accept-team|dismiss|project|round|skills|voices)$/,
  ),
  creatorOnly('changes', /^\/api\/(routines|commitments)\/[^/]/),
  creatorOnly(
    'changes',
    /^\/api\/artifacts\/[^/]+(\/(live|members|triggers|triggers\/[^/]+|maintainer|instructions|hook|hook\/rotate|push-rules|push-rules\/[^/]+|links|links\/[^/]+|sources\/[^/]+\/approve|held\/[^/]+))?$/,
  ),
  creatorOnly('GET', SECRET_ADDRESSES),
];

interface RoundRule {
  /** `changes` means all methods except GET. */
  on: 'any' | 'changes' | 'GET';
  path: RegExp;
  may(round: RoundAction): boolean;
  refusal: string;
}

/** An action in a round, as a rule sees it. */
interface RoundAction {
  engine: Pick<Engine, 'store' | 'missions'>;
  /** The id in the request's path. */
  id: string;
  user: string;
  creator: string;
  isIn(person: string): boolean;
  /** The person who requested a task. The round's creator if that person has left or there is no task. */
  requesterOf(taskId: string | null): string;
  /** The message with the id in the path; null if there is none. */
  readonly message: Message | null;
}

/** Why the person may not do this in the chat; null if they may. */
export function roundActionDenied(
  engine: Pick<Engine, 'store' | 'missions'>,
  method: string,
  path: string,
  params: Params,
  chatId: string,
  user: string,
): string | null {
  const { store } = engine;
  if (!store.isRound(chatId)) return null;
  const rule = RULES.find(
    ({ on, path: pattern }) => (on === 'any' || (on === 'GET') === (method === 'GET')) && pattern.test(path),
  );
  if (!rule) return null;

  const creator = store.chatOwner(chatId) || OWNER_ID;
  const id = params.id ?? '';
  const isIn = (person: string) => person === creator || store.roundPeople(chatId).has(person);
  const allowed = rule.may({
    engine,
    id,
    user,
    creator,
    isIn,
    requesterOf(taskId) {
      const requester = taskId && store.taskOwner(taskId);
      return requester && isIn(requester) ? requester : creator;
    },
    get message() {
      return store.message(id);
    },
  });
  return allowed ? null : rule.refusal;
}

function creatorOnly(on: RoundRule['on'], path: RegExp): RoundRule {
  return {
    on,
    path,
    may: ({ creator, user }) => creator === user,
    refusal: 'Das entscheidet, wer die Runde angelegt hat.',
  };
}

/** The task that a card is about, which may differ from the task in which it was posted. */
function taskOfCard(message: Message | null): string | null {
  const card = message?.card;
  return card && 'taskId' in card && typeof card.taskId === 'string'
    ? card.taskId
    : (message?.taskId ?? null);
}

function missionOfCard(message: Message | null): string | null {
  const card = message?.card;
  return card?.type === 'mission' || card?.type === 'mission-check' ? card.missionId : null;
}

/** Whether the person may decide about a mission. True without a mission, so that the handler can report that. */
function mayDecideMission({ engine, creator, isIn, user }: RoundAction, missionId: string | null): boolean {
  const mission = missionId && engine.missions.mission(missionId);
  return !mission || creator === user || (mission.requestedBy === user && isIn(user));
}
