/*
 * Deletes an agent after a confirmation and then leaves its profile. The dialog's text depends on
 * whether the agent has live pages and whether others in the team share it, and its details come
 * from agentLosses. Once confirmed, remove() sends the request, shows a toast and goes to the list
 * of agents. The owner also learns where the archive is, while a member reads that only the owner
 * can restore the agent.
 */
import type { Agent } from '@norv/shared/records/agent';
import { deletionLock } from '@norv/shared/team/agent-rights';
import { api } from '../../../client/api/index.ts';
import { navigate, watchPage } from '../../../client/router.ts';
import { useIsMultiUser, useIsOwner, useMyUserId } from '../../../client/selectors.ts';
import { emptyMap, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Trash2Icon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';
import { WhatEnds } from '../../../widgets/what-ends.tsx';

/** Archives the agent. Its folder moves to the archive and can be restored from there. */
export function DeleteAgentCard({ agent }: { agent: Agent }) {
  const { id, name, visibility } = agent;
  // Passed to the card as its lock, worked out from the agent and the id of the person looking at
  // it.
  const lock = deletionLock(agent, useMyUserId());
  const isOwner = useIsOwner();
  // Adds the sentence about the others' chats to the dialog. With a single user, or for a private
  // agent, nobody else loses a chat.
  const isShared = useIsMultiUser() && visibility !== 'private';
  // The selector returns a boolean and not a list. Before the live artifacts are loaded it
  // searches an empty map and gives false, so the sentence about live pages is missing until then.
  const hasLivePages = useAppStore(({ liveArtifacts }) =>
    Object.values(liveArtifacts ?? emptyMap).some(({ agentId }) => agentId === id),
  );
  const actions = useActions();

  async function remove(): Promise<void> {
    // Declared outside the action, because run() reports success and the path is needed afterwards
    // for the toast.
    let archive = '';
    // Has to be taken before the request, as the answer may arrive when the person has already
    // moved on.
    const stayed = watchPage();
    const isDone = await actions.run('delete', async () => {
      // The parentheses are required: a statement that starts with a brace would be read as a
      // block.
      ({ archive } = await api.deleteAgent(id));
    });
    // After a failure the person stays on the profile, without a success toast.
    if (!isDone) return;
    // For a member isOwner is false, and spreading false adds no properties, so the toast has no
    // description.
    toast.success(`${name} gelöscht`, { ...(isOwner && { description: `Archiviert unter ${archive}` }) });
    // Goes to the list only if stayed() still holds, so that someone who has opened another page
    // isn't pulled away from it.
    if (stayed()) navigate({ section: 'agents' });
  }

  return (
    <SectionCard
      title={`${name} löschen`}
      lock={lock}
      description="Verschwindet aus Norvd. Ordner, Gedächtnis und Arbeitsdateien wandern ins Archiv — Kosten bleiben in der Statistik."
      bodyClassName="ui-row items-center justify-between gap-3"
    >
      <p className="ui-row-field text-pretty text-text-3">
        {isOwner ? (
          <>
            Zurückholen: Wie das geht, steht in der <code className="font-mono text-label">README.md</code>,
            die Norvd dann ins Archiv legt.
          </>
        ) : (
          'Ihn und seine Dateien kann danach nur der Besitzer zurückholen, denn nur er kommt an das Archiv.'
        )}
      </p>
      <ConfirmButton
        title={`${name} löschen?`}
        text={
          <>
            Laufende Antworten werden abgebrochen, der Computer entfernt. Chat und Dateien landen im Archiv.
            {hasLivePages &&
              ` Die Live-Seiten von ${name} bleiben unter „Alle Artefakte“, und ihre Nur-lesen-Links und Webhooks gehen weiter. Trigger, die unten als pausiert stehen, wecken erst wieder jemanden, wenn du auf der Seite unter „Mitwirkende…“ jemand anderen dazuholst. Hast du ${name} für einen Trigger selbst ausgewählt, dann wähl dort jemand anderen.`}
            {isShared &&
              ` Auch die anderen im Team verlieren ihre Chats mit ${name}. Ihre Dateien behalten sie.`}
          </>
        }
        details={<WhatEnds load={() => api.agentLosses(id)} />}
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
