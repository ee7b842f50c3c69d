import type { Project } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { openChat } from '../../../client/open-chat.ts';
import { toastError } from '../../../widgets/toast-error.ts';

/** Begins a round of these agents in a project. Its lead is the project's, if that one takes part. */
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
