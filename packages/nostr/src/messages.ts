/** The payloads that a daemon and its devices exchange. A field without a value is left out. */
import { isRecord } from '@norv/shared/json';
import type { Device } from '@norv/shared/records/devices';

export const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const;
export type Method = (typeof METHODS)[number];

/** The largest body or file, in either direction. */
export const CONTENT_MAX_BYTES = 12 * 1024 * 1024;
export const CONTENT_TOO_LARGE = 'Zu groß für die Unterwegs-Verbindung (max. 12 MB)';

/** The headers that an upload may contain. */
export const RAW_HEADERS = ['x-filename', 'x-voice-memo', 'x-duration-ms'] as const;

export interface RawBody {
  contentType: string;
  b64: string;
  headers?: Partial<Record<(typeof RAW_HEADERS)[number], string>>;
}

/** A call of the daemon's JSON interface. */
export interface NostrRequest {
  id: string;
  method: Method;
  /** Begins with "/api/" and may have a query. */
  path: string;
  body?: unknown;
  /** The bytes of an attachment, instead of a body. */
  raw?: RawBody;
}

interface FileBody {
  contentType: string;
  b64: string;
  /** Headers that have to be set as well when the file is served to a page. */
  headers?: Record<string, string>;
}

/** The answer to a request or to a pair message. It has either a body or a file. */
export interface NostrResponse {
  id: string;
  status: number;
  body?: unknown;
  file?: FileBody;
}

/** Live events, filtered for the person of the receiving device. */
export interface EventBatch {
  /** An id that changes with each start of the daemon. */
  boot: string;
  events: { seq: number; event: unknown }[];
}

/** The daemon's answer to a hello. */
export interface HelloAnswer {
  version: string;
  boot: string;
  /** The number of the latest event. */
  seq: number;
}

export interface PairMessage {
  id: string;
  /** Empty when the device pairs by code. */
  secret: string;
  code?: string;
  deviceName: string;
  platform: string;
  pushToken: string | null;
  /** The key with which the device will talk to the daemon from then on. */
  pubkey: string;
}

/** The body of the answer to a pair message that succeeded. */
export interface Paired {
  token: string;
  device: Device;
}

export function isResponse(payload: unknown): payload is NostrResponse {
  return isRecord(payload) && typeof payload.id === 'string' && typeof payload.status === 'number';
}
