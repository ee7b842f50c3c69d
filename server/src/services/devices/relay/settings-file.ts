/** The settings file of the relay, which rereads the file by itself when it changes. */

import { chmodSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fields } from '@norv/shared/json';
import { parse, stringify } from 'yaml';
import { replaceFile } from '#base/files/durable-file.ts';
import { guardFileWrite } from '#db/outage.ts';
import { readText } from '#db/text-files.ts';

const FILE = 'settings.yaml';

interface RelayFacts {
  /** The path of the template, whose other entries stay as they are. */
  template: string;
  /** The comment in the first line. */
  heading: string;
  /** The address by which the relay knows itself; undefined leaves that of the template. */
  url: string | undefined;
  /** The daemon's public key, from which devices learn it. */
  pubkey: string;
  /** The only keys that may publish. */
  keys: readonly string[];
}

/** The text of a settings file. Throws when the template can't be read. */
export function relaySettings({ template, heading, url, pubkey, keys }: RelayFacts): string {
  const settings = fields(parse(readFileSync(template, 'utf8')));
  const limits = fields(settings.limits);
  const event = fields(limits.event);
  const info = { ...fields(settings.info), ...(url !== undefined && { relay_url: url }), pubkey };
  const ofEvents = {
    ...event,
    pubkey: { ...fields(event.pubkey), whitelist: [...keys] },
    whitelists: { ...fields(event.whitelists), pubkeys: [...keys] },
  };
  return `${heading}\n${stringify({ ...settings, info, limits: { ...limits, event: ofEvents } })}`;
}

/** The present text; empty when there is no file. */
export function readSettings(folder: string): string {
  return readText(join(folder, FILE));
}

/**
 * Replaces the file as a whole: the relay would admit everybody if it read half a file. It runs as another user, so all
 * may read the file.
 */
export function replaceSettings(folder: string, text: string, temporaryName: string): void {
  guardFileWrite(() => {
    if (mkdirSync(folder, { recursive: true })) chmodSync(folder, 0o755);
    replaceFile(join(folder, FILE), join(folder, temporaryName), text, { mode: 0o644 });
  });
}
