import type { AppCommand, ConnectionEnvVar } from '@norv/shared/records/apps';
import type { SecretInfo } from '@norv/shared/records/vault';
import type { EnvVarInput } from '../../../client/api/apps.ts';

/** A row of the editor for a local server's environment. */
export interface EnvVariable {
  /** Identifies the row: names change while they are typed, and may be empty. */
  rowId: number;
  name: string;
  value: string;
  /** A secret of the vault in place of a value. */
  secretId: string | null;
  /** The value goes into the vault. */
  secret: boolean;
  required: boolean;
  description: string | null;
}

let lastRowId = 0;

export function newVariable(values: Partial<Omit<EnvVariable, 'rowId'>> = {}): EnvVariable {
  lastRowId += 1;
  return {
    rowId: lastRowId,
    name: '',
    value: '',
    secretId: null,
    secret: true,
    required: false,
    description: null,
    ...values,
  };
}

/**
 * The rows for a command that was found somewhere. A secret variable without a value takes the secret of the same name;
 * a value that came with the command is newer and stays.
 */
export function commandVariables(command: AppCommand, secrets: readonly SecretInfo[]): EnvVariable[] {
  return command.env.map(({ value, ...variable }) => {
    const known = variable.secret && !value ? secrets.find(({ key }) => key === variable.name) : undefined;
    return newVariable({ ...variable, value: value ?? '', secretId: known?.id ?? null });
  });
}

/** The rows for the variables that a connection has. Values of secret ones are never sent to the page. */
export function storedVariables(env: readonly ConnectionEnvVar[]): EnvVariable[] {
  return env.map(({ name, value, secretId, secret, required }) =>
    newVariable({ name, value: value ?? '', secretId, secret, required }),
  );
}

/** What is sent: rows without a name count for nothing. */
export function variablesInput(variables: readonly EnvVariable[]): EnvVarInput[] {
  return namedVariables(variables).map(({ name, value, secretId, secret, required }) => ({
    name: name.trim(),
    value: secretId ? null : value,
    secretId,
    secret,
    required,
  }));
}

export function namedVariables(variables: readonly EnvVariable[]): EnvVariable[] {
  return variables.filter(({ name }) => name.trim());
}

export function isVariableName(name: string): boolean {
  return /^[A-Za-z_]\w*$/.test(name.trim());
}

export function lacksValue({ required, secretId, value }: EnvVariable): boolean {
  return required && !secretId && !value.trim();
}
