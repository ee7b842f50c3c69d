/*
 * Offers two switches for the person's view of the app and saves a change through the API. The
 * current values come from selectors, not from local state, so a switch follows the stored
 * setting. Both are drawn by one shared component that receives a function for building its part
 * of the settings.
 */
import type { ViewSettings } from '@norv/shared/records/settings';
import { api } from '../../client/api/index.ts';
import { useCostsVisible, useTasksView } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Switch } from '../../ui/controls/switch.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';

/** Switches for showing tasks as a section of their own, and for showing costs. */
export function ViewSwitches() {
  // Without a saved view in the app state nothing is rendered, so no switch offers a value that is
  // not known yet.
  const isKnown = useAppStore(({ app }) => app?.view !== undefined);
  const tasks = useTasksView();
  const costs = useCostsVisible();
  if (!isKnown) return null;
  return (
    <>
      <ViewSwitch
        title="Aufträge & „Braucht dich“"
        description="Eigene Bereiche mit allen Aufträgen und allem, was auf dich wartet. Aus: Du arbeitest im Chat — Hintergrundarbeit, Freigaben und Rückfragen erscheinen dort als Karten; in der Seitenleiste stehen „Wartet auf dich“ und „Läuft gerade“."
        label="Aufträge und Braucht dich anzeigen"
        checked={tasks}
        change={(on) => ({ tasks: on })}
      />
      <ViewSwitch
        title="Kosten anzeigen"
        description="Euro-Beträge in Seitenleiste, Profilen, Projekten, Runden und bei den Antworten. Aus: Die Oberfläche bleibt ruhig — die Kostengrenze gilt weiter, alles steht unter Kosten."
        label="Kosten anzeigen"
        checked={costs}
        change={(on) => ({ costs: on })}
      />
    </>
  );
}

interface ViewSwitchProps {
  title: string;
  description: string;
  label: string;
  checked: boolean;
  /**
   * Returns just the field this switch is about: turning tasks off sends { tasks: false } and
   * leaves costs out of the request.
   */
  change: (on: boolean) => Partial<ViewSettings>;
}

/**
 * Calls useActions itself instead of getting the actions from the parent. The label is both the
 * accessible name of the switch and the name of its action, so the two switches need different
 * labels.
 */
function ViewSwitch({ title, description, label, checked, change }: ViewSwitchProps) {
  const actions = useActions();
  return (
    <SettingsGroup
      title={title}
      description={description}
      action={
        <Switch
          label={label}
          checked={checked}
          busy={actions.isBusy}
          onChange={(on) => void actions.run(label, () => api.setViewSettings(change(on)))}
        />
      }
    />
  );
}
