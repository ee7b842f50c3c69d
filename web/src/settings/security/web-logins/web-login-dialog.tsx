/*
 * Shows the form that creates a website login or changes an existing one, and sends the result to
 * the daemon. The inputs live in local state that is filled from the login once, on mounting; each
 * render derives the host, the refusal and the permission to save from it. Submitting runs save,
 * which guards and wraps store, and store makes one request for a new login or up to two for an
 * existing one. An existing login also gets a list of its latest sign-ins, which is loaded
 * separately.
 */
import type { WebLoginFields } from '@norv/shared/api/vault';
import type { Agent } from '@norv/shared/records/agent';
import type { SecretAccessResult } from '@norv/shared/records/vault';
import { neverReason, normalizeDomain } from '@norv/shared/web-logins/domains';
import {
  WEB_LOGIN_LEVEL_HINT,
  WEB_LOGIN_LEVEL_LABEL,
  WEB_LOGIN_LEVELS,
  WEB_LOGIN_PASSWORD_MIN,
  WEB_LOGIN_PASSWORD_SHORT,
  type WebLogin,
  type WebLoginLevel,
} from '@norv/shared/web-logins/records';
import { useId, useMemo, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, FieldGroup, Input, Textarea } from '../../../ui/controls/field.tsx';
import { RadioGroup } from '../../../ui/controls/radio-group.tsx';
import { ChevronRightIcon, TriangleAlertIcon } from '../../../ui/icons.ts';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { Alert } from '../../../ui/layout/card.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { ChoiceChips } from '../../../widgets/pickers/choice-chips.tsx';
import { OtherEditorsLine } from '../../../widgets/records/other-editors.tsx';
import { useLoginAgents } from './agents.ts';
import { formatLoginTime } from './format.ts';
import { WebLoginRisk } from './web-login-risk.tsx';

/**
 * Upper limit of the log rows; LoginLog takes the first ones in the order in which the daemon
 * returns them.
 */
const SHOWN_LOG_ENTRIES = 8;

const LEVELS = WEB_LOGIN_LEVELS.map((level) => ({
  value: level,
  label: WEB_LOGIN_LEVEL_LABEL[level],
  text: WEB_LOGIN_LEVEL_HINT[level],
}));

/**
 * The Record type makes the compiler demand a label for each result, so a new kind of result can't
 * reach the log without one.
 */
const WEB_LOGIN_RESULT_LABELS: Record<SecretAccessResult, string> = {
  ok: 'angemeldet',
  error: 'fehlgeschlagen',
  denied: 'abgelehnt',
  'no-access': 'kein Zugang',
  '2fa': 'zweiter Faktor nötig',
  missing: 'Passwort fehlt',
};

export interface WebLoginDialogProps {
  /** Null for a new entry. */
  login: WebLogin | null;
  /**
   * Runs on cancelling as well as after a complete save, so it doesn't tell the parent that
   * something was stored.
   */
  onClose: () => void;
  /** Called after each change that the daemon has stored, also when a later part of the save fails. */
  onChanged: () => void;
}

