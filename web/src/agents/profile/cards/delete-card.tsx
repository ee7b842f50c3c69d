import type { Agent } from '@norv/shared/records/agent';
import { promisesText } from '../../../chat/list/what-ends.ts';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { navigate, watchPage } from '../../../client/router.ts';
import { tasksByAgent } from '../../../client/rules/chats.ts';
import { useIsMultiUser, useIsOwner } from '../../../client/selectors.ts';
import { emptyList, emptyMap, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Trash2Icon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';

/** Archives the agent. Its folder moves to the archive and can be restored from there. */
export function DeleteAgentCard({ agent: { id, name, visibility } }: { agent: Agent }) {
  const isOwner = useIsOwner();
  const isShared = useIsMultiUser() && visibility !== 'private';
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList);
  const hasLivePages = useAppStore(({ liveArtifacts }) =>
    Object.values(liveArtifacts ?? emptyMap).some(({ agentId }) => agentId === id),
  );
  const actions = useActions();
  const openTasks = (tasksByAgent(tasks).get(id) ?? []).filter(
    ({ status }) => status !== 'done' && status !== 'cancelled',
  ).length;

  async function remove(): Promise<void> {
    let archive = '';
    const stayed = watchPage();
    const isDone = await actions.run('delete', async () => {
      ({ archive } = await api.deleteAgent(id));
    });
    if (!isDone) return;
    toast.success(`${name} gelöscht`, { description: `Archiviert unter ${archive}` });
    if (stayed()) navigate({ section: 'agents' });
  }

  return (
    <SectionCard
      title={`${name} löschen`}
      lock={isOwner ? null : 'Agenten löscht nur der Besitzer.'}
      description="Verschwindet aus Norvd. Ordner, Gedächtnis und Arbeitsdateien wandern ins Archiv — Kosten bleiben in der Statistik."
      bodyClassName="ui-row items-center justify-between gap-3"
    >
      <p className="ui-row-field text-pretty text-text-3">
        Zurückholen: Wie das geht, steht in der <code className="font-mono text-label">README.md</code>, die
        Norvd dann ins Archiv legt.
      </p>
      <ConfirmButton
        title={`${name} löschen?`}
        text={
          <>
            Laufende Antworten und {openTasks > 0 ? <strong>{countTasks(openTasks)}</strong> : 'Aufträge'}{' '}
            werden abgebrochen, <EndingPromises id={id} />
            der Computer entfernt. Chat und Dateien landen im Archiv.
            {hasLivePages &&
              ` Die Live-Seiten von ${name} bleiben unter „Alle Artefakte“, und ihre Nur-lesen-Links und Webhooks gelten weiter.`}
            {isShared &&
              ` Auch die anderen im Team verlieren ihre Chats mit ${name}, und ihre offenen Aufträge werden abgebrochen. Ihre Dateien behalten sie.`}
          </>
        }
        confirmLabel="Löschen"
        destructive
        onConfirm={() => void remove()}
      >
        <Button variant="danger-ghost" busy={actions.isBusy}>
          <Trash2Icon aria-hidden />
          Agent löschen
        </Button>
      </ConfirmButton>
    </SectionCard>
  );
}

/** Asks the daemon when the question opens, because the owner's page doesn't know the promises to others. */
function EndingPromises({ id }: { id: string }) {
  const { data } = useLoaded(id, () => api.agentLosses(id));
  const promises = promisesText(data);
  return promises && `${promises} beendet, `;
}

function countTasks(count: number): string {
  return count === 1 ? 'ein offener Auftrag' : `${count} offene Aufträge`;
}
