import type { EnvVarInput } from '@norv/shared/api/apps';
import type { AppCommand, ConnectionEnvVar } from '@norv/shared/records/apps';

/** One row of the editor for environment variables. */
export interface EnvVariable {
  /** Identifies the row, because names change while typing and may be empty. */
  rowId: number;
  name: string;
  value: string;
  /** The id of a secret from the vault that is used as the value. */
  secretId: string | null;
  /** The value will be stored in the vault. */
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
 * Creates the rows for a command from a template. They use no stored secret until the person chooses one: the names come
 * from the command's author, who could ask for any key.
 */
export function commandVariables(command: AppCommand): EnvVariable[] {
  return command.env.map(({ value, ...variable }) => newVariable({ ...variable, value: value ?? '' }));
}

/** Creates the rows for a connection's stored variables. Secret values are never sent to the page. */
export function storedVariables(env: readonly ConnectionEnvVar[]): EnvVariable[] {
  return env.map(({ name, value, secretId, secret, required }) =>
    newVariable({ name, value: value ?? '', secretId, secret, required }),
  );
}

/** The variables for the request, without rows that have no name. */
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
