import { OWNER_ID } from '@norv/shared/team/people';
import { cardDeciders, missionDeciders, taskDecider } from '#db/store/deciders.ts';
import type { Store } from '#db/store/index.ts';
import type { Params } from './scoping.ts';
import { SECRET_ADDRESSES } from './write-guard.ts';

const CREATOR_DECIDES = 'Das entscheidet, wer die Runde angelegt hat.';

/**
 * Who may act in a round on something that another person requested. Everybody in a round can see everything. The first
 * matching rule decides, and without a matching rule everybody in the round may act.
 */
const RULES: readonly RoundRule[] = [
  cardRule(
    /^\/api\/messages\/[^/]+\/(approve|reject|answer|seen|app-request|sign-in\/dismiss)$/,
    'Das entscheidet, wer den Auftrag gegeben hat.',
  ),
  cardRule(
    /^\/api\/messages\/[^/]+\/(plan|mission)$/,
    'Das entscheidet, wer das Vorhaben gegeben hat, oder wer die Runde angelegt hat.',
  ),
  cardRule(
    /^\/api\/messages\/[^/]+\/(routine|accept|accept-team|dismiss|project|round|skills|voices|trust)$/,
    CREATOR_DECIDES,
  ),
  cardRule(/^\/api\/messages\/[^/]+\/setting$/, 'Das entscheidet, wem die Einstellung gehört.'),
  {
    on: 'changes',
    path: /^\/api\/missions\/[^/]/,
    may: ({ store, id, chatId, user }) => missionDeciders(store, chatId, id).includes(user),
    refusal: 'Das entscheidet, wer das Vorhaben gegeben hat, oder wer die Runde angelegt hat.',
  },
  {
    on: 'changes',
    path: /^\/api\/tasks\/[^/]/,
    may: ({ store, creator, id, chatId, user }) =>
      creator === user || taskDecider(store, chatId, id) === user,
    refusal: 'Den Auftrag steuert, wer ihn gegeben hat, oder wer die Runde angelegt hat.',
  },
  {
    on: 'changes',
    path: /^\/api\/commitments\/[^/]/,
    may: ({ store, creator, id, user }) => creator === user || store.commitment(id)?.requestedBy === user,
    refusal: 'Das sagt ab, wer darum gebeten hat, oder wer die Runde angelegt hat.',
  },
  creatorOnly('changes', /^\/api\/routines\/[^/]/),
  creatorOnly(
    'changes',
    /^\/api\/artifacts\/[^/]+(\/(live|members|triggers|triggers\/[^/]+|maintainer|instructions|hook|hook\/rotate|push-rules|push-rules\/[^/]+|links|links\/[^/]+|lost-sources|sources\/[^/]+\/approve|kept\/[^/]+))?$/,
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
  store: Store;
  /** The id in the request's path. */
  id: string;
  chatId: string;
  user: string;
  creator: string;
}

/** Why the person may not do this in the chat; null if they may. */
export function roundActionDenied(
  store: Store,
  method: string,
  path: string,
  params: Params,
  chatId: string,
  user: string,
): string | null {
  if (!store.isRound(chatId)) return null;
  const rule = RULES.find(
    ({ on, path: pattern }) => (on === 'any' || (on === 'GET') === (method === 'GET')) && pattern.test(path),
  );
  if (!rule) return null;
  const creator = store.chatOwner(chatId) || OWNER_ID;
  return rule.may({ store, id: params.id ?? '', chatId, user, creator }) ? null : rule.refusal;
}

/** A decision about a card. Without a card that needs one everybody may continue, and the handler reports that. */
function cardRule(path: RegExp, refusal: string): RoundRule {
  return {
    on: 'any',
    path,
    may: ({ store, id, user }) => {
      const message = store.message(id);
      return !message || (cardDeciders(store, message)?.includes(user) ?? true);
    },
    refusal,
  };
}

function creatorOnly(on: RoundRule['on'], path: RegExp): RoundRule {
  return { on, path, may: ({ creator, user }) => creator === user, refusal: CREATOR_DECIDES };
}
