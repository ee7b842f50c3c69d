/*
 * Shows the redirect address to register with a provider and takes the client id and secret that
 * the provider gives in return. The address is loaded from the API, while the typed values belong
 * to the parent and go back through `onChange`. A warning appears when the address is of a kind
 * that most providers refuse.
 */
import type { CatalogApp } from '@norv/shared/records/apps';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Field, FieldGroup, Input } from '../../../ui/controls/field.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { CopyButton } from '../../../widgets/copy-button.tsx';
import { useMachineName } from '../../../widgets/records/machine-name.ts';
import type { OAuthClientEntry } from '../connect/form.ts';
import { OutsideLink } from '../outside-link.tsx';

/**
 * The host must be followed by a colon or slash, so http with localhost:8080 matches, but a longer
 * host name that merely begins with "localhost" doesn't.
 */
const LOOPBACK = /^http:\/\/(?:127\.0\.0\.1|localhost|\[::1\])[:/]/;

export interface OAuthClientFieldsProps {
  app?: CatalogApp | undefined;
  /**
   * Each edit passes on a whole new entry with one field replaced, so the parent must hand the
   * latest value back or the other field's text is lost.
   */
  value: OAuthClientEntry;
  onChange: (value: OAuthClientEntry) => void;
  /** Only the owner may set a client secret. */
  noSecret?: boolean;
}

/** Fields for an OAuth app that the person has registered with the provider. */
export function OAuthClientFields({ app, value, onChange, noSecret }: OAuthClientFieldsProps) {
  const machine = useMachineName();
  // Empty until the address has loaded, and also if loading fails. The field then shows "…"
  // without a copy button.
  const { redirectUri = '' } = useLoaded('redirect', api.oauthRedirect).data ?? {};

  const { clientHint, clientHelp } = app?.oauth ?? {};
  // The check for an empty string keeps the warning from flashing up during loading. Any https
  // address passes, and so does plain http on this machine; plain http with a host such as
  // mac.local triggers the warning.
  const isRefusedByMost =
    redirectUri !== '' && !redirectUri.startsWith('https:') && !LOOPBACK.test(redirectUri);
  return (
    <div className="grid gap-3">
      {(clientHint || clientHelp) && (
        <p className="text-label text-pretty text-text-2">
          {clientHint} <OutsideLink href={clientHelp}>Anleitung</OutsideLink>
        </p>
      )}
      <FieldGroup label="Redirect-URI">
        <div className="flex min-w-0 items-center gap-1">
          <code className="min-w-0 truncate font-mono text-label" title={redirectUri || undefined}>
            {redirectUri || '…'}
          </code>
          {redirectUri && <CopyButton text={redirectUri} />}
        </div>
      </FieldGroup>
      {isRefusedByMost && (
        <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
          Die meisten Anbieter erlauben http nur für 127.0.0.1/localhost. Öffne Norvd dafür direkt am{' '}
          {machine} oder über https (<code className="font-mono">tailscale serve</code>).
        </Alert>
      )}
      <div className="grid gap-3 sm:grid-cols-2">
        <Field label="Client-ID">
          <Input
            code
            autoComplete="off"
            spellCheck={false}
            value={value.clientId}
            onChange={(event) => onChange({ ...value, clientId: event.target.value })}
          />
        </Field>
        {!noSecret && (
          <Field label="Client-Secret">
            <Input
              type="password"
              code
              autoComplete="new-password"
              placeholder="falls vorhanden"
              value={value.clientSecret}
              onChange={(event) => onChange({ ...value, clientSecret: event.target.value })}
            />
          </Field>
        )}
      </div>
      {noSecret && (
        <p className="text-label text-text-3">Eine OAuth-App mit Client-Secret richtet der Besitzer ein.</p>
      )}
    </div>
  );
}
