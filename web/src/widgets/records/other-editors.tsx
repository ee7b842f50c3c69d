import type { Agent } from '@norv/shared/records/agent';
import { joinNames, ofAgent, theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { HintLine } from '../card-parts.tsx';

/**
 * Says which other members have instructed an agent, before the person gives the agent a login of their own. Other
 * members can't change its instructions from then on, but their earlier changes stay.
 */
export function OtherEditorsLine({ agent: { id, name } }: { agent: Pick<Agent, 'id' | 'name'> }) {
  const { data: names = [] } = useLoaded(`other editors of ${id}`, () => api.otherEditors(id));
  if (names.length === 0) return null;
  return (
    <HintLine icon={<TriangleAlertIcon aria-hidden />}>
      {joinNames(names)} {names.length === 1 ? 'hat' : 'haben'} Anweisungen oder Einstellungen {ofAgent(name)}{' '}
      geändert. Lies sie im Profil, bevor {theAgent(name)} mit deinen eigenen Zugängen arbeitet.
    </HintLine>
  );
}
