/** The environment variables of own local servers. Plain ones are stored in the row, secret ones in the vault. */
import { isRecord } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { normalizeKey, type Vault } from '#services/vault/index.ts';
import { checkEnvName } from '../import/env-rules.ts';
import { canCarry, invalid, optionalText, TEXT_MAX } from './input.ts';
import type { ConnectionRow, SecretRef } from './rows.ts';
import { createSecret, exclusiveSecret } from './secrets.ts';

/** A variable from the editor, after its check. */
interface EnvInput {
  name: string;
  /** Empty without a value. For a secret variable it is the new value, and empty if a `secretId` is given. */
  value: string;
  secret: boolean;
  secretId: string | null;
  required: boolean;
}

/** The connection as it is before the change. `id` is null for a new one. */
type Previous = Pick<ConnectionRow, 'userId' | 'slug' | 'name' | 'secretRefs'> & { id: string | null };

const VARIABLES_MAX = 50;
const PLAIN_VALUE = { max: 4000, shown: '4000' };
const SECRET_VALUE = { max: 16_000, shown: '16 000' };
/** The most characters of a variable's name that a message quotes. Valid names are shorter. */
const QUOTED_NAME_MAX = 120;

/** Checks the whole list without writing anything. */
export function checkEnvVars(vault: Vault, list: unknown[], by: string): EnvInput[] {
  if (list.length > VARIABLES_MAX) throw new HttpError(400, `Höchstens ${VARIABLES_MAX} Variablen.`);
  const names = new Set<string>();
  return list.map((entry) => {
    const variable = readVariable(entry);
    const { name, value, secretId, required } = variable;
    if (names.has(name)) throw new HttpError(400, `${name} doppelt.`);
    names.add(name);
    if (secretId) vault.mustSee(secretId, by, `Secret für ${name} nicht gefunden`);
    if (required && !secretId && !value) throw new HttpError(400, `${name} fehlt.`);
    return variable;
  });
}

/** Stores the new secret values, and returns the plain variables and the references. Call it in a transaction. */
export function buildEnv(
  vault: Vault,
  variables: EnvInput[],
  previous: Previous,
): { env: Record<string, string>; secretRefs: SecretRef[] } {
  const chosen = variables.flatMap(({ secretId }) => secretId ?? []);
  const storeValue = ({ name, value }: EnvInput) => {
    const before = previous.secretRefs.find((ref) => ref.location === 'env' && ref.name === name);
    const secretId = before && exclusiveSecret(vault, previous.id, before, chosen);
    if (secretId) return vault.setValue(secretId, value).id;
    return createSecret(vault, previous, { key: name, label: name }, value);
  };
  const plain = variables.filter(({ secret, value }) => !secret && value);
  return {
    // Unlike an assignment, `fromEntries` keeps a variable that is named `__proto__`.
    env: Object.fromEntries(plain.map(({ name, value }) => [name, value])),
    secretRefs: variables
      .filter(({ secret }) => secret)
      .map((variable) => ({
        key: variable.name,
        label: variable.name,
        secretId: variable.value ? storeValue(variable) : variable.secretId,
        location: 'env',
        name: variable.name,
        optional: !variable.required,
      })),
  };
}

function readVariable(entry: unknown): EnvInput {
  if (!isRecord(entry)) throw new HttpError(400, 'Ungültige Variable.');
  const name = cut(optionalText(entry.name, 'env.name')?.trim() ?? '', QUOTED_NAME_MAX);
  checkEnvName(name);
  const given = entry.value ?? '';
  if (typeof given !== 'string') throw new HttpError(400, `${name}: Wert muss Text sein.`);
  const secretId = optionalText(entry.secretId, 'secretId', TEXT_MAX) || null;
  const secret = readFlag(entry.secret, 'secret') || secretId !== null;
  const value = secret && (secretId || !given.trim()) ? '' : given;

  // Throws if the name cannot become a key of the vault.
  if (secret && value) normalizeKey(name);
  const { max, shown } = secret ? SECRET_VALUE : PLAIN_VALUE;
  if (value.length > max) throw new HttpError(400, `${name}: Wert ist zu lang (max. ${shown} Zeichen).`);
  if (!canCarry('env', value)) throw invalid(`${name}: Wert`);
  return { name, value, secret, secretId, required: readFlag(entry.required, 'required') };
}

// A flag of another type is refused, because reading `secret: "true"` as false would store the value in the clear.
function readFlag(value: unknown, field: string): boolean {
  const flag = value ?? false;
  if (typeof flag !== 'boolean') throw invalid(field);
  return flag;
}
