/*
 * Edits the address, name and access of a remote server. It holds no state: the inputs show the
 * values of the parent's form, and an edit goes back as a partial change. Token access brings up
 * two more inputs, for the header's name and its prefix.
 */
import { Field, FieldGroup, Input } from '../../../ui/controls/field.tsx';
import { KeyRoundIcon, LogInIcon } from '../../../ui/icons.ts';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import type { ConnectForm } from './form.ts';

/**
 * The paste view extends these props, so a change here reaches that view as well.
 */
export interface KindViewProps {
  form: ConnectForm;
  /**
   * Gets only the top-level fields that changed. `header` is sent whole, with the other half
   * copied in: sending just `{ header: { name } }` would lose the prefix if the parent merges only
   * the top level.
   */
  onChange: (values: Partial<ConnectForm>) => void;
}

/** The form for a remote server. */
export function UrlView({ form, onChange }: KindViewProps) {
  // Switching the access sends `access` alone and leaves the header out of the change. Its inputs
  // disappear for OAuth, but nothing here resets what was typed into them.
  const { header } = form;
  return (
    <>
      <Field label="MCP-URL">
        <Input
          code
          type="url"
          autoComplete="off"
          spellCheck={false}
          placeholder="z. B. https://mcp.anbieter.example/mcp"
          value={form.url}
          onChange={(event) => onChange({ url: event.target.value })}
        />
      </Field>
      <Field label="Name">
        <Input
          maxLength={80}
          autoComplete="off"
          placeholder="wird aus der URL abgeleitet"
          value={form.name}
          onChange={(event) => onChange({ name: event.target.value })}
        />
      </Field>
      <FieldGroup label="Zugang">
        <SegmentedChoice<ConnectForm['access']>
          label="Zugang"
          value={form.access}
          onChange={(access) => onChange({ access })}
          options={[
            {
              value: 'token',
              label: (
                <span className="inline-flex items-center gap-1.5 align-middle">
                  <KeyRoundIcon aria-hidden />
                  Token
                </span>
              ),
            },
            {
              value: 'oauth',
              label: (
                <span className="inline-flex items-center gap-1.5 align-middle">
                  <LogInIcon aria-hidden />
                  Anmeldung (OAuth)
                </span>
              ),
            },
          ]}
        />
      </FieldGroup>
      {form.access === 'token' && (
        <div className="grid grid-cols-2 gap-3">
          <Field label="Header">
            <Input
              code
              autoComplete="off"
              spellCheck={false}
              value={header.name}
              onChange={(event) => onChange({ header: { ...header, name: event.target.value } })}
            />
          </Field>
          <Field label="Präfix">
            <Input
              code
              autoComplete="off"
              spellCheck={false}
              value={header.prefix}
              onChange={(event) => onChange({ header: { ...header, prefix: event.target.value } })}
            />
          </Field>
        </div>
      )}
    </>
  );
}
