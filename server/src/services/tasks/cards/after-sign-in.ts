import type { Engine } from '#engine/index.ts';
import { sections } from '#prompts/text.ts';
import { laterWords } from '#services/approval/later-words.ts';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';
import type { WordsEngine } from '#services/approval/unread-words.ts';
import { signInWords } from '#services/apps/connections/sign-in.ts';
import { knownSince } from '../words.ts';
import { startUnlessStopped } from './decide.ts';
import { approvedInput, decisionPrompt } from './texts.ts';

/**
 * Continues the tasks whose approved actions could not be carried out, because the app's sign-in had ended. Call after a
 * new sign-in with the slug of its connection, and when the connection was removed. A paused task stays paused, and its
 * agent reads of the approval when a person continues it.
 */
export function continueAfterSignIn(engine: WordsEngine, slug: string): void {
  const { store } = engine;
  for (const { taskId, messageId, tool, input, inputChanged, decided } of store.unusedTaskApprovals(
    `${APPS_PREFIX}${slug}__`,
  )) {
    const card = messageId ? store.message(messageId)?.card : null;
    if (!taskId || !messageId || card?.type !== 'approval') continue;
    const version = store.maskedValue(inputChanged ?? input, store.maskUser({ taskId }));
    const words = decided ? knownSince(engine, taskId, decided) : [];
    const text = sections(decisionPrompt(card) + approvedInput(tool, version), laterWords(words));
    startUnlessStopped(engine, taskId, text, messageId);
  }
}

/**
 * Says who has to sign in again before an approved action of the task can run, after which the task is continued. Null
 * if none waits for that.
 */
export function signInStep({ store, apps }: Pick<Engine, 'store' | 'apps'>, taskId: string): string | null {
  const approvals = store.unusedTaskApprovals(APPS_PREFIX).filter((approval) => approval.taskId === taskId);
  const [app] = approvals.flatMap(({ tool }) => apps.lacksSignIn(tool) ?? []);
  if (!app) return null;
  const { waits } = signInWords(app, store.appsPrincipal(store.taskChat(taskId), store.taskOwner(taskId)));
  return `${waits}: ${app.name} neu anmelden`;
}
