/**
 * Loaded before a daemon, this sets its wall clock: the file in `CLOCK_FILE` holds how many milliseconds it is ahead.
 * Timers and the system's uptime go on evenly, as they do when somebody sets a real one.
 */
import { readFileSync } from 'node:fs';

const file = process.env.CLOCK_FILE ?? '';
const realNow = Date.now;
const now = () => realNow() + Number(readFileSync(file, 'utf8'));

Date.now = now;
globalThis.Date = new Proxy(Date, {
  construct: (RealDate, values, target) =>
    Reflect.construct(RealDate, values.length ? values : [now()], target),
});
