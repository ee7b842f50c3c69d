/*
 * Manages the login of a harness other than Claude, which applies to all agents. The loaded status
 * decides what appears: a placeholder, the existing login, a note for people who are not the
 * owner, or the ways to sign in. Actions send a request and pass the answer to
 * `showHarnessAnswer`, and the card then follows the status from `useHarnessStatus`. During a
 * sign-in by code, polling brings in the code and the outcome.
 */
import { HARNESSES, type HarnessSignIn, type HarnessStatus } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import type { ReactNode } from 'react';
import { api } from '../../client/api/index.ts';
import { loadHarness } from '../../client/loading/loaders.ts';
import { usePoll } from '../../client/loading/polling.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { CheckIcon, CircleAlertIcon, CopyIcon, ExternalLinkIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { Alert } from '../../ui/layout/card.tsx';
import { useCopy } from '../copy.ts';
import { ConfirmButton } from '../forms/confirm-button.tsx';
import { KeyForm } from '../forms/key-form.tsx';
import { useActions } from '../forms/use-actions.ts';
import { isSafeLink } from '../links.ts';
import { OpenAiKeyUses } from '../records/openai-key-uses.tsx';
import { showHarnessAnswer, useHarnessStatus } from './state.ts';

/**
 * Two seconds between requests while a sign-in is running.
 */
const SIGN_IN_POLL_MS = 2000;

export interface HarnessSignInCardProps {
  harness: Exclude<Harness, 'claude'>;
  className?: string;
}

/** Signs Codex or Grok in and out, for all agents: with a subscription by device code, or with an API key. */
export function HarnessSignInCard({ harness, className }: HarnessSignInCardProps) {
  // Undefined until the states are loaded, which shows the placeholder below.
  const state = useHarnessStatus()?.find(({ id }) => id === harness);
  const isOwner = useIsOwner();
  const { name } = HARNESSES[harness];
  // The person confirms the sign-in on another page, so the card learns of it only by loading the
  // status again. Polling ends once the status is no longer "running". As a hook, this must stay
  // above the early returns.
  usePoll(() => loadHarness(), {
    everyMs: SIGN_IN_POLL_MS,
    isActive: state?.signIn?.status === 'running',
  });

  if (!state) return <Skeleton className={cx('h-16', className)} />;
  // Checked before the owner, so everybody sees an existing login. The extra key is offered only
  // beside a subscription, because with an API key as the login there is no account to supplement.
  if (state.login) {
    return (
      <div className={cx('grid gap-3', className)}>
        <SignedIn state={state} />
        {isOwner && state.login === 'subscription' && <KeyForNodes harness={harness} state={state} />}
      </div>
    );
  }
  if (!isOwner) {
    return (
      <p className={cx('text-text-2', className)}>
        {name} ist nicht angemeldet. Anmelden kann nur der Besitzer.
      </p>
    );
  }
  return <SignIn harness={harness} state={state} className={className} />;
}

function SignedIn({ state }: { state: HarnessStatus }) {
  const isOwner = useIsOwner();
  const actions = useActions();
  const { name, provider } = HARNESSES[state.id];
  // Returns the promise of `showHarnessAnswer`, so the button stays busy until the answer has been
  // handled as well.
  const signOut = () => actions.run('out', async () => showHarnessAnswer(await api.signOutHarness(state.id)));

  // Signing out stops the work of all agents on this harness, so only the owner gets the button,
  // and it asks first.
  return (
    <div className="ui-row items-center gap-x-3 gap-y-2">
      <div className="ui-row-field flex items-center gap-3">
        <CheckIcon aria-hidden className="flex-none text-done" />
        <p className="min-w-0">
          Angemeldet mit {state.login === 'subscription' ? `${provider}-Konto` : 'API-Key'}
          {state.version && <span className="font-mono text-label text-text-3"> {state.version}</span>}
          <span className="block text-label text-text-3">gilt für alle {name}-Agenten</span>
        </p>
      </div>
      {isOwner && (
        <ConfirmButton
          title={`${name} abmelden?`}
          text={`Alle Agenten mit ${name} können danach nicht mehr arbeiten, bis du dich wieder anmeldest.`}
          confirmLabel="Abmelden"
          destructive
          onConfirm={() => void signOut()}
        >
          <Button size="sm" {...actions.button('out')}>
            Abmelden
          </Button>
        </ConfirmButton>
      )}
    </div>
  );
}

