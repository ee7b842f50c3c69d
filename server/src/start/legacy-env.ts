/**
 * Renames legacy environment variables. This must be the first import of the process, because other modules read the
 * environment while they load. For the same reason, the modules imported here must not read it.
 */
import { migrateProcessEnv } from '#services/installation/legacy-env.ts';

migrateProcessEnv(process.env, (line) => console.log(`[norvd] ${line}`));
