/*
 * Edits the storage configuration and its secret, saves them and starts a test of what is stored.
 * The typed values live in local state beside a baseline, the configuration they started from, and
 * the difference between the two decides whether the form is dirty. A clean form follows each
 * newer status, while a dirty one keeps its input until it is saved or typed back. Saving must
 * come before testing, because the test request carries no values. Both requests hand their new
 * status to the parent, which passes it back down as a prop.
 */
import {
  PUBLIC_LINK_MINUTES_MAX,
  PUBLIC_LINK_MINUTES_MIN,
  PUBLIC_LINKS_DEFAULTS,
  type PublicLinksConfig,
  type PublicLinksField,
  type PublicLinksStatus,
  publicLinksErrors,
} from '@norv/shared/public-links';
import { type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { cx } from '../../ui/cx.ts';
import { CircleAlertIcon, CircleCheckIcon, ZapIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { Tooltip } from '../../ui/layers/tooltip.tsx';
import type { Actions } from '../../widgets/forms/use-actions.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';

/**
 * The settings that are plain strings and share one kind of row. The secret, the minutes and the
 * path style have rows of their own, because each is stored or edited differently.
 */
type TextField = 'endpoint' | 'region' | 'bucket' | 'prefix' | 'accessKeyId';

/**
 * The order here is the order on the page. Each key is used to read and write the value, to mark
 * the field as touched and to find its error, so it must be a name from the configuration.
 */
const PUBLIC_LINKS_FIELDS: readonly { key: TextField; label: string; placeholder: string; hint?: string }[] =
  [
    { key: 'endpoint', label: 'Endpoint', placeholder: 'z. B. https://s3.example.com' },
    { key: 'region', label: 'Region', placeholder: 'z. B. us-east-1' },
    { key: 'bucket', label: 'Bucket', placeholder: 'z. B. norvd-links' },
    {
      key: 'prefix',
      label: 'Ordner-Präfix',
      placeholder: 'z. B. norvd/tmp/',
      hint: 'Nur darunter legt und löscht Norvd Objekte.',
    },
    { key: 'accessKeyId', label: 'Access-Key-ID', placeholder: 'AKIA…' },
  ];

/**
 * Everything that can show an error after an attempt to save. The path style is not in it, since
 * its row shows no error.
 */
const ALL_FIELDS: readonly PublicLinksField[] = [
  ...PUBLIC_LINKS_FIELDS.map(({ key }) => key),
  'secret',
  'minutes',
];

export interface PublicLinksStorageFormProps {
  status: PublicLinksStatus;
  /** Shared with the section, so that only one action runs at a time. */
  actions: Actions;
  /**
   * Has to make the given status the next status prop, because the form takes its newest stored
   * values from there.
   */
  onStatus: (status: PublicLinksStatus) => void;
  /** Called after a failed request, which may still have changed something on the daemon. */
  onFailure: () => void;
}

/** Settings for the storage to which public files are uploaded. A newer status never overwrites typed values. */
export function PublicLinksStorageForm({
  status,
  actions,
  onStatus,
  onFailure,
}: PublicLinksStorageFormProps) {
  // Computed on each render, so it is the stored state as the latest status has it. Defaults fill
  // in what the configuration doesn't contain.
  const loaded = { ...PUBLIC_LINKS_DEFAULTS, ...status.config };
  // What the typed values are compared with. The initial value counts only on the first render;
  // later changes come through follow.
  const [baseline, setBaseline] = useState<PublicLinksConfig>(loaded);
  const [values, setValues] = useState<PublicLinksConfig>(loaded);
  // Kept as the typed text, so that an empty or half-typed number stays in the field as it is. The
  // minutes inside values are not what gets saved; candidate replaces them.
  const [minutes, setMinutes] = useState(String(loaded.minutes));
  // Starts empty even if a secret is stored, because the status brings only a hint of it. Empty
  // therefore means "keep the stored one".
  const [secret, setSecret] = useState('');
  // Fields that the person has left, or all of them after an attempt to save. Errors stay hidden
  // for the others, so that a new form doesn't open full of complaints.
  const [touched, setTouched] = useState<ReadonlySet<PublicLinksField>>(new Set());

  // Number('') would be 0, so an empty field becomes NaN instead of a real value. " 15 " becomes
  // 15 and equals a stored 15, while "2,5" becomes NaN. NaN is unequal even to itself, so such
  // input also makes the form dirty.
  const candidate = { ...values, minutes: minutes.trim() ? Number(minutes) : Number.NaN };
  const isDirty = secret !== '' || !isSameConfig(candidate, baseline);
  const hasSecret = status.secretHint !== null;
  // The check is told whether a secret is stored, since an empty secret field means something
  // different in each case.
  const errors = publicLinksErrors(candidate, secret.trim(), { secretSet: hasSecret });
  const isSaving = actions.button('save').busy;

  // Moves baseline and fields together, which makes the form clean apart from the secret. It is
  // also called during render: with a baseline of 10 minutes and a newly loaded 15, an untouched
  // form takes over 15. React then renders again, the two are equal, and the call isn't repeated.
  // Setting only the values would leave the form dirty.
  function follow(config: PublicLinksConfig): void {
    setBaseline(config);
    setValues(config);
    setMinutes(String(config.minutes));
  }
  // Show values that another window has saved, unless the person has typed something here.
  if (!isDirty && !isSameConfig(loaded, baseline)) follow(loaded);

  // Builds a new Set from the previous one, because React ignores a state update that returns the
  // same object.
  const touch = (...fields: readonly PublicLinksField[]) =>
    setTouched((before) => new Set([...before, ...fields]));
  const errorOf = (field: PublicLinksField) => (touched.has(field) ? errors[field] : undefined);

  async function save(): Promise<void> {
    // Comes before the check, so that a rejected save shows the errors of fields the person never
    // visited.
    touch(...ALL_FIELDS);
    // Relies on errors having no key for a valid field; a key with an undefined value would block
    // saving.
    if (!isDirty || Object.keys(errors).length > 0) return;
    const key = secret.trim();
    const isDone = await actions.run('save', async () => {
      // Spreading an empty string adds nothing, so the request has a secret property only when one
      // was typed.
      const answer = await api.setPublicLinks({ ...candidate, ...(key && { secret: key }) });
      // The parent's status has to change along with the baseline. With an old status, the clean
      // form would see a difference and jump back to the previous values.
      onStatus(answer);
      follow({ ...PUBLIC_LINKS_DEFAULTS, ...answer.config });
      // A secret left in the field would keep the form dirty, and the test button would stay
      // disabled.
      setSecret('');
      toast.success(
        answer.tested
          ? 'Gespeichert'
          : 'Gespeichert — jetzt „Testen“, dann lässt sich der Schalter einschalten',
      );
    });
    if (!isDone) onFailure();
  }

  async function test(): Promise<void> {
    const isDone = await actions.run('test', async () => {
      // Takes no arguments and so works on the stored configuration, which is why the button is
      // disabled while something is unsaved.
      const result = await api.testPublicLinks();
      // The status is passed on for a failed test too, so that its message can appear below the
      // buttons. A test with ok false is still a finished action; only a failed request leads to
      // onFailure.
      onStatus(result.status);
      if (result.ok) toast.success('Test erfolgreich');
      else toast.error('Test fehlgeschlagen');
    });
    if (!isDone) onFailure();
  }

  return (
    <SettingsGroup
      title="Speicher (S3-kompatibel)"
      description="Hetzner Object Storage, AWS S3, MinIO oder ein anderer S3-kompatibler Dienst. Ändert sich das Ziel oder das Secret, schaltet Norvd aus und löscht die offenen Links vorher mit der bisherigen Konfiguration — klappt das nicht, bleibt die bisherige gespeichert. Danach erst wieder testen."
    >
      <form
        className="grid gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void save();
        }}
      >
        {PUBLIC_LINKS_FIELDS.map(({ key, label, placeholder, hint }) => (
          <PublicLinksFieldRow key={key} label={label} hint={hint} error={errorOf(key)}>
            <Input
              code
              spellCheck={false}
              autoComplete="off"
              autoCapitalize="none"
              placeholder={placeholder}
              value={values[key]}
              // `readOnly` instead of `disabled`, so that the field keeps the focus while saving.
              readOnly={actions.isBusy}
              onChange={(event) => setValues({ ...values, [key]: event.target.value })}
              onBlur={() => touch(key)}
            />
          </PublicLinksFieldRow>
        ))}
        <PublicLinksFieldRow
          label="Secret"
          hint={
            hasSecret
              ? `Im Tresor: ${status.secretHint} — leer lassen zum Behalten.`
              : 'Landet verschlüsselt im Tresor.'
          }
          error={errorOf('secret')}
        >
          <Input
            type="password"
            code
            autoComplete="new-password"
            placeholder={hasSecret ? '••••••••' : 'Secret Access Key'}
            value={secret}
            readOnly={actions.isBusy}
            onChange={(event) => setSecret(event.target.value)}
            onBlur={() => touch('secret')}
          />
        </PublicLinksFieldRow>
        <PublicLinksFieldRow
          label="Gültigkeit in Minuten"
          hint={`${PUBLIC_LINK_MINUTES_MIN}–${PUBLIC_LINK_MINUTES_MAX} Minuten, danach läuft der Link ab und Norvd löscht das Objekt.`}
          error={errorOf('minutes')}
        >
          <Input
            // Not a number field, which would turn "2,5" into 25 in an English browser.
            inputMode="numeric"
            className="max-w-24"
            value={minutes}
            readOnly={actions.isBusy}
            onChange={(event) => setMinutes(event.target.value)}
            onBlur={() => touch('minutes')}
          />
        </PublicLinksFieldRow>
        <PublicLinksFieldRow
          label="Pfad-Stil"
          hint="Bucket im Pfad statt im Hostnamen — meist für MinIO nötig."
        >
          <Switch
            checked={values.pathStyle}
            busy={actions.isBusy}
            onChange={(pathStyle) => setValues({ ...values, pathStyle })}
          />
        </PublicLinksFieldRow>
        <div className="flex flex-wrap items-center gap-2">
          <Button
            type="submit"
            variant="primary"
            {...actions.button('save')}
            {...(!isDirty && { disabled: true })}
          >
            Speichern
          </Button>
          <Tooltip text={testHint(isDirty, status.configured)}>
            {/* A disabled button can't show a tooltip, so this element has it. */}
            <span>
              <Button
                {...actions.button('test')}
                {...((isDirty || !status.configured) && { disabled: true })}
                onClick={() => void test()}
              >
                <ZapIcon aria-hidden />
                Testen
              </Button>
            </span>
          </Tooltip>
          {isDirty && !isSaving && <span className="text-text-3">Nicht gespeichert</span>}
        </div>
        {isSaving && status.active > 0 && (
          <p role="status" className="text-pretty text-text-2">
            Norvd löscht erst die offenen Links ({status.active}). Das kann bis zu 20 Sekunden je Link dauern.
          </p>
        )}
        {status.lastTest && !isDirty && <TestLine {...status.lastTest} />}
      </form>
    </SettingsGroup>
  );
}

