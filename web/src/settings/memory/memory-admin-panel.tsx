/*
 * Polls the memory status and hands it to the groups of the panel, together with one shared set of
 * actions and one function for changes. A group sends its change through that function, which puts
 * the returned status in place of the polled one, so all groups redraw from the same data. The
 * groups also render before the first status has arrived, with their controls disabled or left
 * out. The expert section opens once a model is loading or being built and is not closed again by
 * the code.
 */
import type { MemorySettings } from '@norv/shared/api/memory';
import type { MemoryStatus } from '@norv/shared/records/memory';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { type Polled, usePolled } from '../../client/loading/polling.ts';
import { useAppStore } from '../../client/store.ts';
import { RadioGroup } from '../../ui/controls/radio-group.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { type Actions, useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { GoldsetGroup } from './goldset-group.tsx';
import { MemoryIndexGroup } from './memory-index-group.tsx';
import { OpenMemoryButton } from './open-memory-button.tsx';

/**
 * In milliseconds, so the status is polled every three seconds.
 */
const POLL_MS = 3000;

/** The props that all groups of the panel share. */
export interface MemoryPanelProps {
  /**
   * Undefined until the first poll has succeeded, so groups need a fallback for each value they
   * read.
   */
  status: MemoryStatus | undefined;
  actions: Actions;
  /** Runs a request that returns the new status, updates the panel with it and shows the notice. */
  change: (name: string, call: () => Promise<MemoryStatus>, success?: string) => Promise<boolean>;
}

/** The owner's settings for the memory of the whole workforce. */
export function MemoryAdminPanel() {
  const version = useAppStore((state) => state.memoryVersion);
  // The version from the store is passed along with the interval, so polling also learns of memory
  // changes the store has noticed.
  const polled: Polled<MemoryStatus> = usePolled(api.memoryStatus, { everyMs: POLL_MS, version });
  const actions = useActions();
  const status = polled.data;
  // The section for experts shows the progress of a new model, so it opens by itself then.
  const isBusy = Boolean(status?.loading) || status?.models.some((model) => model.status === 'building');
  // Remembers that work was seen and is not reset, so the section does not fold up when the model
  // is ready. Until then the open attribute is left out, and opening it is up to the person.
  const [wasBusy, setWasBusy] = useState(false);
  // Sets state during rendering, which React answers by rendering again at once. The test for
  // wasBusy is what ends this; without it the component would loop while a model is being built.
  if (isBusy && !wasBusy) setWasBusy(true);
  const props: MemoryPanelProps = {
    status,
    actions,
    // Resolves to the boolean of actions.run, which callers such as GoldsetGroup use to decide
    // whether to go on. If the request throws, neither the status nor the notice is touched.
    change: (name, call, success) =>
      actions.run(name, async () => {
        // Uses the status from the response directly, so the panel does not show the old value
        // until the next poll, up to three seconds later. The notice follows when the new status
        // is already in place.
        polled.replace(await call());
        if (success) toast.success(success);
      }),
  };
  return (
    <>
      {!status && <ErrorNote text={polled.error} className="mb-6" />}
      {status?.hint && (
        <p className="mb-6 rounded-card border border-dashed border-line-strong px-4 py-3 text-pretty text-text-2">
          {status.hint}
        </p>
      )}
      <ModelGroup {...props} />
      <HarvestGroup {...props} />
      {status?.learning && <LearningGroup {...props} learning={status.learning} />}
      <details open={wasBusy || undefined}>
        <summary className="mb-6 cursor-pointer text-text-2">Für Fachleute: Index und Messung</summary>
        <MemoryIndexGroup {...props} />
        <GoldsetGroup {...props} />
      </details>
    </>
  );
}

/**
 * Has the shape of the options in the status and is put in front of them, so the list has an entry
 * even before the status arrives.
 */
const AUTOMATIC = { choice: 'auto', name: 'Automatisch (Ollama, sonst OpenAI)', recommended: false };

/**
 * Offers the models from the status. The installation hint appears for choices that can use a
 * local model: "auto" and those starting with "ollama".
 */