/** Adds or changes a login for a website. The password can only be set, never shown. */
export function WebLoginDialog({ login, onClose, onChanged }: WebLoginDialogProps) {
  // Ties the submit button in the dialog's footer to the form, because the button isn't nested in
  // the form element.
  const form = useId();
  const agents = useLoginAgents();
  const isOwner = useIsOwner();
  const actions = useActions();
  // The login only provides initial values here and below. A later change of the prop doesn't
  // reach the inputs, so the parent has to mount the dialog afresh for another login.
  const [domain, setDomain] = useState(login?.domain ?? '');
  const [username, setUsername] = useState(login?.username ?? '');
  const [password, setPassword] = useState('');
  const [level, setLevel] = useState<WebLoginLevel>(login?.level ?? 'approval');
  const [loginUrl, setLoginUrl] = useState(login?.loginUrl ?? '');
  // The hosts are edited as one text: the list a.example and b.example becomes "a.example,
  // b.example", and fields splits it again.
  const [extraHosts, setExtraHosts] = useState(login?.extraHosts.join(', ') ?? '');
  const [agentIds, setAgentIds] = useState<readonly string[]>(login?.agentIds ?? []);

  // An existing login passes through the same check with its stored domain, so a refused domain
  // blocks saving there too, although the domain has no input.
  const host = normalizeDomain(domain);
  const refusal = host && neverReason(host);
  // An empty password doesn't count as too short: for an existing login it means that the stored
  // one stays.
  const isTooShort = password !== '' && password.length < WEB_LOGIN_PASSWORD_MIN;
  // A new login needs a username, a usable domain and a password. An existing one needs just the
  // username, since its domain is fixed and its password optional.
  const isComplete = username.trim() !== '' && (login !== null || (host !== null && password !== ''));
  const canSave = isComplete && !refusal && !isTooShort;

  // The host text is split at commas and white space, so "a.example, b.example" gives two hosts.
  // The filter drops the empty pieces that separators at the ends leave, so an empty text gives an
  // empty list.
  const fields: WebLoginFields = {
    username,
    level,
    extraHosts: extraHosts.split(/[\s,]+/).filter(Boolean),
    // Remove archived agents: the daemon refuses them, and the person can't see them here to remove them.
    agentIds: agentIds.filter((agentId) => agents.some(({ id }) => id === agentId)),
  };

  // Rejects at the first request that fails. For an existing login the fields can therefore be
  // stored while the new password is not, which is why onChanged follows each request and not just
  // the last.
  async function store(): Promise<void> {
    if (!login) {
      // An empty login address is left out of the request, because spreading an empty string adds
      // no property.
      await api.createWebLogin({ ...fields, domain, password, ...(loginUrl && { loginUrl }) });
      onChanged();
      return;
    }
    // Unlike on creation, the address is sent even when it is empty, so that clearing the input
    // reaches the daemon.
    await api.updateWebLogin(login.id, { ...fields, loginUrl });
    onChanged();
    if (!password) return;
    await api.setWebLoginPassword(login.id, password);
    onChanged();
  }

  async function save(): Promise<void> {
    // Without a truthy result from run, the dialog stays open with all inputs in place, so the
    // person can try again. Only a complete save clears the password and closes.
    if (!canSave || !(await actions.run('save', store))) return;
    setPassword('');
    onClose();
  }

  return (
    <Dialog
      open
      onOpenChange={(open) => open || onClose()}
      // Saving takes two requests, so the dialog stays open to show the result.
      locked={actions.isBusy}
      size="lg"
      title={login ? `${login.domain} bearbeiten` : 'Web-Login hinzufügen'}
      description="Das Passwort lässt sich nur neu setzen, nie anzeigen."
      footer={
        <>
          <Button disabled={actions.isBusy} onClick={onClose}>
            Abbrechen
          </Button>
          <Button type="submit" form={form} variant="primary" busy={actions.isBusy} disabled={!canSave}>
            Speichern
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="grid gap-5"
        onSubmit={(event) => {
          // Stops the browser's own submission, which would load the page anew and lose the
          // inputs.
          event.preventDefault();
          void save();
        }}
      >
        {!login && (
          <Field
            label="Domain"
            hint={
              !isOwner &&
              'Der Besitzer sieht, für welche Domain du einen Login hast und wann er zuletzt genutzt wurde. Benutzername und Passwort sieht er nicht.'
            }
          >
            <Input
              spellCheck={false}
              autoComplete="off"
              autoCapitalize="none"
              inputMode="url"
              placeholder="z. B. beispiel.de"
              value={domain}
              onChange={(event) => setDomain(event.target.value)}
            />
          </Field>
        )}
        {refusal && (
          <Alert live tone="blocked" icon={<TriangleAlertIcon aria-hidden />}>
            {refusal}
          </Alert>
        )}
        <Field label="Benutzername oder E-Mail">
          <Input
            spellCheck={false}
            autoComplete="off"
            autoCapitalize="none"
            value={username}
            onChange={(event) => setUsername(event.target.value)}
          />
        </Field>
        <Field
          label={login ? 'Neues Passwort (leer lassen = unverändert)' : 'Passwort'}
          error={isTooShort && WEB_LOGIN_PASSWORD_SHORT}
        >
          <Input
            type="password"
            autoComplete="new-password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </Field>
        <FieldGroup label="Stufe">
          <RadioGroup label="Stufe" value={level} onChange={setLevel} options={LEVELS} />
        </FieldGroup>
        <FieldGroup label="Diese Agenten dürfen sich anmelden">
          <AgentChips agents={agents} selection={agentIds} onChange={setAgentIds} />
          {agents
            .filter(({ id }) => agentIds.includes(id) && !login?.agentIds.includes(id))
            .map((agent) => (
              <OtherEditorsLine key={agent.id} agent={agent} />
            ))}
        </FieldGroup>
        <details className="group">
          <summary className="flex w-fit list-none items-center gap-1 rounded-small text-ui text-text-2 hover:text-text [&::-webkit-details-marker]:hidden">
            <ChevronRightIcon aria-hidden className="size-3.5 transition-transform group-open:rotate-90" />
            Erweitert: Login-Adresse und weitere Domains
          </summary>
          <div className="mt-3 grid gap-4">
            <Field label="Login-Adresse">
              <Input
                spellCheck={false}
                autoComplete="off"
                autoCapitalize="none"
                placeholder="z. B. https://beispiel.de/login (nur https, auf der Domain)"
                value={loginUrl}
                onChange={(event) => setLoginUrl(event.target.value)}
              />
            </Field>
            <Field
              label="Weitere Domains"
              hint="Nur auf diesen Domains füllt Norvd das Passwort ein. Leitet die Seite woanders hin, bricht die Anmeldung ab."
            >
              <Textarea
                rows={1}
                spellCheck={false}
                autoCapitalize="none"
                placeholder="Weitere Domains der Anmeldeseite, z. B. anmeldung.example"
                value={extraHosts}
                onChange={(event) => setExtraHosts(event.target.value)}
              />
            </Field>
          </div>
        </details>
        <WebLoginRisk />
        {login && <LoginLog loginId={login.id} agents={agents} />}
      </form>
    </Dialog>
  );
}

interface AgentChipsProps {
  agents: readonly Agent[];
  selection: readonly string[];
  onChange: (agentIds: string[]) => void;
}

function AgentChips({ agents, selection, onChange }: AgentChipsProps) {
  // The chips are rebuilt only when the agents change, not at each key press in the dialog's other
  // fields.
  const chips = useMemo(
    () =>
      agents.map((agent) => ({
        id: agent.id,
        name: agent.name,
        icon: <AgentAvatar agent={agent} size="xs" status={false} />,
      })),
    [agents],
  );
  if (chips.length === 0) return <p className="text-ui text-text-3">Keine Agenten.</p>;
  return <ChoiceChips label="Agenten" chips={chips} selection={selection} onChange={onChange} />;
}

/** The latest sign-ins to the website. After an error the list is empty. */
function LoginLog({ loginId, agents }: { loginId: string; agents: readonly Agent[] }) {
  // The id is part of the key because each login has its own log.
  const { data } = useLoaded(`web login ${loginId}`, () => api.webLoginLog(loginId));
  const entries = data?.entries.slice(0, SHOWN_LOG_ENTRIES) ?? [];
  // This also covers the time before the log has loaded, so the heading appears only together with
  // entries.
  if (entries.length === 0) return null;
  return (
    <FieldGroup label="Letzte Anmeldungen">
      <ul className="grid gap-1 text-label text-text-2">
        {entries.map(({ id, result, agentId, time }) => (
          <li key={id} className="flex justify-between gap-3">
            <span className="min-w-0 truncate">
              {WEB_LOGIN_RESULT_LABELS[result]}
              {agentId && ` · ${agents.find((agent) => agent.id === agentId)?.name ?? 'Agent'}`}
            </span>
            <span className="flex-none text-text-3">{formatLoginTime(time)}</span>
          </li>
        ))}
      </ul>
    </FieldGroup>
  );
}
