import { retryUntilStored } from '#db/outage.ts';
import type { Engine } from '../index.ts';
import type { Bubble } from '../types.ts';

interface Ending {
  runId: string | null;
  agentId: string | null;
  bubble: Bubble | null;
}

/**
 * Calls `end` to close a run, retrying for as long as storage is unavailable. Giving up would lose a paid answer
 * and leave the chat busy until the next restart. Meanwhile the chat's queue stays blocked and the bubble shows
 * why.
 */
export async function endOnceStored(
  engine: Pick<Engine, 'store' | 'emit' | 'updateAgentStatus'>,
  { runId, agentId, bubble }: Ending,
  end: () => void,
): Promise<void> {
  let label: string | null = null;
  await retryUntilStored(
    () => {
      // The previous try may have failed after it closed the run. Do not book the costs twice.
      const alreadyEnded = label !== null && runId !== null && engine.store.runStatus(runId) !== 'running';
      if (!alreadyEnded) end();
      else if (agentId) engine.updateAgentStatus(agentId);
    },
    ({ fault }) => {
      const previousLabel = label;
      label = `wartet aufs Speichern (${fault.reason})`;
      if (bubble && label !== previousLabel) engine.emit({ type: 'message.activity', ...bubble, label });
    },
  );
}
