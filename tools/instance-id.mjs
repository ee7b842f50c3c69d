/**
 * Prints the id under which a daemon on a data folder finds its containers:
 *
 *   NORV_DEV=1 node tools/instance-id.mjs .data
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tsImport } from 'tsx/esm/api';

const { instanceId } = await tsImport('../server/src/services/computers/instance.ts', import.meta.url);
console.log(instanceId(process.argv[2] ?? process.env.NORV_DATA_DIR ?? join(homedir(), '.norv')));
