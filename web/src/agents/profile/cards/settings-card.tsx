/*
 * Renders a form for an agent's settings and saves the edited ones together. The agent's stored
 * values are first brought into the shape that the controls need, then edited through the form
 * state, and the changed part is sent to the API when the person saves. The server's answer takes
 * the same shape before it goes back to the form. Each field asks for its own lock, so some can be
 * editable while others are not. The department bypasses this form, and a footer note tells where
 * the agent runs.
 */
import { HARNESSES } from '@norv/shared/harness';
import type { Agent, AgentLocation } from '@norv/shared/records/agent';
import { settingLock } from '@norv/shared/team/agent-rights';
import { api } from '../../../client/api/index.ts';
import { useIsOwner, useMyUserId } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, Input } from '../../../ui/controls/field.tsx';
import { Select, type SelectOption } from '../../../ui/controls/select.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { DepartmentPicker } from '../../../widgets/departments/department-picker.tsx';
import { useEdits } from '../../../widgets/forms/use-edits.ts';
import { HarnessLogo } from '../../../widgets/harness/logo.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { useMachineName } from '../../../widgets/records/machine-name.ts';
import { EFFORT_LEVELS, SAME_MODEL_VALUE } from '../../profile.ts';

/**
 * The labels are elements and not plain strings, and they are built once when the module loads.
 * That works above the definition of `withHint` because function declarations are hoisted; as a
 * `const` arrow function it would fail here.
 */
const LOCATIONS: readonly SelectOption<AgentLocation>[] = [
  { value: 'server', label: withHint('Server', 'wo norvd läuft') },
  { value: 'auto', label: withHint('Automatisch', 'Mac, wenn verbunden') },
  { value: 'mac', label: withHint('Nur Mac', 'Aufträge warten auf den Mac, wenn es einen gibt') },
];

/** Settings for the agent's name, role, models and place of work. The department is saved separately. */
export function SettingsCard({ agent }: { agent: Agent }) {
  const me = useMyUserId();
  // Null means that the field may be edited. Any other result is a text with the reason, so
  // callers must compare with null to disable a control.
  const lockOf = (field: keyof Agent) => settingLock(agent, field, me);
  // The reason for the name is the one shown at the top of the card. The other fields use their
  // locks just to disable themselves.
  const lock = lockOf('name');
  const { id, name, role, model, chatModel, effort, location } = agent;
  // Empty values get one fixed form: an empty chat model becomes null and a missing location
  // becomes 'server'. The selects rely on this, as null is what maps to the "wie Aufträge" option
  // and `location` needs a value that is among the options.
  const form = useEdits({
    name,
    role,
    model,
    chatModel: chatModel || null,
    effort,
    location: location ?? 'server',
  });
  const { values } = form;

  async function save(): Promise<void> {
    // `changed` holds the edits to send. The stored agent is returned with its chat model
    // normalised as above; otherwise an empty string from the server would count as a different
    // value from the null in the form.
    const isSaved = await form.save(async (changed) => {
      const stored = await api.updateAgent(id, changed);
      return { ...stored, chatModel: stored.chatModel || null };
    });
    if (isSaved) toast.success('Gespeichert — steht jetzt in AGENT.md');
  }

  // The select can't hold null, so `SAME_MODEL_VALUE` stands in for it: null is shown as that
  // option, and choosing it writes null back to the form. The department picker reads
  // `agent.departmentId` and not `values`, so its changes neither enable "Speichern" nor are
  // undone by "Verwerfen".
  return (
    <SectionCard
      title="Einstellungen"
      description="Landet in AGENT.md. Alles hier kannst du auch einfach im Chat sagen."
      bodyClassName="grid gap-4 sm:grid-cols-2"
      footer={
        <>
          <Button
            variant="primary"
            disabled={!form.isChanged}
            busy={form.isSaving}
            onClick={() => void save()}
          >
            Speichern
          </Button>
          {form.isChanged && (
            <Button disabled={form.isSaving} onClick={form.discard}>
              Verwerfen
            </Button>
          )}
          <HarnessNote agent={agent} />
        </>
      }
    >
      {lock && <p className="text-pretty text-text-2 sm:col-span-2">{lock}</p>}
      <Field label="Name">
        <Input
          disabled={lock !== null}
          value={values.name}
          onChange={(event) => form.set('name', event.target.value)}
        />
      </Field>
      <Field label="Abteilung">
        <DepartmentPicker
          target={{ agentId: id }}
          value={agent.departmentId}
          disabled={lockOf('departmentId') !== null}
        />
      </Field>
      <Field label="Rolle (ein Satz)" className="sm:col-span-2">
        <Input
          disabled={lockOf('role') !== null}
          value={values.role}
          onChange={(event) => form.set('role', event.target.value)}
        />
      </Field>
      <Field label="Modell für Aufträge">
        <Select
          disabled={lockOf('model') !== null}
          value={values.model}
          onChange={(next) => form.set('model', next)}
          options={modelOptions(agent, values.model)}
        />
      </Field>
      <Field label="Modell für den Chat">
        <Select
          disabled={lockOf('chatModel') !== null}
          value={values.chatModel ?? SAME_MODEL_VALUE}
          onChange={(next) => form.set('chatModel', next === SAME_MODEL_VALUE ? null : next)}
          options={[
            { value: SAME_MODEL_VALUE, label: 'wie Aufträge' },
            ...modelOptions(agent, values.chatModel),
          ]}
        />
      </Field>
      <Field label="Aufwand">
        <Select
          disabled={lockOf('effort') !== null}
          value={values.effort}
          onChange={(next) => form.set('effort', next)}
          options={EFFORT_LEVELS.map((level) => ({ value: level.id, label: level.label }))}
        />
      </Field>
      <Field label="Arbeitsort">
        <Select
          disabled={lockOf('location') !== null}
          value={values.location}
          onChange={(next) => form.set('location', next)}
          options={LOCATIONS}
        />
      </Field>
    </SectionCard>
  );
}

