/*
 * Supplies the parts of the connect form that belong to an app of the catalogue: the field for its
 * name, and the fields for its options with a line about where its server runs. Both components
 * are controlled. They read from `form` and report each edit through `onChange` with only the
 * property that changed, so the parent owns the values.
 */
import type { CatalogApp } from '@norv/shared/records/apps';
import { Field, Input } from '../../../ui/controls/field.tsx';
import { Switch } from '../../../ui/controls/switch.tsx';
import { LockIcon } from '../../../ui/icons.ts';
import { useMachineName } from '../../../widgets/records/machine-name.ts';
import type { KindViewProps } from './url-view.tsx';

export interface AppFieldsProps extends KindViewProps {
  app: CatalogApp;
}

/** The field for the connection's name, which distinguishes several accounts of an app. */
export function AppNameField({ app, form, onChange }: AppFieldsProps) {
  // The first account can go without a name, and the placeholder is then the name of the app. From
  // the second on, the hint explains that the name keeps the accounts apart.
  const isFurther = app.connectionCount > 0;
  return (
    <Field
      label="Name"
      hint={
        isFurther
          ? `${app.name} ist schon verbunden. Der Name hält die Konten auseinander — in Listen, in Freigaben und für die Agenten.`
          : 'Optional. Hilft, sobald du mehrere Konten verbindest — etwa „Privat“ und „Arbeit“.'
      }
    >
      <Input
        maxLength={80}
        autoComplete="off"
        placeholder={isFurther ? `z. B. ${app.name} Arbeit` : app.name}
        value={form.name}
        onChange={(event) => onChange({ name: event.target.value })}
      />
    </Field>
  );
}

/**
 * "stdio" is excluded because its text contains the name of the machine, which comes from a hook.
 * The record type makes the compiler ask for a text when another transport is added.
 */
const PLACES: Record<Exclude<CatalogApp['transport'], 'stdio'>, string> = {
  internal: 'Eingebaut, direkt über',
  http: 'Remote',
};

/** The options of an app from the catalogue, with a hint about where its server runs. */
export function AppFields({ app, form, onChange }: AppFieldsProps) {
  const machine = useMachineName();
  // Copies the other options into the new object, so that changing one keeps the rest: from { a:
  // true }, setting b to "x" gives { a: true, b: "x" }. The form's own object isn't mutated.
  const set = (id: string, value: boolean | string) =>
    onChange({ options: { ...form.options, [id]: value } });
  // An option that was never set has no entry in the form. A switch then counts as off, because
  // only a strict true turns it on, and a text field shows an empty string, which keeps the input
  // controlled. Any kind other than "toggle" is rendered as text.
  return (
    <>
      {app.options.map(({ id, kind, label, description }) =>
        kind === 'toggle' ? (
          <div key={id} className="ui-row items-start gap-x-4 gap-y-1.5">
            <span className="ui-row-text grid">
              <span className="ui-field-label">{label}</span>
              {description && <span className="ui-field-hint">{description}</span>}
            </span>
            <Switch
              label={label}
              checked={form.options[id] === true}
              onChange={(checked) => set(id, checked)}
            />
          </div>
        ) : (
          <Field key={id} label={label} hint={description}>
            <Input
              code
              autoComplete="off"
              spellCheck={false}
              value={String(form.options[id] ?? '')}
              onChange={(event) => set(id, event.target.value)}
            />
          </Field>
        ),
      )}
      <p className="flex items-center gap-1.5 text-label text-text-3">
        <LockIcon aria-hidden />
        <span className="min-w-0">
          {app.transport === 'stdio' ? `Läuft lokal auf dem ${machine}` : PLACES[app.transport]}:{' '}
          <code className="font-mono wrap-anywhere">{app.target}</code>
        </span>
      </p>
    </>
  );
}
