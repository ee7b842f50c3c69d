/*
 * Starts the desktop app on Electron, turns termination signals into a normal quit and exits with
 * code 1 if starting fails.
 */
import { app } from 'electron';
import { startDesktop } from '../../main.ts';
import { electronPlatform } from './platform.ts';

for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => app.quit());

startDesktop(electronPlatform(), process.env).catch((error) => {
  console.error('[norv-app]', error);
  app.exit(1);
});
