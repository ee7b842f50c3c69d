import type { Project } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { openChat } from '../../../client/open-chat.ts';
import { toastError } from '../../../widgets/toast-error.ts';

/** Starts a round with these agents in a project. The project's lead also leads the round if it takes part. */
export async function startProjectRound(project: Project, agentIds: readonly string[]): Promise<void> {
  const { id, name, lead } = project;
  try {
    openChat(
      await api.createGroup({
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
