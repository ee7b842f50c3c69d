/*
 * Lists the permanent approvals of an agent and lets the person take each one back. A removal goes
 * to the API first. Once it has succeeded, the loaded list is replaced without that entry and a
 * toast confirms it, so no second request is needed. The card appears when there is something to
 * list or when loading has failed.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { AgentGrant } from '@norv/shared/records/approval';
import { theAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { listOf } from '../../../client/http.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { IconButton } from '../../../ui/controls/button.tsx';
import { XIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { settingsOf } from '../../agent-files.ts';

/** The agent's permanent approvals, which the person has given with "Immer erlauben". Renders nothing without any. */
export function StandingGrantsCard({ agent }: { agent: Agent }) {
  const { id, name, level } = agent;
  // The text from `settingsOf` is the version of this load, so a change in the agent's settings
  // fetches the grants again.
  const { data: grants, ...load } = useLoaded(
    `grants ${id}`,
    async () => listOf(await api.grants(id)),
    settingsOf(agent),
  );
  const actions = useActions();
  // This must stay below the hooks, which have to run on each render. It also covers the time of
  // loading, so the card has no skeleton. An error passes through, as otherwise a failed load
  // would look like an agent without approvals.
  if (!load.error && !grants?.length) return null;

  async function remove({ key, label }: AgentGrant): Promise<void> {
    // The grant's key also names the action, which ties the busy state to the button of that row.
    // A failed run ends here and leaves the list as it was.
    if (!(await actions.run(key, () => api.removeGrant(id, key)))) return;
    // Removing the last grant leaves an empty list, and the whole card disappears with the next
    // render.
    load.replace((grants ?? []).filter((grant) => grant.key !== key));
    toast.success(`${theAgent(name, 'start')} fragt wieder: ${label}`);
  }

  return (
    <SectionCard
      title="Immer erlaubt"
      description={
        level === 'L0'
          ? `Als Beobachter (L0) fragt ${theAgent(name)} trotzdem. Das hier gilt erst wieder auf einer höheren Stufe.`
          : `Dafür fragt ${theAgent(name)} nicht mehr, außer eine deiner Regeln verlangt es — gemerkt über „Immer erlauben“ auf einer Freigabe-Karte.`
      }
      bodyClassName="grid gap-3"
    >
      <LoadFailure {...load} />
      {grants && grants.length > 0 && (
        <ul className="divide-y divide-line">
          {grants.map((grant) => (
            <li key={grant.key} className="ui-row items-center gap-x-3 py-1.5">
              <span title={grant.key} className="ui-row-text text-pretty wrap-anywhere">
                {grant.label}
              </span>
              <IconButton
                size="sm"
                label={`${grant.label} zurücknehmen`}
                tooltip="Zurücknehmen"
                {...actions.button(grant.key)}
                className="ml-auto"
                onClick={() => void remove(grant)}
              >
                <XIcon aria-hidden />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </SectionCard>
  );
}
