/** The company's time. `surroundings.mjs` shows it to Norvd, and explains the file with the changes. */

import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { inFolder } from './folder.ts';

export const CLOCK_FILE = inFolder('clock');
const UNITS_MS: Record<string, number> = { m: 60_000, h: 3_600_000, d: 86_400_000 };
const BERLIN = { timeZone: 'Europe/Berlin' };

if (!existsSync(CLOCK_FILE)) writeFileSync(CLOCK_FILE, '0 0\n');

const aheadMs = () => Number(readFileSync(CLOCK_FILE, 'utf8').trim().split('\n').at(-1)?.split(' ')[1]);

export const now = () => new Date(Date.now() + aheadMs());

export const shortTime = (time: string) =>
  new Date(time).toLocaleString('de-DE', {
    ...BERLIN,
    weekday: 'short',
    hour: '2-digit',
    minute: '2-digit',
  });

export const longTime = () =>
  now().toLocaleString('de-DE', { ...BERLIN, dateStyle: 'full', timeStyle: 'short' });

/** Sets the clock forward: by "+90m", "+3h" or "+2d", or to a time in Berlin such as "2027-01-05 08:00" or "08:00". */
export function setClock(to: string): void {
  const change = /^\+\d+[mhd]$/.test(to)
    ? Number.parseInt(to, 10) * (UNITS_MS[to.slice(-1)] ?? 0)
    : until(to);
  if (!(change >= 0)) throw new Error(`Die Uhr geht nur vorwärts, und ${to} ist vorbei oder keine Zeit.`);
  appendFileSync(CLOCK_FILE, `${Date.now()} ${aheadMs() + change}\n`);
}

function until(time: string): number {
  const berlinNow = now().toLocaleString('sv-SE', BERLIN).replace(' ', 'T');
  const today = time.length <= '08:00'.length;
  const wanted = today ? `${berlinNow.slice(0, 'YYYY-MM-DD'.length)}T${time}` : time.replace(' ', 'T');
  const ms = Date.parse(`${wanted}:00Z`) - Date.parse(`${berlinNow}Z`);
  return today && ms < 0 ? ms + (UNITS_MS.d ?? 0) : ms;
}
