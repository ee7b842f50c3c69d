/**
 * Connects a viewer with the one document in its frame. Each load of a live page gets a new link with its own nonce.
 * The page reports itself with that nonce, and the first report binds the link. Any later load of the frame means that
 * it shows another document, so the link becomes permanently invalid.
 */

import type { LiveDataset } from '../records/live.ts';

export interface FrameLink {
  /** Identifies this load: its address and whether the page was loaded sealed. */
  readonly key: string;
  readonly nonce: string;
  /**
   * Whether the schema contained an app source when the frame got its address. Only then may the frame receive app
   * data.
   */
  readonly sealedAtLoad: boolean;
  state: 'waiting' | 'bound' | 'dead';
  /** Whether the daemon has confirmed that it delivered this load sealed. */
  confirmed: boolean;
}

export function newLink(key: string, nonce: string, sealedAtLoad: boolean): FrameLink {
  return { key, nonce, sealedAtLoad, state: 'waiting', confirmed: false };
}

/** Binds the link to the document that reports itself with the right nonce. Returns false for any other document. */
export function onReady(link: FrameLink, nonce: unknown): boolean {
  if (link.state !== 'waiting' || nonce !== link.nonce) return false;
  link.state = 'bound';
  return true;
}

/**
 * Handles a load of the frame. Returns true if the frame has left the bound document. Loads before the page's report
 * are ignored.
 */
export function onFrameLoad(link: FrameLink): boolean {
  if (link.state !== 'bound') return false;
  link.state = 'dead';
  return true;
}

/**
 * Stores the daemon's confirmation, unless the viewer has switched to another link in the meantime. Returns whether it
 * was stored.
 */
export function onConfirmed(link: FrameLink, current: FrameLink | null, ok: boolean): boolean {
  if (!ok || current !== link || link.state !== 'bound' || !link.sealedAtLoad) return false;
  link.confirmed = true;
  return true;
}

/** Whether messages may be exchanged with the frame. */
export function linkOpen(link: FrameLink): boolean {
  return link.state === 'bound';
}

/** Whether the frame may receive app data. `old` tells that it shows an earlier version of the page. */
export function appValuesAllowed(link: FrameLink, old: boolean): boolean {
  return link.state === 'bound' && link.sealedAtLoad && link.confirmed && !old;
}

export function isAppValue(dataset: Pick<LiveDataset, 'app' | 'bound' | 'origin'>): boolean {
  return dataset.app !== undefined || dataset.bound === true || dataset.origin === 'app';
}
