/**
 * The link between a viewer and the one document in its frame. Every load of a live page gets a new link with a nonce
 * of its own. The page announces itself with that nonce, and the first time binds it. Any later load of the frame means
 * that another document is in it, so the link is dead for good.
 */

import type { LiveDataset } from '../records/live.ts';

export interface FrameLink {
  /** The address of this load and whether it was loaded sealed. */
  readonly key: string;
  readonly nonce: string;
  /** The schema had an app source when the frame got its address. Only then may app data reach it. */
  readonly sealedAtLoad: boolean;
  state: 'waiting' | 'bound' | 'dead';
  /** The daemon confirmed that it delivered this load sealed. */
  confirmed: boolean;
}

export function newLink(key: string, nonce: string, sealedAtLoad: boolean): FrameLink {
  return { key, nonce, sealedAtLoad, state: 'waiting', confirmed: false };
}

/** Binds the document that announces itself. Returns false, and changes nothing, for any other. */
export function onReady(link: FrameLink, nonce: unknown): boolean {
  if (link.state !== 'waiting' || nonce !== link.nonce) return false;
  link.state = 'bound';
  return true;
}

/** Returns true when the frame has left the bound document. Loads before the announcement don't count. */
export function onFrameLoad(link: FrameLink): boolean {
  if (link.state !== 'bound') return false;
  link.state = 'dead';
  return true;
}

/** Takes the daemon's answer, unless the viewer has moved on to the link `current` meanwhile. */
export function onConfirmed(link: FrameLink, current: FrameLink | null, ok: boolean): boolean {
  if (!ok || current !== link || link.state !== 'bound' || !link.sealedAtLoad) return false;
  link.confirmed = true;
  return true;
}

/** Messages go to the frame, and are taken from it, only while this holds. */
export function linkOpen(link: FrameLink): boolean {
  return link.state === 'bound';
}

/** `old`: the frame shows an earlier version of the page. */
export function appValuesAllowed(link: FrameLink, old: boolean): boolean {
  return link.state === 'bound' && link.sealedAtLoad && link.confirmed && !old;
}

export function isAppValue(dataset: Pick<LiveDataset, 'app' | 'bound' | 'origin'>): boolean {
  return dataset.app !== undefined || dataset.bound === true || dataset.origin === 'app';
}

/** The value as the frame may have it. */
export function frameValue(dataset: LiveDataset, allowed: boolean): unknown {
  return isAppValue(dataset) && !allowed ? null : dataset.value;
}
