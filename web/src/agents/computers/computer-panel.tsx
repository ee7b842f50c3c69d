/*
 * Builds the computer section of an agent's profile by combining three sources: the computer's
 * state from `useAgentComputer`, the agent's current work from `useAgentWork`, and the card's own
 * requests from `useRequests`. The work decides whether shutting down is offered and whether the
 * delete dialogs carry an extra warning. Starting is left to the embedded status tile, which keeps
 * its own request state, so a failed start appears in the tile and a failed stop or reset appears
 * at the bottom of this card.
 */
import type { Agent } from '@norv/shared/records/agent';
import { ofAgent, theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { navigate } from '../../client/router.ts';
import { Button } from '../../ui/controls/button.tsx';
import type { Tone } from '../../ui/display/badge.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { ErrorNote, SectionCard } from '../../widgets/page.tsx';
import { computerStatusText, useAgentComputer } from '../../widgets/records/computers.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { hasWork, useAgentWork } from './agent-work.ts';
import { ComputerStatusTile } from './status-tile.tsx';
import { useRequests } from './use-requests.ts';

/** The profile card for the agent's computer, with its state, a live picture and the actions to delete its data. */
export function ComputerPanel({ agent }: { agent: Agent }) {
  const { id, name } = agent;
  const { c, available } = useAgentComputer(id);
  // Each action has its own name, so one button can be busy while the others stay usable. The
  // error is shared: starting any of the three requests clears the message of the previous one.
  const { isRunning, error, run } = useRequests<'stop' | 'profile' | 'files'>();
  const isWorking = hasWork(useAgentWork(id));
  // Starts with a space because it is appended directly to the dialog texts. It is empty when no
  // task and no chat is active, so the texts then end after their own last sentence.
  const loss = isWorking ? ` Woran ${theAgent(name)} gerade arbeitet, kann dabei abbrechen.` : '';
  // A computer without a record, or in any state besides `running` and `error`, gets the neutral
  // tone.
  const tone: Tone = c?.status === 'running' ? 'working' : c?.status === 'error' ? 'blocked' : 'neutral';

  // Shutting down is hidden while the agent works, whereas both resets stay available and rely on
  // `loss` to warn. The hint below the buttons is left out on errors, because the tile already
  // uses it as its error text.
  return (
    <SectionCard
      title="Computer"
      description={`Eigener Linux-Desktop mit Chromium — getrennt von allen anderen Agenten. Logins bleiben im Browser-Profil ${ofAgent(name)}; startet bei Bedarf, schläft nach Leerlauf.`}
      action={
        // The tile below explains why no computer is available.
        <ToneBadge tone={available ? tone : 'neutral'}>{computerStatusText(c, available, null)}</ToneBadge>
      }
      bodyClassName="grid gap-3"
    >
      <ComputerStatusTile agent={agent} className="max-w-md" />
      <div className="flex flex-wrap gap-2">
        <Button onClick={() => navigate({ section: 'computer', id })}>Öffnen</Button>
        {c?.status === 'running' && !isWorking && (
          <Button busy={isRunning('stop')} onClick={() => void run('stop', () => api.stopComputer(id))}>
            Herunterfahren
          </Button>
        )}
        <ConfirmButton
          title={`Browser-Profil ${ofAgent(name)} löschen?`}
          text={`Alle Logins und Cookies sind danach weg.${loss}`}
          confirmLabel="Profil löschen"
          destructive
          onConfirm={() => void run('profile', () => api.resetProfile(id))}
        >
          <Button variant="danger-ghost" busy={isRunning('profile')}>
            Profil zurücksetzen
          </Button>
        </ConfirmButton>
        <ConfirmButton
          title={`Dateien ${ofAgent(name)} leeren?`}
          text={`Downloads und alles auf dem Schreibtisch im Computer sind danach weg. Logins und Arbeitsordner bleiben.${loss}`}
          confirmLabel="Dateien leeren"
          destructive
          onConfirm={() => void run('files', () => api.resetFiles(id))}
        >
          <Button variant="danger-ghost" busy={isRunning('files')}>
            Dateien leeren
          </Button>
        </ConfirmButton>
      </div>
      {c?.hint && c.status !== 'error' && <p className="text-ui text-text-3">{c.hint}</p>}
      <ErrorNote text={error} />
    </SectionCard>
  );
}
