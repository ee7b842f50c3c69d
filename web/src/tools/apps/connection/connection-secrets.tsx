/*
 * Renders one small form for each secret of a connection, in which a person types a replacement
 * for the stored value. Typed text is held by secret key until it is submitted. A submit sends it
 * through `act`, which shows errors and loads the connection again, and then checks the connection
 * with the new value. The stored value is not displayed, only the name of the secret and a hint.
 */
import type { Connection } from '@norv/shared/records/apps';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Input } from '../../../ui/controls/field.tsx';
import { KeyRoundIcon } from '../../../ui/icons.ts';
import type { ConnectionActions } from './use-actions.ts';

export interface ConnectionSecretsProps {
  connection: Connection;
  act: ConnectionActions['act'];
}

/** Fields to replace the tokens of a connection. */
export function ConnectionSecrets({ connection, act }: ConnectionSecretsProps) {
  // Unsaved text by secret key. A key is missing until its field is first edited, so readers fall
  // back to an empty string.
  const [values, setValues] = useState<Record<string, string>>({});

  // Two calls of `act` in a row: the check starts only after the value was saved. `act` reports a
  // failure as false and doesn't reject, so the form can ignore the promise.
  async function set(key: string, value: string): Promise<void> {
    const isSaved = await act(
      () => api.updateConnection(connection.id, { secrets: { [key]: { value } } }),
      'Neuer Wert gespeichert — die Verbindung baut sich beim nächsten Aufruf neu auf.',
    );
    // Keep another value that was typed meanwhile.
    if (!isSaved) return;
    // If `abc` was sent and the field now holds `abcd`, the same map is returned and the text
    // stays. If it still holds `abc`, the field is emptied.
    setValues((now) => (now[key] === value ? { ...now, [key]: '' } : now));
    // The last check concerned the old value.
    await act(() => api.checkConnection(connection.id));
  }

  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Zugang</h3>
      {connection.secrets.map(({ key, label, secretId, secretName, hint, optional }) => {
        const value = values[key] ?? '';
        return (
          <form
            key={key}
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load the page again.
              event.preventDefault();
              // The trimmed text serves only for this test, the value is sent as typed.
              if (value.trim()) void set(key, value);
            }}
            className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-card border border-line p-3"
          >
            <KeyRoundIcon aria-hidden />
            <span className="grid min-w-0 flex-[1_1_10rem]">
              <span className="text-ui wrap-anywhere">{label}</span>
              <span className="text-label wrap-anywhere text-text-3">
                {secretId ? (
                  <code className="font-mono">
                    {secretName} ({hint})
                  </code>
                ) : optional ? (
                  'kein Token (optional)'
                ) : (
                  'fehlt'
                )}
              </span>
            </span>
            <span className="flex flex-[1_1_14rem] gap-2">
              <Input
                type="password"
                code
                aria-label={`Neuer Wert für ${label}`}
                autoComplete="new-password"
                spellCheck={false}
                placeholder="neuer Wert"
                value={value}
                onChange={(event) => setValues((now) => ({ ...now, [key]: event.target.value }))}
              />
              <Button type="submit" disabled={!value.trim()}>
                Setzen
              </Button>
            </span>
          </form>
        );
      })}
    </section>
  );
}
