/*
 * Handles queued firings of a live page's triggers, from the check for obstacles to the notice
 * when they are dropped. Who should work on an entry is computed afresh by `waitingWorker`:
 * `obstacle` holds an entry back while that differs from its stored agent, and `heirs` names the
 * new agent and chat. Entries that can begin are merged in `start` into one wake-up, whose prompt
 * is put together only when the turn begins.
 */
import { counted } from '@norv/shared/text';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { tellPeople } from '#services/announce.ts';
import { tellPagePeople } from '#services/live/news.ts';
import {
  assignedText,
  collectingMs,
  dayObstacle,
  firingsBegin,
  firingText,
  startDelayMs,
  takenText,
  waitingWorker,
} from '#services/live/triggers/waiting.ts';
import type { Engine } from '../../index.ts';
import { isChatGone } from '../../turn/checks.ts';
import { agentObstacle } from '../obstacles.ts';
import type { CauseActions } from '../rules.ts';
import { cutOffText } from '../texts.ts';

export const artifact: CauseActions = {
  obstacle(engine, entry) {
    const page = engine.live.findLive(entry.ref);
    if (!page) return 'die Seite ist abgeschaltet';
    const worker = waitingWorker(engine.live, page, entry);
    if (worker.reason !== null) return `${worker.reason}; ${worker.remedy}`;
    // The entry is still stored for another agent, so it waits here until it is reassigned to the
    // worker that `heirs` returns.
    if (worker.agentId !== entry.agentId) return `${engine.live.agentName(worker.agentId)} übernimmt gleich`;
    return dayObstacle(engine.live, entry) ?? agentObstacle(engine, entry);
  },

  // Work that no agent may do yet also outlives the page's chat, as long as the page is live.
  isGone: ({ store }, { agentId, chatId, ref }) => {
    const page = store.artifact(ref);
    return !page || (isChatGone({ store }, { id: chatId }) && !(agentId === null && page.live));
  },

  collectingMs: ({ live }, entry) => collectingMs(live, entry),

  delayMs: ({ live }, entries) => startDelayMs(live, entries),

  tell(engine, { agentId, chatId, ref }, text, options) {
    // An entry without an agent is announced to the page's people. If its page no longer exists,
    // the notice goes to the chat instead.
    const page = agentId === null ? engine.store.artifact(ref) : null;
    if (page) tellPagePeople(engine, page, text, options);
    else tellPeople(engine, chatId, text, options);
  },

  // Looks up the page and team once, by the first entry, so all entries must belong to the same
  // page. Entries that have no possible worker or already have the right one are left out: of
  // three entries for agent A, of which one now falls to B, only that one is returned.
  heirs({ live }, entries) {
    const page = live.findLive(entries[0]?.ref ?? '');
    const team = page && live.team(page);
    return entries.flatMap((entry) => {
      const worker = team && waitingWorker(live, page, entry, team);
      if (!worker || worker.reason !== null || worker.agentId === entry.agentId) return [];
      const text = assignedText(live, page, entry);
      return { nr: entry.nr, agentId: worker.agentId, chatId: worker.openChat(), text };
    });
  },

  start(engine, { agentId, ref: artifactId, chain }, start) {
    // The chain is copied, so the wake-up does not share the entry's array. Without a chain, the
    // key is absent.
    const reason = { kind: 'artifact', artifactId, ...(chain && { chain: [...chain] }) } as const;
    engine.wake(
      agentId ?? '',
      { ...reason, trigger: '' },
      {
        ...start,
        // Sorts the taken entries when the turn begins. A null from `takenText` skips an entry, a
        // null from `firingText` marks it as withdrawn, and the rest supply the prompt. With four
        // entries, of which one is skipped and one withdrawn, the trigger joins two texts and
        // `orders` is 2.
        take: () => {
          const texts: string[] = [];
          const withdrawn: WaitingTurn[] = [];
          const begun: WaitingTurn[] = [];
          for (const taken of start.take()) {
            const stored = takenText(engine.live, taken);
            if (stored === null) continue;
            if (stored !== taken.text) engine.waiting.rewrite(taken, stored);
            const entry = { ...taken, text: stored };
            const text = firingText(engine.live, artifactId, entry);
            if (text === null) withdrawn.push(entry);
            else {
              texts.push(text);
              begun.push(entry);
            }
          }
          // Comes before the check for remaining texts, so withdrawn entries are ended even if no
          // turn follows.
          endWithdrawn(engine, withdrawn);
          firingsBegin(engine.live, begun);
          return texts.length > 0 ? { ...reason, trigger: texts.join('\n\n'), orders: texts.length } : null;
        },
      },
    );
  },

  waiting: (engine, entries, reason) =>
    `${titleOf(engine, entries)} wartet (${counted(entries.length, 'Anstoß', 'Anstöße')}) — ${reason}`,

  over(engine, entries, why) {
    const title = titleOf(engine, entries);
    const { length } = entries;
    const which = length === 1 ? 'einem Anstoß' : `${length} Anstößen`;
    const cutOff = cutOffText(`${title} wurde bei ${which}`, why);
    switch (why.kind) {
      case 'old':
        return length === 1
          ? `${title}: 1 Anstoß blieb drei Tage liegen und wird nicht mehr bearbeitet. Die Daten stehen auf der Seite.`
          : `${title}: ${length} Anstöße blieben drei Tage liegen und werden nicht mehr bearbeitet. Die Daten stehen auf der Seite.`;
      case 'stopped':
        // People can't see which orders of a page the agent was working on when they stopped it.
        return entries.some(({ cause }) => cause === 'trigger') ? cutOff : null;
      default:
        return cutOff;
    }
  },
};

/** Ends entries whose trigger was paused or deleted. People have read that the entries wait, so they get a line. */
function endWithdrawn(engine: Engine, entries: readonly WaitingTurn[]): void {
  const [first] = entries;
  if (!first) return;
  const what = entries.length === 1 ? '1 Anstoß wird' : `${entries.length} Anstöße werden`;
  const text = `${titleOf(engine, entries)}: ${what} nicht bearbeitet, weil der Trigger pausiert oder gelöscht ist. Die Daten stehen auf der Seite.`;
  // Dropping the entries and telling people share one transaction, so neither is stored without
  // the other.
  engine.store.transaction(() => {
    engine.waiting.drop(entries);
    tellPeople(engine, first.chatId, text);
  });
}

/**
 * Reads only the first entry, which stands for the whole group. If there is no entry or no stored
 * page, the result is „Seite“.
 */
function titleOf({ store }: Engine, [entry]: readonly WaitingTurn[]): string {
  return `„${store.artifact(entry?.ref ?? '')?.title ?? 'Seite'}“`;
}
