/*
 * Shows one secret as a row that unfolds to a form for renewing or deleting it and to its access
 * log. The parent decides which row is open and supplies `reload`, so this code never edits the
 * secret it was given. After a change it asks for the list again, and the new `secret` flows down
 * from there. Body and log are mounted only while the row is open, so the log is requested only
 * for an unfolded row.
 */
import type { SecretAccess, SecretInfo } from '@norv/shared/records/vault';
import { useId, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { byId } from '../../client/lookup.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { ChevronDownIcon, KeyRoundIcon, Trash2Icon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { ErrorNote, MonoNumber } from '../../widgets/page.tsx';

export interface SecretRowProps {
  secret: SecretInfo;
  /**
   * Controlled by the parent; the row itself keeps no open state.
   */
  open: boolean;
  onToggle: () => void;
  /** Loads the list again after a change. */
  reload: () => void;
}

/** A secret in the list. It unfolds to its access log and the fields to change it. */
export function SecretRow({ secret, open, onToggle, reload }: SecretRowProps) {
  const { name, key, hint, version, lastUsed, usages } = secret;
  // The element with this id exists only while the row is open, so `aria-controls` is set only
  // then and never points to nothing.
  const bodyId = useId();
  // Without usages this is an empty string, which is falsy and hides the part "für". Two usages
  // named A and B give "A, B".
  const users = usages.map(({ targetName }) => targetName).join(', ');
  return (
    <li className="[content-visibility:auto] [contain-intrinsic-block-size:auto_3.75rem]">
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? bodyId : undefined}
        onClick={onToggle}
        className="flex w-full items-start gap-3 rounded-card px-4 py-3 text-left outline-none hover:bg-quiet focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
      >
        <KeyRoundIcon aria-hidden className="mt-0.5 flex-none text-text-3" />
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className="flex min-w-0 flex-wrap items-baseline gap-x-2">
            <span className="min-w-0 text-head font-medium wrap-anywhere">{name}</span>
            <MonoNumber className="min-w-0 wrap-anywhere">{key}</MonoNumber>
          </span>
          <span className="text-label text-text-3 wrap-anywhere">
            <span className="font-mono">{hint}</span> · v{version} ·{' '}
            {lastUsed ? `zuletzt benutzt ${formatShortDate(lastUsed)}` : 'noch nie benutzt'}
            {users && ` · für ${users}`}
          </span>
        </span>
        <ChevronDownIcon
          aria-hidden
          className={cx('mt-0.5 flex-none text-text-3 transition-transform', open && 'rotate-180')}
        />
      </button>
      {open && (
        <div id={bodyId} className="grid gap-4 px-4 pt-1 pb-4 sm:pl-11">
          <SecretActions secret={secret} reload={reload} />
          <Accesses secret={secret} />
        </div>
      )}
    </li>
  );
}

/** The fields to change a secret. They unmount when the row closes, which discards a typed value. */
function SecretActions({ secret, reload }: Pick<SecretRowProps, 'secret' | 'reload'>) {
  const { id, name } = secret;
  const [value, setValue] = useState('');
  // Renewing and deleting share this object, and with it the one error note below the form. The
  // names "renew" and "delete" tell their buttons apart.
  const actions = useFormActions();

  async function renew(): Promise<void> {
    // A value of blanks counts as empty. Any other value is sent as typed, including blanks at its
    // ends.
    if (!value.trim()) return;
    // On failure the typed value stays in the field, and neither the toast nor the reload follows.
    if (!(await actions.run('renew', () => api.setSecretValue(id, value)))) return;
    // `value` is the text from the time of sending, `now` the current one. The field is emptied
    // only if they are equal: if "abc" was sent and the person has typed on to "abcd", that text
    // stays.
    setValue((now) => (now === value ? '' : now));
    toast.success('Neuer Wert gesetzt');
    reload();
  }

  return (
    <div className="grid gap-3">
      <form
        className="flex flex-wrap items-center gap-2"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would reload the page.
          event.preventDefault();
          void renew();
        }}
      >
        <Input
          type="password"
          code
          aria-label={`Neuer Wert für ${name}`}
          // Browsers ignore "off" on masked fields and fill in a stored password.
          autoComplete="new-password"
          placeholder="neuer Wert (Rotation)"
          value={value}
          onChange={(event) => setValue(event.target.value)}
          className="max-w-sm flex-[1_1_12rem]"
        />
        <Button type="submit" {...actions.button('renew')} {...(!value.trim() && { disabled: true })}>
          Neuen Wert setzen
        </Button>
        <ConfirmButton
          title={`${name} löschen?`}
          text="Der Wert ist danach weg. Nutzt ihn noch eine Verbindung, entferne erst sie."
          confirmLabel="Löschen"
          destructive
          onConfirm={() =>
            void actions.run('delete', () => api.deleteSecret(id)).then((isDone) => isDone && reload())
          }
        >
          <Button variant="danger-ghost" className="ml-auto" {...actions.button('delete')}>
            <Trash2Icon aria-hidden />
            Löschen
          </Button>
        </ConfirmButton>
      </form>
      <ErrorNote text={actions.error} />
    </div>
  );
}

/**
 * Created once for the module, because building an `Intl` formatter costs far more than using it.
 * It prints no year and uses the browser's time zone, for example "05.03., 14:07".
 */
const accessTime = new Intl.DateTimeFormat('de-DE', {
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** The latest accesses. Errors are not shown, because the log is only additional information. */
function Accesses({ secret: { id, version } }: Pick<SecretRowProps, 'secret'>) {
  // The id in the key keeps the logs of different secrets apart. `version` is passed along as
  // well, so the load is tied to the secret's current version, which changes through the parent's
  // `reload`. Until there is an answer the list defaults to empty and the section reads "Keine."
  const { data: accesses = [] } = useLoaded(`accesses ${id}`, () => api.secretAccesses(id), version);
  return (
    <section className="grid gap-1.5">
      <h3 className="text-ui font-medium">Zugriffe</h3>
      {accesses.length === 0 ? (
        <p className="text-label text-text-3">Keine.</p>
      ) : (
        <ul
          ref={focusableWhileScrolling}
          aria-label="Zugriffe"
          className="max-h-48 overflow-auto rounded-control bg-quiet px-3 py-2 font-mono text-label wrap-anywhere text-text-2 outline-none focus-visible:outline-2 focus-visible:outline-focus"
        >
          {accesses.map((access) => (
            <AccessLine key={access.id} access={access} />
          ))}
        </ul>
      )}
    </section>
  );
}

function AccessLine({ access }: { access: SecretAccess }) {
  const { time, result, agentId, consumerType, path, version, error } = access;
  // Undefined if the access has no known agent, for example while the store has no `app`.
  const agentName = useAppStore(({ app }) => byId(app?.agents, agentId)?.name);
  // The agent wins over the type of consumer. It is shown by name, or by its id if no name was
  // found. Without an agent, "system" gives "System" and every other type counts as a test by the
  // person.
  const who = agentId ? (agentName ?? agentId) : consumerType === 'system' ? 'System' : 'du (Test)';
  // `filter(Boolean)` drops missing parts, so no separator is left dangling: "System" with version
  // 3 and neither path nor error gives "System · v3". The version is compared with null because a
  // plain truth test would also drop 0.
  const details = [who, path, version !== null && `v${version}`, error].filter(Boolean).join(' · ');
  return (
    <li>
      {accessTime.format(new Date(time))}{' '}
      <span className={result === 'ok' ? undefined : 'text-blocked'}>{result}</span> {details}
    </li>
  );
}