interface PublicLinksFieldRowProps {
  label: string;
  hint?: string | undefined;
  error?: string | undefined;
  children: ReactNode;
}

/**
 * On wider screens the label gets a fixed column of 9rem and the control the rest, where the
 * minimum of 0 lets long content shrink. The hint is put in the second column, under the control
 * and not under the label.
 */
function PublicLinksFieldRow({ label, hint, error, children }: PublicLinksFieldRowProps) {
  return (
    <Field
      label={label}
      hint={hint}
      error={error}
      className="sm:grid sm:grid-cols-[9rem_minmax(0,1fr)] sm:items-center sm:[&>.ui-field-hint]:col-start-2"
    >
      {children}
    </Field>
  );
}

/**
 * The result picks the icon as well as the colour, so the two outcomes differ in shape too.
 */
function TestLine({ ok, message }: { ok: boolean; message: string }) {
  const Icon = ok ? CircleCheckIcon : CircleAlertIcon;
  return (
    <p className={cx('flex items-start gap-2 text-pretty wrap-anywhere', ok ? 'text-done' : 'text-blocked')}>
      <Icon aria-hidden className="mt-0.5 flex-none" />
      {message}
    </p>
  );
}

/**
 * Explains the test button, with the same two conditions that disable it. Unsaved input is named
 * first, because saving is the next step then, whether or not a storage is configured.
 */
function testHint(isDirty: boolean, isConfigured: boolean): string {
  if (isDirty) return 'Erst speichern';
  return isConfigured
    ? 'Probeobjekt hochladen, über die signierte URL lesen, ohne Signatur abrufen (darf nicht klappen), löschen'
    : 'Erst alle Felder ausfüllen und speichern';
}

/**
 * Compares with === the keys that PUBLIC_LINKS_DEFAULTS has. A setting without a default would
 * never make the form dirty, and one that holds an object would count as changed whenever the
 * object is a new one.
 */
function isSameConfig(one: PublicLinksConfig, other: PublicLinksConfig): boolean {
  return (Object.keys(PUBLIC_LINKS_DEFAULTS) as (keyof PublicLinksConfig)[]).every(
    (key) => one[key] === other[key],
  );
}
