/**
 * Has to be the very first import of the process: other modules read the environment while they load. What this file
 * imports must not.
 */
import { migrateProcessEnv } from '#services/installation/legacy-env.ts';

migrateProcessEnv(process.env, (line) => console.log(`[norvd] ${line}`));
