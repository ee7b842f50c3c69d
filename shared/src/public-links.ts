/**
 * The records and limits of public links, and the rules for their settings. The daemon and the settings page use the
 * same functions, so both accept the same values.
 */

import { parseUrl } from './host-names.ts';
import type { Timestamp } from './records/timestamp.ts';

/** The storage to which files are uploaded, and how long their links are valid. The secret key is in the vault. */
export interface PublicLinksConfig {
  /** `https://host[:port]` without a path. Plain `http` only on the daemon's own machine. */
  endpoint: string;
  region: string;
  bucket: string;
  /** The folder in the bucket in which the daemon creates and deletes objects. Ends with a slash. */
  prefix: string;
  /** Puts the bucket into the path of an address instead of its host name. */
  pathStyle: boolean;
  accessKeyId: string;
  minutes: number;
}

/** A change of the settings. Omitted fields stay unchanged, and an empty secret keeps the stored one. */
export type PublicLinksInput = Partial<PublicLinksConfig> & { secret?: string };

export type PublicLinksField = keyof PublicLinksConfig | 'secret';

export interface PublicLinksStatus {
  enabled: boolean;
  /** Whether every field is valid and a secret is stored. */
  configured: boolean;
  /** The configuration. For members, its `accessKeyId` is empty. */
  config: PublicLinksConfig;
  /** The last characters of the stored secret; null if there is none, and for members. */
  secretHint: string | null;
  /** Whether the current configuration has passed a test. The feature can only be switched on after that. */
  tested: boolean;
  lastTest: { ok: boolean; message: string; at: Timestamp } | null;
  warnings: string[];
  /** The number of uploaded objects that haven't been deleted yet. */
  active: number;
  /** The number of objects of the current configuration whose deletion has failed and will be tried again. */
  deleteErrors: number;
  lastDeleteError: string | null;
  /** The number of expired objects of an earlier configuration, which the current one can't delete. */
  stale: number;
}

export interface PublicLinksTestResult {
  ok: boolean;
  message: string;
  warnings: string[];
  status: PublicLinksStatus;
}

const PUBLIC_LINK_MINUTES_DEFAULT = 15;
export const PUBLIC_LINK_MINUTES_MIN = 1;
export const PUBLIC_LINK_MINUTES_MAX = 60;
export const PUBLIC_LINK_REGION_DEFAULT = 'us-east-1';
/** The maximum number of links per task, including expired ones. */
export const PUBLIC_LINKS_PER_TASK = 20;
/** The maximum number of objects that may wait for their deletion at the same time. */
export const PUBLIC_LINKS_ACTIVE_MAX = 100;

export const PUBLIC_LINKS_DEFAULTS: PublicLinksConfig = {
  endpoint: '',
  region: PUBLIC_LINK_REGION_DEFAULT,
  bucket: '',
  prefix: '',
  pathStyle: false,
  accessKeyId: '',
  minutes: PUBLIC_LINK_MINUTES_DEFAULT,
};

/** No address without a path is longer. */
const ENDPOINT_MAX = 300;
const LOOPBACK = ['localhost', '127.0.0.1'];

/** Returns the endpoint as scheme, host and port, or null if it isn't allowed. */
export function normalizeEndpoint(raw: string): string | null {
  const url = parseUrl(raw.trim(), ENDPOINT_MAX);
  if (!url) return null;
  const hasMore = url.username || url.password || url.search || url.hash || !/^\/?$/.test(url.pathname);
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK.includes(url.hostname));
  return hasMore || !isSafe ? null : `${url.protocol}//${url.host}`;
}

export function validBucket(name: string): boolean {
  return (
    /^[a-z0-9][a-z0-9.-]{1,61}[a-z0-9]$/.test(name) &&
    !/\.\.|\.-|-\./.test(name) &&
    !/^\d{1,3}(?:\.\d{1,3}){3}$/.test(name)
  );
}

const PREFIX_MAX = 200;

export function validPrefix(prefix: string): boolean {
  if (prefix.length > PREFIX_MAX || !prefix.endsWith('/')) return false;
  const segments = prefix.slice(0, -1).split('/');
  return segments.every((segment) => /^[A-Za-z0-9._-]+$/.test(segment) && !/^\.\.?$/.test(segment));
}

/**
 * Returns a German message for each invalid field, in the order in which they are reported. `secret` is the newly typed
 * secret or empty, and `secretSet` tells whether one is already stored. The values are not trimmed or changed before
 * the check.
 */
export function publicLinksErrors(
  config: PublicLinksConfig,
  secret: string,
  { secretSet }: { secretSet: boolean },
): Partial<Record<PublicLinksField, string>> {
  const { endpoint, region, bucket, prefix, accessKeyId, minutes, pathStyle } = config;
  const errors: Partial<Record<PublicLinksField, string>> = {};
  if (normalizeEndpoint(endpoint) === null) {
    errors.endpoint =
      'Endpoint: vollständige https-Adresse ohne Pfad, z. B. https://s3.example.com (http nur für localhost/127.0.0.1).';
  }
  if (!/^[a-z0-9-]{1,40}$/.test(region)) {
    errors.region = 'Region: nur Kleinbuchstaben, Ziffern und Bindestrich, z. B. eu-central-1 oder fsn1.';
  }
  if (!validBucket(bucket)) {
    errors.bucket =
      'Bucket: 3–63 Zeichen, Kleinbuchstaben, Ziffern, Punkt und Bindestrich, vorn und hinten Buchstabe oder Ziffer.';
  }
  if (!validPrefix(prefix)) {
    errors.prefix =
      'Ordner-Präfix: Pflicht, endet auf „/“, ohne führenden „/“ und ohne „..“, z. B. norvd/tmp/.';
  }
  if (!/^[A-Za-z0-9._+=-]{3,128}$/.test(accessKeyId)) {
    errors.accessKeyId = 'Access-Key-ID: 3–128 Zeichen ohne Leerzeichen und „/“.';
  }
  if (secret && !/^[\x21-\x7e]{8,256}$/.test(secret))
    errors.secret = 'Secret: 8–256 Zeichen ohne Leerzeichen.';
  else if (!secret && !secretSet) errors.secret = 'Secret fehlt.';
  if (!Number.isInteger(minutes) || minutes < PUBLIC_LINK_MINUTES_MIN || minutes > PUBLIC_LINK_MINUTES_MAX) {
    errors.minutes = `Gültigkeit: ganze Minuten von ${PUBLIC_LINK_MINUTES_MIN} bis ${PUBLIC_LINK_MINUTES_MAX}.`;
  }
  if (typeof pathStyle !== 'boolean') errors.pathStyle = 'Pfad-Stil: an oder aus.';
  return errors;
}

/** Describes the upload target in one short line with bucket, prefix and host. Empty without a bucket. */
export function publicLinksTarget({ endpoint, bucket, prefix }: PublicLinksConfig): string {
  if (!bucket) return '';
  const host = normalizeEndpoint(endpoint)?.replace(/^https?:\/\//, '') ?? endpoint;
  return `${bucket}/${prefix} · ${host}`;
}
