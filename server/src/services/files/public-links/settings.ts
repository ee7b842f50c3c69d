/** The stored settings with the secret in the vault, and the values that identify a configuration. */

import { fields, parseJson } from '@norv/shared/json';
import {
  normalizeEndpoint,
  PUBLIC_LINKS_DEFAULTS,
  type PublicLinksConfig,
  type PublicLinksStatus,
  publicLinksErrors,
} from '@norv/shared/public-links';
import { sha256Hex } from '#base/sha256.ts';
import type { Engine } from '#engine/index.ts';
import type { S3Target } from './s3/calls.ts';

export interface StoredSettings extends Pick<PublicLinksStatus, 'enabled' | 'lastTest' | 'warnings'> {
  config: PublicLinksConfig;
  /** The check value of the configuration when it last passed the test. */
  testedHash: string | null;
}

/** The configuration with which an object is uploaded and deleted. */
export interface LinkTarget extends S3Target {
  config: PublicLinksConfig;
  fingerprint: string;
  checkValue: string;
}

type SettingsEngine = Pick<Engine, 'store' | 'vault'>;

const SETTINGS_KEY = 'public-links:settings';
const PUBLIC_LINKS_SECRET_TARGET = 'public-links';
const PUBLIC_LINKS_SECRET_KEY = 'NORV_PUBLIC_LINKS_SECRET';
const SECRET_NAME = 'S3-Secret (öffentliche Links)';
const HASH_LENGTH = 32;

export function readSettings({ store }: Pick<Engine, 'store'>): StoredSettings {
  const stored = fields(parseJson(store.readSetting(SETTINGS_KEY)?.value));
  const known = Object.entries(PUBLIC_LINKS_DEFAULTS).map(([name, value]) => [
    name,
    typeof stored[name] === typeof value ? stored[name] : value,
  ]);
  return {
    config: Object.fromEntries(known),
    enabled: stored.enabled === true,
    testedHash: typeof stored.testedHash === 'string' ? stored.testedHash : null,
    lastTest: (stored.lastTest as StoredSettings['lastTest']) ?? null,
    warnings: [stored.warnings].flat().filter((warning) => typeof warning === 'string'),
  };
}

/** Changes some settings and keeps the others. */
export function changeSettings(engine: Pick<Engine, 'store'>, change: Partial<StoredSettings>): void {
  const { config, ...others } = { ...readSettings(engine), ...change };
  engine.store.writeSetting(SETTINGS_KEY, JSON.stringify({ ...config, ...others }));
}

/** The vault's entry for the secret, without its value. Does not write to the vault's access log. */
export function boundSecret({ vault }: Pick<Engine, 'vault'>) {
  const target = { type: 'system', id: PUBLIC_LINKS_SECRET_TARGET } as const;
  const binding = vault.binding(target, `env.${PUBLIC_LINKS_SECRET_KEY}`);
  return binding && vault.get(binding.secretId);
}

/** Stores a new value of the secret under its existing id. */
export function storeSecret({ vault }: Pick<Engine, 'vault'>, value: string): void {
  vault.setSystem(PUBLIC_LINKS_SECRET_TARGET, PUBLIC_LINKS_SECRET_KEY, value, SECRET_NAME);
}

/**
 * Identifies the place of uploaded objects, and the key to it. Null if the configuration is not complete. A new value of
 * the secret does not change the fingerprint, so open links can still be deleted after it was rotated.
 */
export function fingerprintOf(engine: Pick<Engine, 'vault'>, config: PublicLinksConfig): string | null {
  const secret = boundSecret(engine);
  const errors = publicLinksErrors(config, '', { secretSet: secret !== null });
  if (!secret || Object.keys(errors).length > 0) return null;
  return shortHash(JSON.stringify([...placeOf(config), secret.id]));
}

/** Identifies a configuration together with the value of its secret, because a new value needs a new test. */
function checkValueOf(engine: Pick<Engine, 'vault'>, config: PublicLinksConfig): string | null {
  const fingerprint = fingerprintOf(engine, config);
  return fingerprint && shortHash(`${fingerprint}:${boundSecret(engine)?.version}`);
}

export function isTested(
  engine: Pick<Engine, 'vault'>,
  { config, testedHash }: Pick<StoredSettings, 'config' | 'testedHash'>,
): boolean {
  return testedHash !== null && testedHash === checkValueOf(engine, config);
}

/** Whether the stored configuration is still the one of the target, with the same secret. */
export function isCurrent(engine: SettingsEngine, target: LinkTarget): boolean {
  return checkValueOf(engine, readSettings(engine).config) === target.checkValue;
}

/** All fields that identify the place and the key. The validity of links is not among them. */
export function placeOf(config: PublicLinksConfig): unknown[] {
  const { endpoint, region, bucket, prefix, pathStyle, accessKeyId } = config;
  return [normalizeEndpoint(endpoint) ?? endpoint, region, bucket, prefix, pathStyle, accessKeyId];
}

/** Decrypts the secret, which the vault records. Call it only right before a request to the bucket. */
export function resolveTarget(engine: Pick<Engine, 'vault'>, config: PublicLinksConfig): LinkTarget | null {
  const fingerprint = fingerprintOf(engine, config);
  const checkValue = checkValueOf(engine, config);
  if (!fingerprint || !checkValue) return null;
  const secret = engine.vault.systemResolve(PUBLIC_LINKS_SECRET_TARGET, PUBLIC_LINKS_SECRET_KEY, {
    actorType: 'system',
  });
  const { accessKeyId, region } = config;
  return secret ? { config, fingerprint, checkValue, credentials: { accessKeyId, secret, region } } : null;
}

function shortHash(text: string): string {
  return sha256Hex(text).slice(0, HASH_LENGTH);
}
