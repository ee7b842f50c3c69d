/** The tool `public_link` of a task's run. */

import { isOwner } from '@norv/shared/team/people';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { PUBLIC_LINK_CHECK } from '#services/files/public-links/tool/run.ts';
import type { RunContext } from '../state.ts';
import { addStep } from '../status.ts';

export function publicLinkTool(
  engine: Pick<Engine, 'store' | 'emit' | 'tasks' | 'publicLinks'>,
  run: RunContext,
  chatId: string,
): McpToolDef[] {
  const { store, tasks, publicLinks } = engine;
  const { agentId, taskId, runDir } = run;
  return publicLinks.tool({
    agentId,
    taskId,
    runDir,
    // Check this at each call, because people may join the round during the run.
    denied: () => {
      if (store.sharedRound(chatId))
        return 'Öffentliche Links gibt es nicht in Runden mit weiteren Menschen.';
      return isOwner(store.taskOwner(taskId))
        ? null
        : 'Öffentliche Links gibt es nur in Aufträgen des Besitzers.';
    },
    check: async (input, classification, signal) => {
      // Ask for every link, because the file may have changed since an earlier approval.
      const preset = { classification, rule: 'default', fresh: true } as const;
      const answer = await tasks.check(run, PUBLIC_LINK_CHECK, input, signal, preset);
      return answer.behavior === 'allow'
        ? { allowed: true, input: answer.updatedInput ?? input, approved: answer.approved === true }
        : { allowed: false, message: answer.message };
    },
    step: (text, input, approved) =>
      addStep(engine, run, PUBLIC_LINK_CHECK, 'publish', text, approved ? 'approved' : 'auto', input),
  });
}
