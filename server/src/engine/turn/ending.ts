import { untilStored } from '#db/outage.ts';
import type { Engine } from '../index.ts';
import type { Bubble } from '../types.ts';

interface Ending {
  runId: string | null;
  agentId: string | null;
  bubble: Bubble | null;
}

/**
 * Ends a run, however long nothing can be stored: its answer is paid for, and its chat would count as busy until the
 * next start. Meanwhile the turn holds the chat's queue, and the answer says what it waits for.
 */
export async function endOnceStored(
  engine: Pick<Engine, 'store' | 'emit' | 'updateAgentStatus'>,
  { runId, agentId, bubble }: Ending,
  end: () => void,
): Promise<void> {
  let label: string | null = null;
  await untilStored(
    () => {
      // What failed may have come after the end itself, whose costs must not be booked again.
      const ended = label !== null && runId !== null && engine.store.runStatus(runId) !== 'running';
      if (!ended) end();
      else if (agentId) engine.updateAgentStatus(agentId);
    },
    ({ fault }) => {
      const told = label;
      label = `wartet aufs Speichern (${fault.reason})`;
      if (bubble && label !== told) engine.emit({ type: 'message.activity', ...bubble, label });
    },
  );
}
