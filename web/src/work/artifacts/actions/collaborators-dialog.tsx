/*
 * Lets a person view the agents working on an artifact, make one the maintainer, remove invited
 * ones and add others. The members come from the server, while names and avatars come from the
 * agents in the store, and the two are joined by agent id. Each change goes through one helper
 * that sends the request and puts the returned members in place of the loaded ones. Closing only
 * clears the shared dialog value; the dialog's visibility follows the prop it is given.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { ArtifactMember } from '@norv/shared/records/artifact';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { byId } from '../../../client/lookup.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Select } from '../../../ui/controls/select.tsx';
import { CrownIcon, XIcon } from '../../../ui/icons.ts';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { type ArtifactDialogProps, closeArtifactDialog } from './open-dialog.ts';

/** How an agent came to work on an artifact. */
const COLLABORATOR_ROLE_LABELS: Record<ArtifactMember['via'], string> = {
  creator: 'Ersteller',
  assigned: 'Pfleger',
  invited: 'eingeladen',
  project: 'über das Projekt',
};

/** Shows which agents work on an artifact, and changes it. */
export function ArtifactCollaboratorsDialog({ dialog, isOpen }: ArtifactDialogProps) {
  // The title is the one passed when the dialog was opened, so a rename in the meantime doesn't
  // change the heading.
  const { artifactId, title } = dialog;
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  // Loads the members again when the record changes, which happens with every change of the members.
  const record = useAppStore(({ artifacts }) => artifacts[artifactId]);
  const members = useLoaded(artifactId, () => api.artifactMembers(artifactId), record);
  // The name given to `button` must equal the one given to `run`, because it ties the state of a
  // running action to its button. The names contain the agent id, so that rows don't share a
  // state. The add button sets `disabled` after spreading these props, so its own condition has to
  // include `isBusy`.
  const { run, button, isBusy } = useActions();
  const [choice, setChoice] = useState('');
  // Stays undefined until the members are loaded, which keeps the row for adding hidden. With
  // agents a, b and c and the member a, it holds b and c.
  const others =
    members.data && agents.filter(({ id }) => !members.data?.some(({ agentId }) => agentId === id));
  // The chosen agent may have become a member or been deleted since the choice. The value then
  // falls back to empty, which clears the select and disables the add button.
  const chosen = others?.some(({ id }) => id === choice) ? choice : '';

  // The request must answer with the complete list of members, because the answer replaces the
  // shown one. If it fails, the replacement is never reached and the list stays as it was. The add
  // button clears its choice only after a truthy result of `run`.
  const change = (name: string, request: () => Promise<ArtifactMember[]>) =>
    run(name, async () => members.replace(await request()));

  // The error and the loading text appear only while there are no members to show. The list itself
  // depends on the data alone.
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => open || closeArtifactDialog()}
      title={`Mitwirkende an „${title}“`}
      description="Alle hier dürfen Daten schreiben und die Seite umbauen. Schema und Mitwirkende legt der Pfleger fest; bei Projekt-Artefakten wirkt das Projekt automatisch mit."
      footer={
        <Button variant="primary" onClick={closeArtifactDialog}>
          Fertig
        </Button>
      }
    >
      {!members.data &&
        (members.error ? (
          <div role="alert" className="flex flex-wrap items-center justify-between gap-2 text-blocked">
            {members.error}
            <Button size="sm" onClick={members.reload}>
              Noch einmal
            </Button>
          </div>
        ) : (
          <p className="text-text-3">Lädt…</p>
        ))}
      <ul aria-label="Mitwirkende" className="grid gap-1">
        {members.data?.map(({ agentId, role, via }) => {
          // A member's agent may be absent from the store. The row then shows the id as its name
          // and has no avatar, but keeps its buttons.
          const agent = byId(agents, agentId);
          const name = agent?.name ?? agentId;
          // The role takes precedence over how the agent joined: an invited maintainer is labelled
          // as maintainer and has neither button. Another invited agent has both, and a creator
          // who isn't the maintainer has only the crown.
          return (
            <li key={agentId} className="ui-row min-h-10 items-center gap-x-2.5">
              {agent && <AgentAvatar agent={agent} size="sm" status={false} />}
              <span className="ui-row-text truncate">{name}</span>
              <span className="flex-none text-label text-text-3">
                {role === 'maintainer' ? 'Pfleger' : COLLABORATOR_ROLE_LABELS[via]}
              </span>
              {role !== 'maintainer' && (
                <IconButton
                  label="Zum Pfleger machen"
                  size="sm"
                  {...button(`maintain ${agentId}`)}
                  onClick={() =>
                    void change(`maintain ${agentId}`, () => api.setArtifactMaintainer(artifactId, agentId))
                  }
                >
                  <CrownIcon aria-hidden />
                </IconButton>
              )}
              {role !== 'maintainer' && via === 'invited' && (
                <IconButton
                  label="Herausnehmen"
                  size="sm"
                  {...button(`remove ${agentId}`)}
                  onClick={() =>
                    void change(`remove ${agentId}`, () =>
                      api.setArtifactMembers(artifactId, { remove: [agentId] }),
                    )
                  }
                >
                  <XIcon aria-hidden />
                </IconButton>
              )}
            </li>
          );
        })}
      </ul>
      {others && others.length > 0 && (
        <div className="ui-row mt-3 gap-2">
          <Select
            label="Agent dazuholen"
            placeholder="Agent dazuholen…"
            value={chosen}
            onChange={setChoice}
            options={others.map((agent) => ({
              value: agent.id,
              label: agent.name,
              icon: <AgentAvatar agent={agent} size="xs" status={false} />,
            }))}
            className="ui-row-field"
          />
          <Button
            {...button('add')}
            disabled={!chosen || isBusy}
            onClick={() =>
              void change('add', () => api.setArtifactMembers(artifactId, { add: [chosen] })).then(
                (isDone) => isDone && setChoice(''),
              )
            }
          >
            Hinzufügen
          </Button>
        </div>
      )}
    </Dialog>
  );
}
