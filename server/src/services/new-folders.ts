/**
 * Notes the folders of agents and projects that are being created. The file that makes such a folder an agent or a
 * project is written last. After a kill before that, the next start finds the note and removes the folder, which would
 * otherwise keep its name taken. After a kill later on, the next sync creates the record from the file.
 */

import { type Fields, fields, parseJson } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';

const PREFIX = 'new-folder:';

/** The top folder of the data folder in which a folder is created. */
type Area = 'agents' | 'projects';

/** Call before creating a folder. `values` are what its files don't hold. */
export function noteNewFolder(store: Store, area: Area, path: string, values: object = {}): void {
  store.writeSetting(keyOf(area, path), JSON.stringify(values));
}

/** Call when the folder has its record, or is gone again. */
export function endNewFolder(store: Store, area: Area, path: string): void {
  store.deleteSetting(keyOf(area, path));
}

/** The values of a folder whose creation was interrupted. Empty for all other folders. */
export function newFolderValues(store: Store, area: Area, path: string): Fields {
  return fields(parseJson(store.readSetting(keyOf(area, path))?.value));
}

/** The paths of the folders whose creation was interrupted. */
export function interruptedFolders(store: Store, area: Area): string[] {
  const prefix = keyOf(area, '');
  return store.heartbeatKeys(prefix).map((key) => key.slice(prefix.length));
}

function keyOf(area: Area, path: string): string {
  return `${PREFIX}${area}/${path}`;
}
