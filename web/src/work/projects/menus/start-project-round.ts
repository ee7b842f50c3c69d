import type { Project } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { openNewChat } from '../../../client/open-chat.ts';
import { toastError } from '../../../widgets/toast-error.ts';

/** Starts a round with these agents in a project. The project's lead also leads the round if it takes part. */
export async function startProjectRound(project: Project, agentIds: readonly string[]): Promise<void> {
  const { id, name, lead } = project;
  try {
    await openNewChat(
      api.createGroup({
        title: name,
        memberIds: [...agentIds],
        leadId: lead && agentIds.includes(lead) ? lead : null,
        projectId: id,
      }),
    );
  } catch (error) {
    toastError(error);
  }
}
