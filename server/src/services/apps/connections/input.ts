/** Readers for the values that the routes pass on unread. Null counts as absent, and a wrong type answers 400. */
import { type Fields, isRecord } from '@norv/shared/json';
import { cut, trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { CatalogAppDef, CatalogOptionDef } from '../catalog/index.ts';
import { NAME_MAX } from './names.ts';
import type { SecretRef } from './rows.ts';

export const TEXT_MAX = 2000;

const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]{1,200}$/;
const HEADER_VALUE = /^[\t\x20-\x7e\x80-\xff]*$/;

/** An existing vault secret or a new value. A `secretId` of null asks to remove the bound one. */
export interface SecretInput {
  secretId: string | null | undefined;
  /** Undefined if it was blank. */
  value: string | undefined;
}

export function invalid(field: string): HttpError {
  return new HttpError(400, `${field} ungültig.`);
}

export function optionalText(value: unknown, field: string, max = Infinity): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string' || value.length > max) throw invalid(field);
  return value;
}

export function optionalRecord(value: unknown, field: string): Fields {
  if (value === undefined || value === null) return {};
  if (!isRecord(value)) throw invalid(field);
  return value;
}

/** The wished display name; empty if there is none. */
export function readName(value: unknown): string {
  return cut(optionalText(value, 'name')?.trim() ?? '', NAME_MAX).trimEnd();
}

/** The header in which an own server gets its token. */
export function readAuthHeader(value: unknown): { name: string; prefix: string } {
  const header = optionalRecord(value, 'authHeader');
  const name = optionalText(header.name, 'authHeader.name')?.trim() || 'Authorization';
  if (!HEADER_NAME.test(name)) throw invalid('authHeader.name');
  const prefix = optionalText(header.prefix, 'authHeader.prefix', TEXT_MAX) ?? 'Bearer ';
  if (!HEADER_VALUE.test(prefix)) throw invalid('authHeader.prefix');
  return { name, prefix };
}

/** The given values of the app's options. Other keys are dropped. */
export function readOptions(app: CatalogAppDef | null, value: unknown): Record<string, boolean | string> {
  const given = optionalRecord(value, 'options');
  return Object.fromEntries(
    (app?.options ?? [])
      .filter(({ id }) => Object.hasOwn(given, id) && given[id] !== null && given[id] !== undefined)
      .map((option) => [option.id, readOption(option, given[option.id])]),
  );
}

/** The entry of `secrets` under `key`, checked for the place to which `ref` sends it. Undefined without an entry. */
export function readSecret(
  secrets: Fields,
  key: string,
  ref: Pick<SecretRef, 'label' | 'location' | 'format'>,
): SecretInput | undefined {
  if (!Object.hasOwn(secrets, key)) return undefined;
  const entry = optionalRecord(secrets[key], `secrets.${key}`);
  const secretId = entry.secretId === null ? null : optionalText(entry.secretId, 'secretId', TEXT_MAX);
  const value = optionalText(entry.value, `secrets.${key}`);
  if (secretId || !value?.trim()) return { secretId, value: undefined };
  // The vault drops the line breaks that come along when a value is pasted.
  if (!ref.format && !canCarry(ref.location, trimTrailing(value, '\r\n'))) throw invalid(ref.label);
  return { secretId, value };
}

/** Whether a header, a variable or a query parameter can hold the text. */
export function canCarry(location: SecretRef['location'], text: string): boolean {
  return location === 'header' ? HEADER_VALUE.test(text) : !text.includes('\0');
}

function readOption(option: CatalogOptionDef, value: unknown): boolean | string {
  if (option.kind === 'toggle' && typeof value === 'boolean') return value;
  if (option.kind !== 'text' || typeof value !== 'string') throw invalid(`options.${option.id}`);
  if (value.length > TEXT_MAX || !canCarry(option.header ? 'header' : 'env', value.trim())) {
    throw invalid(option.label);
  }
  return value;
}
