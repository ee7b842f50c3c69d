import type { Agent } from '@norv/shared/records/agent';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { isCeo } from '@norv/shared/team/people';
import { api } from '../../../client/api/index.ts';
import { useIsMultiUser, useMyUserId } from '../../../client/selectors.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { SwitchLine } from '../../../widgets/forms/switch-line.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';

/** Settings for who can use the agent, and whether it remembers its chats. */
export function PrivacyCard({ agent }: { agent: Agent }) {
  const { id, name, incognito } = agent;
  const isMultiUser = useIsMultiUser();
  const mayDecide = agentOwner(agent) === useMyUserId();
  const actions = useActions();
  const isPrivate = agent.visibility === 'private';
  if (isCeo(id) || (!mayDecide && !isPrivate && !incognito)) return null;

  async function change(changes: Partial<Agent>, success: string): Promise<void> {
    if (await actions.run('privacy', () => api.updateAgent(id, changes))) toast.success(success);
  }

  return (
    <SectionCard
      title="Privat und Inkognito"
      description={`Für wen ${name} da ist und was von seinen Chats hängen bleibt.`}
    >
      <div className="-mx-4 -mb-4 divide-y divide-line border-t border-line">
        {(isPrivate || (mayDecide && isMultiUser)) && (
          <PrivacyRow
            label="Privat"
            text="Nur du siehst ihn, nutzt ihn und sprichst mit ihm — andere Menschen deiner Norv sehen ihn nicht."
            note="Dieser Agent ist privat — nur sein Mensch sieht und nutzt ihn."
            isOn={isPrivate}
            mayDecide={mayDecide}
            isBusy={actions.isBusy}
            onChange={(on) =>
              void change(
                { visibility: on ? 'private' : 'norv' },
                on ? 'Jetzt privat' : 'Wieder für die Norv',
              )
            }
          />
        )}
        {(mayDecide || incognito) && (
          <PrivacyRow
            label="Inkognito"
            text="Chats mit ihm landen nicht im gemeinsamen Gedächtnis, er lernt nichts daraus und sie erscheinen nicht in der Suche. Die Chats selbst bleiben, bis du sie löschst."
            note="Dieser Agent ist inkognito — seine Chats landen nicht im gemeinsamen Gedächtnis und nicht in der Suche."
            isOn={incognito}
            mayDecide={mayDecide}
            isBusy={actions.isBusy}
            onChange={(on) => void change({ incognito: on }, on ? 'Jetzt inkognito' : 'Nicht mehr inkognito')}
          />
        )}
      </div>
    </SectionCard>
  );
}

interface PrivacyRowProps {
  label: string;
  text: string;
  /** Shown to people who can't change the setting. */
  note: string;
  isOn: boolean;
  mayDecide: boolean;
  isBusy: boolean;
  onChange: (on: boolean) => void;
}

function PrivacyRow({ label, text, note, isOn, mayDecide, isBusy, onChange }: PrivacyRowProps) {
  if (!mayDecide) return <p className="px-4 py-3 text-pretty text-text-2">{note}</p>;
  return (
    <SwitchLine title={label} text={text} label={label} checked={isOn} busy={isBusy} onChange={onChange} />
  );
}
