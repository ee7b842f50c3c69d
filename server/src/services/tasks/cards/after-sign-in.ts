import type { Engine } from '#engine/index.ts';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';
import { approvedInput, decisionPrompt } from './texts.ts';

/**
 * Continues the tasks whose approved actions could not be carried out, because the app's sign-in had ended. Call after a
 * new sign-in with the slug of its connection.
 */
export function continueAfterSignIn({ store, tasks }: Pick<Engine, 'store' | 'tasks'>, slug: string): void {
  for (const { taskId, messageId, tool, input, inputChanged } of store.unusedTaskApprovals(
    `${APPS_PREFIX}${slug}__`,
  )) {
    const card = messageId ? store.message(messageId)?.card : null;
    if (!taskId || !messageId || card?.type !== 'approval') continue;
    const version = store.maskedValue(inputChanged ?? input, store.maskUser({ taskId }));
    tasks.start(taskId, decisionPrompt(card) + approvedInput(tool, version), { card: messageId });
  }
}