function ModelGroup({ status, actions, change }: MemoryPanelProps) {
  // Exact comparison with the name from useMachineName. On a Mac the hint includes the brew
  // command; elsewhere it asks in words to install Ollama first.
  const isMac = useMachineName() === 'Mac';
  // Falls back to the automatic choice while the group is still disabled for lack of a status.
  const choice = status?.choice ?? 'auto';
  const options = [AUTOMATIC, ...(status?.options ?? [])];
  return (
    <SettingsGroup
      title="Suche nach Bedeutung"
      description="Damit findet die Suche auch, was anders formuliert ist. Mit einem lokalen Modell (Ollama) kostet das nichts; OpenAI nutzt den Key aus „Sprachmemos“. Nach einem Wechsel ordnet Norvd im Hintergrund alles neu ein und sucht so lange wie bisher. Nur von OpenAI zu einem lokalen Modell gilt der Wechsel sofort: Ab dann gehen keine Texte mehr dorthin, und bis das lokale bereit ist, findet die Suche nur, was wörtlich so dasteht."
    >
      <RadioGroup
        label="Suche nach Bedeutung"
        value={choice}
        chooseBySpace
        disabled={!status}
        onChange={(model) => {
          // The radio group stays enabled during a request, so a further choice is dropped here
          // instead of starting a second change of model.
          if (!actions.isBusy) void change('model', () => api.configureMemory({ model }), 'Modell gewählt');
        }}
        options={options.map(({ choice: value, name, recommended }) => ({
          value,
          label: (
            <span className="wrap-anywhere">
              {name}
              {recommended && <span className="font-normal text-text-3"> · empfohlen</span>}
            </span>
          ),
        }))}
      />
      {(choice === 'auto' || choice.startsWith('ollama')) && (
        <p className="mt-3 text-label text-pretty text-text-3">
          Lokal einmalig: {!isMac && 'Ollama installieren, dann '}
          <code className="font-mono wrap-anywhere">
            {isMac && 'brew install ollama && '}ollama pull qwen3-embedding:0.6b
          </code>
        </p>
      )}
    </SettingsGroup>
  );
}

/**
 * The switch shows the value from the status, not the click, so it moves once change has stored
 * the new status. Before the first status it is off and disabled, which keeps a guessed value from
 * being toggled.
 */
function HarvestGroup({ status, actions, change }: MemoryPanelProps) {
  return (
    <SettingsGroup
      title="Nachlese"
      description="Nach jedem Gespräch (2 min Ruhe) und jedem Auftrag zieht ein kleines Modell dauerhafte Fakten heraus — ohne Karte. Du siehst und korrigierst alles auf der Gedächtnis-Seite. Kostet etwa einen kleinen Modellaufruf pro Gespräch."
      action={
        <Switch
          label="Nachlese"
          checked={status?.harvest ?? false}
          disabled={!status}
          busy={actions.isBusy}
          onChange={(harvest) =>
            void change(
              'harvest',
              () => api.configureMemory({ harvest }),
              harvest ? 'Nachlese an' : 'Nachlese aus',
            )
          }
        />
      }
    >
      <OpenMemoryButton />
    </SettingsGroup>
  );
}

/**
 * The ids are used both to read the learning settings and as field names in the request. Keeping
 * them as literals lets TypeScript check the lookup, and the satisfies clause rejects an id that
 * is not a key of MemorySettings.
 */
const LESSONS = [
  { id: 'check', label: 'Vor der Abgabe prüfen', toast: 'Prüfen vor der Abgabe' },
  { id: 'retro', label: 'Nach dem Auftrag dazulernen', toast: 'Dazulernen' },
] as const satisfies readonly { id: keyof MemorySettings; label: string; toast: string }[];

/**
 * The panel renders this group only when the status has learning settings, so the group itself
 * needs no check for missing ones.
 */
interface LearningGroupProps extends MemoryPanelProps {
  learning: NonNullable<MemoryStatus['learning']>;
}

/**
 * Each switch sends a single field named after its id. Turning on "check" sends { check: true }
 * and shows "Prüfen vor der Abgabe an". Both switches share the panel's actions, so they are busy
 * together while a request runs.
 */
function LearningGroup({ learning, actions, change }: LearningGroupProps) {
  return (
    <SettingsGroup
      title="Aus Aufträgen lernen"
      description="Kleine Modellaufrufe, je höchstens etwa 5 Cent. Gelerntes steht als Zeile im Chat (mit Rückgängig) und im Profil des Agenten unter „Gelernt“."
    >
      <SettingsList>
        {LESSONS.map(({ id, label, toast: name }) => (
          <div key={id} className="flex min-h-11 items-center justify-between gap-4 px-4 py-2">
            <span>{label}</span>
            <Switch
              label={label}
              checked={learning[id]}
              busy={actions.isBusy}
              onChange={(on) =>
                void change(id, () => api.configureMemory({ [id]: on }), `${name} ${on ? 'an' : 'aus'}`)
              }
            />
          </div>
        ))}
      </SettingsList>
      <p className="mt-2 text-label text-pretty text-text-3">
        Prüfen: Bevor ein Ergebnis zu dir kommt, schaut ein günstiges Modell, ob alles Verlangte drin ist —
        wenn nicht, bessert der Agent einmal nach. Dazulernen: Was du korrigierst, merkt sich der Agent für
        deine nächsten Aufträge; nach drei ähnlichen gelungenen Aufträgen schlägt er einen eigenen Skill vor.
      </p>
    </SettingsGroup>
  );
}