/** The API key for agents on a lent computer, which the account does not reach. Hidden while there is neither. */
function KeyForNodes({ harness, state }: SignInProps) {
  const actions = useActions();
  const nodes = useLoaded('nodes', api.nodes);
  const { name, login } = HARNESSES[harness];
  // The list of computers also counts as empty while it loads. Without a stored key, nothing
  // appears until at least one computer is known.
  if (!state.hasApiKey && !nodes.data?.length) return null;
  // Used by both the form and the removal button, which share the action name "key" and therefore
  // the busy state.
  const save = (key: string) =>
    actions.run('key', async () => showHarnessAnswer(await api.harnessApiKey(harness, key)));

  return (
    <div className="grid gap-2">
      <p className="text-pretty text-text-3">
        {state.hasApiKey
          ? `Für Agenten, die auf deinem Mac arbeiten, ist ein API-Key gespeichert. Sonst arbeitet ${name} mit dem Konto.`
          : `Auf deinem Mac gilt das Konto nicht. Agenten, die dort arbeiten, brauchen einen API-Key, der pro Token abgerechnet wird. Sonst arbeitet ${name} weiter mit dem Konto.`}
      </p>
      {state.hasApiKey ? (
        <Button
          size="sm"
          className="justify-self-start"
          {...actions.button('key')}
          onClick={() => void save('')}
        >
          API-Key entfernen
        </Button>
      ) : (
        <>
          <KeyForm
            label={`${name}-API-Key`}
            placeholder={login.apiKeyName}
            {...actions.button('key')}
            onSave={save}
          />
          {harness === 'codex' && <OpenAiKeyUses />}
        </>
      )}
    </div>
  );
}

/**
 * Here the status is required: the card passes it on only once it is loaded.
 */
interface SignInProps extends HarnessSignInCardProps {
  state: HarnessStatus;
}

function SignIn({ harness, state, className }: SignInProps) {
  // One instance for signing in, cancelling and saving a key, so these cannot overlap. While a key
  // is being saved, the sign-in button is disabled.
  const actions = useActions();
  const { name, provider, login } = HARNESSES[harness];
  const { signIn, installed, hint, isChecking } = state;

  // This request answers with the status of one harness, while `showHarnessAnswer` takes the whole
  // list. The answer is therefore put in the place of the old entry: with Claude and Codex in the
  // store, a Codex sign-in keeps Claude's entry and replaces the other.
  const start = () =>
    actions.run('in', async () => {
      const answer = await api.signInHarness(harness);
      // Read after the request, so changes that reached the store in the meantime are kept.
      // Without a list, the answer alone becomes the list.
      const states = getAppState().harness ?? [answer];
      await showHarnessAnswer(states.map((old) => (old.id === harness ? answer : old)));
    });

  const cancel = () =>
    actions.run('cancel', async () => showHarnessAnswer(await api.cancelHarnessSignIn(harness)));

  // The success toast comes last, so a refused key shows only the error toast from `useActions`.
  const saveKey = (key: string) =>
    actions.run('key', async () => {
      await showHarnessAnswer(await api.harnessApiKey(harness, key));
      toast.success(`${name}-API-Key liegt verschlüsselt im Tresor`);
    });

  // A running sign-in replaces both ways with the code, while a failed one leaves them in place
  // below its message for another attempt. `disabled` must follow the spread of
  // `actions.button('in')`, which would otherwise overwrite it. A harness that is not installed
  // blocks only the account sign-in, not the key form. Its hint is held back during a check, since
  // the result may change.
  return (
    <div className={cx('grid gap-3', className)}>
      {!installed && hint && !isChecking && (
        <Alert
          tone="waiting"
          icon={<CircleAlertIcon aria-hidden />}
          title={`${name} ist gerade nicht verfügbar`}
        >
          {hint}
        </Alert>
      )}
      {signIn?.status === 'error' && (
        <Alert
          tone="blocked"
          icon={<CircleAlertIcon aria-hidden />}
          title="Anmeldung hat nicht geklappt"
          live
        >
          {signIn.message}
        </Alert>
      )}
      {signIn?.status === 'running' ? (
        <DeviceCode
          provider={provider}
          signIn={signIn}
          isBusy={actions.isBusy}
          onCancel={() => void cancel()}
        />
      ) : (
        <div className="grid gap-3 sm:grid-cols-2">
          <Way title={`${provider}-Konto`} text={`${login.subscription}${codexNote(harness)}`}>
            <Button
              variant="primary"
              size="sm"
              {...actions.button('in')}
              {...(!installed && { disabled: true })}
              onClick={() => void start()}
            >
              Anmelden
            </Button>
          </Way>
          <Way title="API-Key" text={login.apiKey}>
            <KeyForm
              label={`${name}-API-Key`}
              placeholder={login.apiKeyName}
              {...actions.button('key')}
              onSave={saveKey}
            />
            {harness === 'codex' && <OpenAiKeyUses />}
          </Way>
        </div>
      )}
    </div>
  );
}

