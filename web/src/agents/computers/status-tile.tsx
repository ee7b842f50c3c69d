/*
 * Shows either a running computer's live picture or, in the same 16:10 shape, a text with a start
 * button. The picture is a `ComputerFrame` without `control`, so it is for watching, and a
 * transparent button laid over it opens the large view. Starting goes through the tile's own
 * request state, while the switch to the live picture follows the computer's status from
 * `useAgentComputer`.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Computer } from '@norv/shared/records/computer';
import { ofAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { navigate } from '../../client/router.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Spinner } from '../../ui/display/spinner.tsx';
import { MonitorIcon } from '../../ui/icons.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { useAgentComputer } from '../../widgets/records/computers.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { ComputerFrame } from './computer-frame.tsx';
import { useRequests } from './use-requests.ts';

export interface ComputerStatusTileProps {
  agent: Agent;
  className?: string;
}

/** A small live picture of an agent's computer, or its state with a start button. */
export function ComputerStatusTile({ agent, className }: ComputerStatusTileProps) {
  // This `hint` is used when no computer is available; the hint on the computer record explains
  // its error or idle state.
  const { c, available, hint } = useAgentComputer(agent.id);
  const { isRunning, error, run } = useRequests<'start'>();
  // The start button is hidden in this state and a spinner takes its place. Before the status
  // changes, `isRunning('start')` marks the button as busy.
  const starting = c?.status === 'starting';

  return (
    <div className={cx('grid min-w-0 gap-2', className)}>
      {c?.status === 'running' ? (
        <ComputerFrame agentId={agent.id} className="aspect-[16/10] rounded-card border border-line">
          <button
            type="button"
            title="Groß öffnen"
            aria-label={`Computer ${ofAgent(agent.name)} groß öffnen`}
            onClick={() => navigate({ section: 'computer', id: agent.id })}
            className="absolute inset-0 rounded-[inherit] outline-none hover:bg-[white]/5 focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
          />
          {c.control === 'human' && (
            <ToneBadge tone="waiting" className="pointer-events-none absolute top-2 left-2">
              du steuerst
            </ToneBadge>
          )}
        </ComputerFrame>
      ) : (
        <div className="flex aspect-[16/10] flex-col items-center justify-center gap-2 overflow-auto rounded-card max-xs:aspect-auto border border-line bg-quiet p-3 text-center text-text-2">
          {starting ? <Spinner /> : <MonitorIcon aria-hidden className="size-5 flex-none text-text-3" />}
          <p className="max-w-full text-ui text-balance wrap-anywhere">{tileText(c, available, hint)}</p>
          {available && !starting && (
            <Button
              size="sm"
              busy={isRunning('start')}
              onClick={() => void run('start', () => api.startComputer(agent.id))}
            >
              Starten
            </Button>
          )}
        </div>
      )}
      <ErrorNote text={error} />
    </div>
  );
}

/**
 * The order of the checks matters. Unavailability comes first, whatever status the record has, and
 * `starting` comes before any hint. An available agent without a computer record reaches the last
 * line and reads as asleep. `||` also replaces an empty hint with the default text. A running
 * computer does not get here, because the tile then shows its picture.
 */
function tileText(computer: Computer | undefined, available: boolean, hint: string | null): string {
  if (!available) return hint || 'Kein Computer verfügbar';
  if (computer?.status === 'starting') return 'Computer startet…';
  if (computer?.status === 'error') return computer.hint || 'Fehler';
  return computer?.hint || 'Computer schläft';
}