/** The models of the agent's harness, and the current one if it is not among them. */
function modelOptions({ harness }: Agent, current: string | null): SelectOption[] {
  // The choice depends on the harness, so `HARNESSES` needs an entry for each one that an agent
  // can have.
  const { models } = HARNESSES[harness];
  const options = models.map(({ id, label, hint }) => ({ value: id, label: withHint(label, hint) }));
  // A null `current` means that the chat uses the same model as the tasks, which the caller offers
  // as an option of its own. A model from the list needs no extra entry either, and adding it
  // would show it twice.
  if (!current || models.some(({ id }) => id === current)) return options;
  // Without this entry, the select would hold a value that matches none of its options. The id
  // serves as the label because nothing else is known about such a model. Callers pass the edited
  // value, so the entry goes away once another model is chosen.
  return [...options, { value: current, label: withHint(current, 'eigenes') }];
}

/**
 * The hint is dimmed by its own span, which is why the result is an element and can't be used
 * where plain text is needed, such as in a `title`.
 */
function withHint(label: string, hint: string) {
  return (
    <>
      {label} <span className="text-text-3">· {hint}</span>
    </>
  );
}

/** Shows which harness the agent uses, and where it runs. */
function HarnessNote({ agent: { harness } }: { agent: Agent }) {
  // Undefined until the app state is there. The note then shows the name of a Claude harness
  // without a place.
  const runtime = useAppStore(({ app }) => app?.runtime);
  const machine = useMachineName();
  const host = useIsOwner() ? `auf deinem ${machine}` : `auf dem ${machine} des Besitzers`;
  const isClaude = harness === 'claude';
  // Just the Claude harness depends on the runtime's setting; the others are always shown as
  // running in a container. For Claude, 'container' gives "im eigenen Container", any other
  // location names the machine, and a missing one leaves the place out.
  const place = isClaude ? runtime?.location : 'container';
  return (
    <span
      title={(isClaude && runtime?.locationHint) || undefined}
      className="ml-auto flex min-w-0 items-center gap-2 text-label text-text-3"
    >
      <HarnessLogo harness={harness} size="sm" />
      <span>
        {HARNESSES[harness].name}
        {place && ` · läuft ${place === 'container' ? 'im eigenen Container' : host}`}
      </span>
    </span>
  );
}