/**
 * Starts with a space because it is appended directly to the subscription text.
 */
function codexNote(harness: Harness): string {
  return harness === 'codex'
    ? ' Lehnt ChatGPT den Code ab, erlaube die Geräte-Anmeldung für Codex in den ChatGPT-Einstellungen.'
    : '';
}

/**
 * The text takes up the free height, which pushes the button or form to the bottom, so the
 * controls of two cards side by side line up.
 */
function Way({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <div className="flex flex-col items-start gap-2 rounded-card border border-line bg-raised p-3">
      <p className="font-medium">{title}</p>
      <p className="flex-1 text-pretty text-text-3">{text}</p>
      {children}
    </div>
  );
}

interface DeviceCodeProps {
  provider: string;
  signIn: HarnessSignIn;
  /**
   * Covers any action of the parent, not just cancelling.
   */
  isBusy: boolean;
  onCancel: () => void;
}

/** The address and the code of a sign-in that waits for the person's confirmation. */
function DeviceCode({ provider, signIn, isBusy, onCancel }: DeviceCodeProps) {
  const { copied, copy } = useCopy();
  // The code can be absent at first. Until polling delivers it, the message or a starting text is
  // shown. The address becomes a link only if `isSafeLink` accepts it, and is plain text
  // otherwise. The link shows just the host, and `location.href` serves as the base for a relative
  // address.
  const { url, code, message } = signIn;
  return (
    <div className="grid gap-3 rounded-card border border-line bg-raised p-4">
      <p className="font-medium">Mit deinem {provider}-Konto anmelden</p>
      {code ? (
        <ol className="grid gap-3">
          <li className="flex flex-wrap items-center gap-2">
            <span>1. Seite öffnen und einloggen</span>
            {isSafeLink(url) ? (
              <Button asChild size="sm">
                <a href={url} target="_blank" rel="noreferrer">
                  <ExternalLinkIcon aria-hidden />
                  {new URL(url, location.href).host}
                </a>
              </Button>
            ) : (
              <span className="wrap-anywhere text-text-2">{url}</span>
            )}
          </li>
          <li className="flex flex-wrap items-center gap-2">
            <span>2. Diesen Code bestätigen</span>
            <span className="font-mono text-[1.25rem]/7 font-semibold tracking-wider select-all wrap-anywhere">
              {code}
            </span>
            <IconButton label="Code kopieren" size="sm" onClick={() => void copy(code)}>
              {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
            </IconButton>
          </li>
        </ol>
      ) : (
        <p className="text-text-2">{message ?? 'startet…'}</p>
      )}
      <div className="ui-row items-center gap-2 text-text-3">
        <span className="ui-row-field flex items-center gap-2">
          <Spinner />
          <span className="min-w-0">wartet auf deine Bestätigung…</span>
        </span>
        <Button size="sm" busy={isBusy} onClick={onCancel}>
          Abbrechen
        </Button>
      </div>
    </div>
  );
}
