/*
 * Lets a person set how far an agent may use their own computer, and shows more settings as the
 * level rises: autonomy and apps from "operate" on, shell folders only with "full". Each control
 * goes through `save` of `useAccess`, which sends one change at a time and reports the result in a
 * toast. The values on screen come from `access`, not directly from `agent`, so a saved change is
 * visible before the store delivers the new record. The state of the computer comes separately
 * from `useComputerUseStatus`.
 */
import { ALL_APPS } from '@norv/shared/computer-use/apps';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { SectionCard } from '../../widgets/page.tsx';
import { BeforeOwnComputer } from '../../widgets/records/before-own-computer.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import {
  autonomyOptions,
  computerAccessOptions,
  controlOwnComputer,
  useComputerUseStatus,
} from '../own-computer.ts';
import { AppAccessList } from './app-access-list.tsx';
import { FolderList } from './folder-list.tsx';
import { lacksRights, OwnComputerStatus } from './own-computer-status.tsx';

/**
 * The fields of the agent that this panel edits. A change is a partial of these, so a save names
 * only what differs.
 */
type Access = Pick<Agent, 'computerUse' | 'computerUseAutonomy' | 'computerUseApps' | 'computerUseDirs'>;

/** Settings for an agent's access to the person's own Mac or PC. Each person has their own. */
export function OwnComputerPanel({ agent }: { agent: Agent }) {
  const { name } = agent;
  const status = useComputerUseStatus();
  const { access, isSaving, save } = useAccess(agent);
  const { computerUse, computerUseAutonomy, computerUseApps, computerUseDirs } = access;
  // An unknown value falls back to the first option, here and for the autonomy below. This affects
  // only the describing text, as the controls get the stored value.
  const level = computerAccessOptions.find((option) => option.id === computerUse) ?? computerAccessOptions[0];
  const autonomy = autonomyOptions.find((option) => option.id === computerUseAutonomy) ?? autonomyOptions[0];
  const operates = computerUse === 'operate' || computerUse === 'full';
  // With "Autopilot" an agent also sends messages without asking.
  const approvals =
    computerUseAutonomy === 'autopilot'
      ? 'Löschen und Kaufen brauchen immer eine Freigabe.'
      : 'Senden, Löschen, Kaufen brauchen immer eine Freigabe.';

  // Saves the level first and asks for permissions afterwards, so a failed save never leads to a
  // request for rights.
  async function setLevel(next: Access['computerUse']): Promise<void> {
    const option = computerAccessOptions.find((other) => other.id === next);
    // The order matters: choosing the current level again stops before `save`, so it sends nothing
    // and shows no toast.
    if (next === computerUse || !(await save({ computerUse: next }, `Mein Rechner: ${option?.name}`))) return;
    const capabilities = status?.capabilities;
    // Switching off needs no rights, and without a running helper no request is made. For example,
    // a Mac without the screen recording permission gets the request, while a PC that has the
    // accessibility permission doesn't.
    if (next !== 'off' && capabilities?.helper.running && lacksRights(capabilities)) {
      await controlOwnComputer('permissions');
    }
  }

  // Needs no result from `save`: after a failure `access` is unchanged, so the control keeps
  // showing the old value.
  function setAutonomy(next: Access['computerUseAutonomy']): void {
    const option = autonomyOptions.find((other) => other.id === next);
    if (next !== computerUseAutonomy) void save({ computerUseAutonomy: next }, `${name}: ${option?.name}`);
  }

  return (
    <SectionCard
      title="Mein Rechner"
      description={`Was ${theAgent(name)} auf deinem echten Mac oder PC darf. ${approvals}`}
      bodyClassName="grid gap-5"
    >
      <div className="grid gap-2">
        <SegmentedChoice
          label="Zugriff auf meinen Rechner"
          value={computerUse}
          onChange={(next) => void setLevel(next)}
          options={computerAccessOptions.map((option) => ({
            value: option.id,
            label: option.name,
            title: option.text,
          }))}
          className="w-fit max-w-full"
        />
        <p className="text-ui text-pretty text-text-3">
          {level?.name} — {level?.text}
        </p>
        {computerUse === 'off' && <BeforeOwnComputer agent={agent} />}
      </div>
      {operates && (
        <section className="grid gap-2">
          <h3 className="text-ui font-medium">Selbstständigkeit</h3>
          <SegmentedChoice
            label="Selbstständigkeit"
            value={computerUseAutonomy}
            onChange={setAutonomy}
            options={autonomyOptions.map((option) => ({
              value: option.id,
              label: option.name,
              title: option.text,
            }))}
            className="w-fit max-w-full"
          />
          <p className="text-ui text-pretty text-text-3">
            {autonomy?.text}. Fehlt {theAgent(name, 'dative')} eine App oder ein Ordner, fragt Norvd im Chat.
          </p>
        </section>
      )}
      {operates && (
        <AppAccessList
          agentName={name}
          values={computerUseApps}
          disabled={isSaving}
          onChange={(list) =>
            void save(
              { computerUseApps: list },
              list.includes(ALL_APPS) ? 'Alle Apps freigegeben' : 'App-Liste gespeichert',
            )
          }
        />
      )}
      {computerUse === 'full' && (
        <FolderList
          label="Ordner für die Shell"
          hint="Die Shell startet nur in diesen Ordnern, ohne Adminrechte und ohne Zugriff auf Norvd selbst. Fehlt ein Ordner, fragt Norvd im Chat."
          placeholder="z. B. ~/Buchhaltung"
          values={computerUseDirs}
          disabled={isSaving}
          onChange={(list) => save({ computerUseDirs: list }, 'Ordner gespeichert')}
        />
      )}
      {(computerUse !== 'off' || status?.isRelayOnly) && (
        <OwnComputerStatus status={status} agentName={name} />
      )}
    </SectionCard>
  );
}

/**
 * The agent's access settings, with a function to change them. Lists are always sent as a whole, so each change must
 * be based on the previous one. Therefore only one change is saved at a time, and it applies here until the store has
 * received the updated agent.
 */
function useAccess(agent: Agent) {
  // Remembers for which agent object the changes were saved. A new object from the store thereby
  // ends their effect without any cleanup.
  const [saved, setSaved] = useState<{ over: Agent; changes: Partial<Access> } | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  // A ref besides the state, because the state changes only with the next render. Two calls within
  // the same render would both still read `isSaving` as false.
  const saving = useRef(false);
  // Compares the object, not the id. After `computerUse: 'full'` was saved over record A, the
  // panel shows A with "full"; once the store replaces A with B, it shows B alone.
  const access: Access = saved?.over === agent ? { ...agent, ...saved.changes } : agent;

  // Resolves to true only after the server call succeeded. Errors end in a toast and the value
  // false, so callers may ignore the promise.
  async function save(changes: Partial<Access>, done: string): Promise<boolean> {
    // A change during a running save is dropped, not queued, and no toast tells of it. The false
    // result makes `FolderList` keep its text.
    if (saving.current) return false;
    saving.current = true;
    setIsSaving(true);
    try {
      // A browser in which the person may only read can still do this.
      if (changes.computerUse === 'off') await api.stopComputerUse(agent.id);
      else await api.updateAgent(agent.id, changes);
      // Set only after the call succeeded, so a refused change is never shown as if it applied.
      setSaved({ over: agent, changes });
      toast.success(done);
      return true;
    } catch (error) {
      toastError(error);
      return false;
    } finally {
      // Runs after success and failure alike. Otherwise one error would block each later save.
      saving.current = false;
      setIsSaving(false);
    }
  }

  return { access, isSaving, save };
}
