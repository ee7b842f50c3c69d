/*
 * Shows which harness an agent uses and switches it after a confirmation. Picking an option only
 * stores it in `chosen`, which mounts `SwitchDialog` with the consequences of the change. The
 * dialog sends the update and closes through `onClose`, which clears `chosen`. The radio group
 * shows `agent.harness` throughout, so the selection moves only when the parent passes the changed
 * agent.
 */
import {
  HARNESS_LIST,
  HARNESSES,
  type HarnessStatus,
  modelFits,
  modelForHarness,
} from '@norv/shared/harness';
import type { Agent, Harness } from '@norv/shared/records/agent';
import { settingLock } from '@norv/shared/team/agent-rights';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { RadioGroup } from '../../ui/controls/radio-group.tsx';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { Alert } from '../../ui/layout/card.tsx';
import { useActions } from '../forms/use-actions.ts';
import { SectionCard } from '../page.tsx';
import { HarnessLogo } from './logo.tsx';
import { HarnessFallbackNotice, HarnessStateBadge } from './notices.tsx';
import { RecheckButton } from './recheck-button.tsx';
import { HarnessSignInCard } from './sign-in-card.tsx';
import { useHarnessStatus } from './state.ts';

/**
 * The fields that are not read here, such as `level` and `ownerUserId`, go to `settingLock` with
 * the whole agent.
 */
type AgentWithHarness = Pick<
  Agent,
  | 'id'
  | 'name'
  | 'harness'
  | 'model'
  | 'chatModel'
  | 'connectors'
  | 'loginsOf'
  | 'level'
  | 'visibility'
  | 'ownerUserId'
>;

/** Shows the harness of an agent and its state, and lets the person sign it in or choose another one. */
export function AgentHarnessPicker({ agent }: { agent: AgentWithHarness }) {
  const states = useHarnessStatus();
  // Null means that this person may change the harness. Otherwise it is the text that is shown
  // below the disabled options.
  const lock = settingLock(agent, 'harness', useMyUserId());
  // The harness that waits for confirmation, not the one in use. Null keeps the dialog closed.
  const [chosen, setChosen] = useState<Harness | null>(null);
  // Undefined while the states are not loaded. The badge then shows a placeholder, and the dialog
  // leaves out its warning.
  const stateOf = (harness: Harness) => states?.find(({ id }) => id === harness);

  // The sign-in card is keyed by harness, so a switch from one to another mounts a new card and no
  // running action or typed key carries over. Claude has no such card and shows its description
  // instead.
  return (
    <SectionCard
      title="KI-Programm"
      description={`Welches Programm für ${theAgent(agent.name, 'accusative')} arbeitet. Anweisungen, Gedächtnis, Apps und Skills bleiben gleich.`}
      action={<RecheckButton iconOnly />}
      bodyClassName="grid gap-3"
    >
      <RadioGroup
        label="KI-Programm"
        value={agent.harness}
        onChange={setChosen}
        disabled={lock !== null}
        chooseBySpace
        className="sm:grid-cols-3"
        options={HARNESS_LIST.map(({ id, name, provider }) => ({
          value: id,
          icon: <HarnessLogo harness={id} size="sm" />,
          label: name,
          text: (
            <span className="mt-1 flex flex-wrap items-center gap-x-2 gap-y-1">
              {provider}
              <HarnessStateBadge st={stateOf(id)} />
            </span>
          ),
        }))}
      />
      {lock && <p className="text-pretty text-text-2">{lock}</p>}
      {isCeo(agent.id) && (
        <p className="text-pretty text-text-3">
          Ohne Claude: keine Websuche im Chat; Webhook-Routinen und Live-Artefakte des CEO starten nicht.
        </p>
      )}
      <HarnessFallbackNotice agent={agent} />
      {agent.harness === 'claude' ? (
        <p className="text-pretty text-text-2">{HARNESSES.claude.description}</p>
      ) : (
        <HarnessSignInCard key={agent.harness} harness={agent.harness} />
      )}
      {chosen && (
        <SwitchDialog
          agent={agent}
          harness={chosen}
          state={stateOf(chosen)}
          onClose={() => setChosen(null)}
        />
      )}
    </SectionCard>
  );
}

interface SwitchDialogProps {
  agent: AgentWithHarness;
  harness: Harness;
  state: HarnessStatus | undefined;
  onClose: () => void;
}

/** Explains what changes with the other harness before the agent is switched. */
function SwitchDialog({ agent, harness, state, onClose }: SwitchDialogProps) {
  // With the default error handler, a failed switch appears as a toast.
  const actions = useActions();
  const { name, description } = HARNESSES[harness];

  async function confirm(): Promise<void> {
    const isDone = await actions.run('switch', () => api.updateAgent(agent.id, { harness }));
    // The dialog stays open after a failure, so the person can try again or cancel.
    if (!isDone) return;
    toast.success(`${theAgent(agent.name, 'start')} arbeitet jetzt mit ${name} — steht in AGENT.md`);
    onClose();
  }

  // The dialog is mounted only while a choice is pending, so `open` is constant and closing means
  // calling `onClose`. The warning about a harness that is not ready does not block the switch,
  // because its sign-in card appears in the picker only afterwards. An installed harness without a
  // login gets the sign-in text; other causes show the hint. Claude gets no warning.
  return (
    <Dialog
      open
      onOpenChange={(open) => open || onClose()}
      title={`${agent.name} auf ${name} umstellen?`}
      description={description}
      size="sm"
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button variant="primary" busy={actions.isBusy} onClick={() => void confirm()}>
            {actions.isBusy ? 'Stelle um…' : `Auf ${name} umstellen`}
          </Button>
        </>
      }
    >
      <div className="grid gap-3">
        <ul className="grid list-disc gap-1.5 pl-4 text-pretty text-text-2 marker:text-text-3">
          {switchConsequences(agent, harness).map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ul>
        {harness !== 'claude' && state && !state.ready && (
          <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
            {state.installed && !state.login
              ? `${name} ist noch nicht angemeldet — das machst du gleich danach hier im Profil.`
              : `${name} kann gerade nicht laufen: ${state.hint ?? 'nicht verfügbar'}`}
          </Alert>
        )}
      </div>
    </Dialog>
  );
}

/** Returns the consequences of switching an agent to another harness, one sentence each. */
function switchConsequences(agent: AgentWithHarness, to: Harness): string[] {
  // The sentences also serve as React keys in the dialog, so no two of them may be equal.
  const { name, harness: from, model, chatModel, connectors } = agent;
  const list: string[] = [];
  // An agent without a model of its own gets no line, and neither does one whose model also fits
  // the new harness.
  if (model && !modelFits(to, model)) {
    const next = modelForHarness(from, to, model);
    list.push(`Modell: ${model} → ${next} (änderbar in den Einstellungen).`);
  }
  // Checked apart from the main model, because either one can fit while the other does not. The
  // last argument asks for the replacement for the chat setting.
  if (chatModel && !modelFits(to, chatModel)) {
    list.push(`Chat-Modell: ${chatModel} → ${modelForHarness(from, to, chatModel, 'chatModel')}.`);
  }
  list.push(`Laufende Gespräche starten frisch — ${name} bekommt einen Auszug des bisherigen Verlaufs mit.`);
  // Connectors are lost only when leaving Claude, so a switch between two other harnesses does not
  // mention them.
  if (from === 'claude' && connectors.length > 0) {
    list.push(`Konto-Konnektoren (${connectors.join(', ')}) gibt es nur bei Claude.`);
  }
  // The general limits of the new harness come after the lines that depend on this agent.
  return [...list, ...HARNESSES[to].limits];
}
