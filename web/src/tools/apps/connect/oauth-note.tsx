/*
 * Tells the person what the sign-in will do and, where needed, collects the id and secret of their
 * own OAuth app. If the provider requires such an app, the fields are always shown; otherwise a
 * link button toggles `usesOwnClient`. All input lives in the parent's form.
 */
import type { CatalogApp } from '@norv/shared/records/apps';
import { Button } from '../../../ui/controls/button.tsx';
import { KeyRoundIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { OAuthClientFields } from '../sign-in/oauth-client-fields.tsx';
import { needsOwnClient } from './form.ts';
import type { KindViewProps } from './url-view.tsx';

export interface OAuthNoteProps extends KindViewProps {
  app: CatalogApp | undefined;
  target: string;
  noSecret: boolean;
}

/** Explains the sign-in, and has the fields for the person's own OAuth app. */
export function OAuthNote({ app, form, onChange, target, noSecret }: OAuthNoteProps) {
  // False for a custom server. If true, `initialForm` has already set `usesOwnClient`, and the
  // toggle is left out so that it can't be switched off here.
  const isRequired = needsOwnClient(app);
  // Hiding the fields keeps their text in `form.client`, but `connectionRequest` sends it only
  // while `usesOwnClient` is set.
  return (
    <>
      <Alert icon={<KeyRoundIcon aria-hidden />}>
        {isRequired
          ? `${target} erlaubt keine automatische Registrierung. Leg einmal eine eigene OAuth-App an, dann meldest du dich an. `
          : `Es öffnet sich ein Fenster von ${target}. Nach der Anmeldung bekommt Norvd ein Token und bewahrt es im Tresor auf. `}
        Agenten sehen es nie.
      </Alert>
      {!isRequired && (
        <Button
          variant="link"
          className="self-start"
          aria-expanded={form.usesOwnClient}
          onClick={() => onChange({ usesOwnClient: !form.usesOwnClient })}
        >
          {form.usesOwnClient ? 'Ohne eigene OAuth-App' : 'Eigene OAuth-App verwenden…'}
        </Button>
      )}
      {(isRequired || form.usesOwnClient) && (
        <OAuthClientFields
          app={app}
          value={form.client}
          onChange={(client) => onChange({ client })}
          noSecret={noSecret}
        />
      )}
    </>
  );
}
