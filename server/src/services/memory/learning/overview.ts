/** The data of the profile page "Gelernt": an agent's lessons, and how well its work went lately. */

import type { LearnedOverview } from '@norv/shared/records/memory';
import { isUserId, OWNER_ID } from '@norv/shared/team/people';
import { memoize } from '#base/async/memoize.ts';
import { listFacts } from '../facts/rows.ts';
import type { LearningEngine } from '../types.ts';
import { taskTitles } from './task-titles.ts';

const LESSONS_MAX = 200;
const TASKS_MAX = 500;
const WINDOW_MS = 30 * 86_400_000;

/** An agent's lessons and the figures of its work, as far as the viewer may see them. */
export function learnedOverview(engine: LearningEngine, agentId: string, viewer: string): LearnedOverview {
  const { store, now } = engine;
  // The filter runs on a list that is already limited, so a lesson without a `userId` still takes
  // one of the 200 places and the page can show fewer.
  const lessons = listFacts(engine, { agentId, kind: 'lesson', userId: viewer, limit: LESSONS_MAX }).filter(
    ({ userId }) => userId,
  );
  const titles = taskTitles(store, lessons);
  const roundTitle = memoize((chatId: string) => store.chat(chatId)?.title || 'Runde');

  // Many tasks share a chat, so each chat's access and owner are looked up once per call.
  const canSee = memoize((chatId: string) => store.canSee(chatId, viewer));
  const chatOwner = memoize((chatId: string) => store.chatOwner(chatId) ?? OWNER_ID);
  const since = new Date(now().getTime() - WINDOW_MS).toISOString();
  // A task counts only if the viewer can see its chat and also asked for it. Without
  // `requestedBy`, the chat's owner counts as the requester, and `OWNER_ID` if the chat has none.
  const tasks = store.doneTasksOf(agentId, since, TASKS_MAX).filter(({ chatId, requestedBy }) => {
    return canSee(chatId ?? '') && (requestedBy ?? chatOwner(chatId ?? '')) === viewer;
  });
  const count = (isCounted: (task: (typeof tasks)[number]) => boolean) => tasks.filter(isCounted).length;
  // Only `passed` and `revised` enter the rate: 6 passed, 2 revised and 1 returned give 6 of 8,
  // while `done` is 9.
  const passed = count(({ check }) => check?.result === 'passed');
  return {
    lessons: lessons.map((lesson) => ({
      ...lesson,
      taskTitle: titles.get(lesson.sourceRef ?? '') ?? null,
      roundTitle: lesson.userId && !isUserId(lesson.userId) ? roundTitle(lesson.userId) : null,
    })),
    firstTry: { passed, checked: passed + count(({ check }) => check?.result === 'revised') },
    corrected: { corrected: count(({ corrected }) => corrected === true), done: tasks.length },
  };
}
