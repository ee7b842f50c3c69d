/*
 * Checks an edited list of environment variables before it is saved. `envProblem` returns the
 * first reason that blocks saving, `envWarning` a hint about plain values whose names look like
 * credentials. Both look only at the rows that `namedVariables` returns.
 */
import { type EnvVariable, isVariableName, lacksValue, namedVariables } from '../connect/env-variables.ts';

/** Names that usually stand for a credential. */
const SECRET_NAME_PATTERN =
  /KEY|TOKEN|SECRET|PASSWORD|PASSWD|PASS|AUTH|CREDENTIAL|PRIVATE|SESSION|COOKIE|BEARER|WEBHOOK|(?:^|_)(?:PAT|DSN)$/i;

/** The reason why the edited list can't be saved, or null. */
export function envProblem(edited: readonly EnvVariable[], saved: readonly EnvVariable[]): string | null {
  const variables = namedVariables(edited);
  const names = variables.map(({ name }) => name.trim());
  if (!names.every(isVariableName)) return 'Name nur aus Buchstaben, Ziffern und _.';
  // Names are compared trimmed but with their case: `A` and `A ` collide, `A` and `a` don't.
  if (new Set(names).size < names.length) return 'Ein Name kommt doppelt vor.';
  const missing = variables.find((variable) => variable.secret && lacksValue(variable));
  if (missing) return `${missing.name} braucht einen Wert.`;

  // The row ID finds a secret that was renamed, the name one whose row was removed and added
  // again.
  const wasSecret = ({ rowId, name }: EnvVariable) =>
    saved.some((old) => old.secret && (old.rowId === rowId || old.name === name.trim()));
  const revealed = variables.find((variable) => !variable.secret && !variable.value && wasSecret(variable));
  return revealed
    ? `${revealed.name}: Der geheime Wert kommt nicht zurück — gib ihn als Klartext neu ein.`
    : null;
}

/** A warning about variables that look like credentials but would be stored unencrypted. */
export function envWarning(edited: readonly EnvVariable[]): string | null {
  // `MY_PAT` matches, `PATH` doesn't, because `PAT` must be the last part of the name.
  const names = namedVariables(edited)
    .filter(({ name, value, secret }) => !secret && value && SECRET_NAME_PATTERN.test(name.trim()))
    .map(({ name }) => name);
  if (names.length === 0) return null;
  return `${names.join(', ')} ${names.length === 1 ? 'sieht' : 'sehen'} nach einem Zugang aus — mit dem Schloss als geheim speichern, dann liegt der Wert verschlüsselt im Tresor.`;
}
