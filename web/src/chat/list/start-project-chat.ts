import { api } from '../../client/api/index.ts';
import { openNewChat } from '../../client/open-chat.ts';
import { toastError } from '../../widgets/toast-error.ts';

/** Creates another chat with an agent in a project; existing ones stay. */
export async function startProjectChat(projectId: string, agentId: string): Promise<void> {
  try {
    await openNewChat(api.newProjectChat(projectId, agentId));
  } catch (error) {
    toastError(error);
  }
}
