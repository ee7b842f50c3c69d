/*
 * Reads an agent's computer and the machine's ability to run one from the app store, and words
 * them as a short German status.
 */
import type { Computer } from '@norv/shared/records/computer';
import { selectComputer } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';

export interface AgentComputer {
  c: Computer | undefined;
  /** Whether agents' computers can run on the daemon's machine. */
  available: boolean;
  /** The reason why they can't run, or null. */
  hint: string | null;
}

export function useAgentComputer(agentId: string): AgentComputer {
  // Three separate selectors, because one that built the returned object would re-render the
  // component after each change of the store.
  const c = useAppStore((state) => selectComputer(state, agentId));
  const available = useAppStore(({ app }) => app?.computer.available ?? false);
  const hint = useAppStore(({ app }) => app?.computer.hint ?? null);
  return { c, available, hint };
}

export function computerStatusText(
  computer: Pick<Computer, 'status' | 'control'> | null | undefined,
  available: boolean,
  hint: string | null,
): string {
  // Availability outranks the computer's own status: even one with status `error` shows the hint
  // here.
  if (!available) return hint ?? 'nicht verfügbar';
  if (!computer || computer.status === 'off') return 'schläft';
  if (computer.status === 'error') return 'Fehler';
  if (computer.status === 'starting') return 'startet…';
  return computer.control === 'human' ? 'läuft · du steuerst' : 'läuft';
}
