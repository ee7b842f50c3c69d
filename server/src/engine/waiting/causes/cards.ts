import type { ActionOutcome } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { joinNames } from '@norv/shared/text';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { sentences } from '#prompts/text.ts';
import { isTitled } from '#services/approval/distinct-title.ts';
import { saidAfter } from '#services/approval/unread-words.ts';
import { showUnused } from '#services/approval/unused.ts';
import { haveSameWords } from '#services/files/attachments/names.ts';
import type { Engine } from '../../index.ts';
import { agentObstacle, isPlaceGone, signInObstacle, toolsObstacle } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { continueInChat } from '../start.ts';

export const card: CauseActions = {
  obstacle: (engine, entry) =>
    agentObstacle(engine, entry) ?? toolsObstacle(engine, entry) ?? signInObstacle(engine, entry),

  isGone(engine, entry) {
    const { store } = engine;
    const approval = approvalOf(engine, entry);
    const isUsed = approval !== null && store.approval(approval.approvalId)?.consumed === true;
    return isUsed || isPlaceGone(engine, entry);
  },

  start(engine, { chatId }, start) {
    const { store, waiting, chatRun } = engine;
    const onEnd: typeof start.onEnd = (outcome) => {
      // An answer that waits for its laptop has gone on in this turn, as it does with a person's next message.
      if (outcome.kind === 'ok') waiting.drop(store.waitingTurns({ cause: 'machine', chatId }));
      start.onEnd(outcome);
    };
    continueInChat(engine, chatId, { ...start, onEnd }, () => chatRun.untoldCards(chatId));
  },

  staysValid: (engine, entry) => approvalOf(engine, entry) !== null,

  isCalledOff(engine, entry) {
    // A click on a dead line arrives after the "Halt!" that followed it, so the words since the card count.
    const card = approvalOf(engine, entry) && engine.store.placeOf(entry.ref);
    return card !== null && saidAfter(engine, [entry.chatId], card).length > 0;
  },

  waiting(engine, entries, reason) {
    const titles = titlesOf(engine, entries);
    return titles.length > 0
      ? `Freigegeben, aber noch nicht ausgeführt: ${titles.join(', ')} — ${reason}`
      : null;
  },

  over(engine, entries, { kind }) {
    const { store } = engine;
    const titles = titlesOf(engine, entries);
    for (const entry of entries) {
      const approval = approvalOf(engine, entry);
      if (approval && store.approvalConsumed(approval.approvalId))
        showUnused(engine, entry.ref, { wasKnown: kind !== 'old' });
    }
    const [first] = entries;
    if (!first || titles.length === 0) return null;
    const were = titles.length === 1 ? 'wurde' : 'wurden';
    const days = isPayment(engine, first) ? 'einen Tag' : 'drei Tage';
    const agent = store.agent(first.agentId ?? '')?.name ?? 'der Agent';
    if (kind === 'old') {
      const app = engine.apps.lacksSignIn(approvalOf(engine, first)?.tool ?? '');
      const why = app
        ? `bei ${app.name} ${days} lang niemand angemeldet war`
        : `${agent} ${days} lang nicht starten konnte`;
      return `${joinNames(titles)} ${were} nicht ausgeführt, weil ${why}.`;
    }
    const question = unclearText(engine, entries);
    if (kind === 'unused') {
      // The agent may have forgotten the action, or left it for a reason.
      const open = entries.filter((entry) => !isReplaced(engine, entry));
      const left = joinNames(titlesWith(engine, open, ['skipped']));
      const hint = `Freigegeben, aber nicht so ausgeführt: ${left}. Frag ${agent}, ob das noch nötig ist.`;
      return sentences(left && hint, question) || null;
    }
    if (kind === 'crashed') {
      const left = undoneTitles(engine, entries);
      const verb = left.length === 1 ? 'wurde' : 'wurden';
      const hint = `${joinNames(left)} ${verb} nicht ausgeführt, weil norvd dabei mehrmals beendet wurde.`;
      return sentences(left.length > 0 && hint, question);
    }
    return null;
  },
};

/**
 * Whether the agent has asked again for a changed version of the action, which was then carried out. Two invoices can go
 * out with the same title, but not with the same file names.
 */
function isReplaced(engine: Engine, { chatId, ref }: WaitingTurn): boolean {
  const { store, tasks } = engine;
  const own = approvalOf(engine, { ref });
  const filesOf = ({ approvalId }: CardOf<'approval'>) => tasks.approvalFiles(approvalId) ?? [];
  return store.cardMessagesSince(chatId, store.message(ref)?.created ?? '').some((id) => {
    const card = approvalOf(engine, { ref: id });
    if (!card || !own || id === ref || card.outcome) return false;
    // Only one of them may say "mit älterer Datei".
    if (!isTitled(own.title, card.title) && !isTitled(card.title, own.title)) return false;
    const hasAllFiles = filesOf(own).every((file) =>
      filesOf(card).some(({ name }) => haveSameWords(name, file.name)),
    );
    return hasAllFiles && store.approval(card.approvalId)?.consumed === true;
  });
}

/** The titles of ended actions that were not carried out. */
export function undoneTitles(engine: Pick<Engine, 'store'>, entries: readonly WaitingTurn[]): string[] {
  return titlesWith(engine, entries, ['skipped', undefined]);
}

/** Names the ended actions that the agent may have carried out. Empty if there are none. */
export function unclearText(engine: Pick<Engine, 'store'>, entries: readonly WaitingTurn[]): string {
  const titles = joinNames(titlesWith(engine, entries, ['unknown']));
  const agent = engine.store.agent(entries[0]?.agentId ?? '')?.name ?? 'der Agent';
  return (
    titles && `Ob ${agent} das ausgeführt hat, ist nicht bekannt: ${titles}. Frag, bevor du es wiederholst.`
  );
}

function titlesWith(
  engine: Pick<Engine, 'store'>,
  entries: readonly WaitingTurn[],
  outcomes: readonly (ActionOutcome | undefined)[],
): string[] {
  const isMeant = (entry: WaitingTurn) => outcomes.includes(approvalOf(engine, entry)?.outcome);
  return titlesOf(engine, entries.filter(isMeant));
}

/** Whether the entry is the approval of a payment. */
export function isPayment(engine: Engine, entry: WaitingTurn): boolean {
  return approvalOf(engine, entry)?.effect === 'money';
}

/** The titles of the approved actions that have not been carried out. Rejections and screens have none. */
export function titlesOf(engine: Pick<Engine, 'store'>, entries: readonly WaitingTurn[]): string[] {
  return entries.flatMap((entry) => {
    const approval = approvalOf(engine, entry);
    return approval ? `„${approval.title}“` : [];
  });
}

/** The card of an approved action; null if the entry is something else. */
function approvalOf(
  { store }: Pick<Engine, 'store'>,
  { ref }: Pick<WaitingTurn, 'ref'>,
): CardOf<'approval'> | null {
  const shown = store.message(ref)?.card;
  return shown?.type === 'approval' && shown.status === 'approved' ? shown : null;
}
