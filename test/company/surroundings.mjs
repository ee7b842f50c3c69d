/**
 * Loaded before a daemon, this gives it the surroundings of its company.
 *
 * - Requests by https reach only the company's own Google, at `COMPANY_GOOGLE`.
 * - The clock shows the company's time, and so do the files. `COMPANY_CLOCK` names a file with a line per change of the
 *   clock: the real time of the change, and by how many milliseconds the company has been ahead since then. Timers go
 *   on evenly, as they do when somebody sets a real clock.
 */
import fs from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import { syncBuiltinESMExports } from 'node:module';

const { COMPANY_GOOGLE, COMPANY_CLOCK = '' } = process.env;
const NOWHERE = 'http://127.0.0.1:4';
const REREAD_MS = 50;

const realNow = Date.now;
let readAt = 0;
/** @type {{ since: number, ahead: number }[]} */
let changes = [];

/** The changes of the clock, the latest first. */
function clockChanges() {
  if (realNow() - readAt > REREAD_MS) {
    readAt = realNow();
    const lines = fs.readFileSync(COMPANY_CLOCK, 'utf8').trim().split('\n');
    changes = lines.map((line) => {
      const [since = 0, ahead = 0] = line.split(' ').map(Number);
      return { since, ahead };
    });
    changes.reverse();
  }
  return changes;
}

/** @param {number} real */
const toCompany = (real) => real + (clockChanges().find(({ since }) => since <= real)?.ahead ?? 0);
/** @param {number} shown */
const toReal = (shown) =>
  shown - (clockChanges().find(({ since, ahead }) => since + ahead <= shown)?.ahead ?? 0);

Date.now = () => toCompany(realNow());
globalThis.Date = new Proxy(Date, {
  construct: (RealDate, values, target) =>
    Reflect.construct(RealDate, values.length ? values : [Date.now()], target),
});

/** @typedef {(...args: any[]) => any} Call */
const io = /** @type {Record<string, Call> & { promises: Record<string, Call> }} */ (
  /** @type {unknown} */ (fs)
);

/**
 * Replaces a function of `fs` in its three forms.
 * @param {string} name
 * @param {(args: any[]) => any[]} before Changes the arguments.
 * @param {(result: any) => any} after Changes the result.
 */
function replace(name, before, after) {
  const { [name]: slow, [`${name}Sync`]: sync } = io;
  const promised = io.promises[name];
  io[`${name}Sync`] = (...args) => after(sync?.(...before(args)));
  io[name] = (...args) => {
    const done = args.pop();
    slow?.(...before(args), (/** @type {unknown} */ error, /** @type {unknown} */ result) =>
      done(error, after(result)),
    );
  };
  if (promised) io.promises[name] = async (...args) => after(await promised(...before(args)));
}

/** @param {any} stats */
function statsInCompany(stats) {
  if (!stats) return stats;
  for (const name of ['atime', 'mtime', 'ctime', 'birthtime']) {
    const real = Number(stats[`${name}Ms`]);
    const shown = toCompany(real);
    stats[name] = new Date(shown);
    if (typeof stats[`${name}Ms`] === 'bigint') {
      stats[`${name}Ms`] = BigInt(Math.trunc(shown));
      stats[`${name}Ns`] += BigInt(Math.round(shown - real)) * 1_000_000n;
    } else stats[`${name}Ms`] = shown;
  }
  return stats;
}

/** @param {any[]} args */
const timesInReal = ([file, ...times]) => [
  file,
  ...times.map((time) => toReal(time instanceof Date ? time.getTime() : Number(time) * 1000) / 1000),
];

for (const name of ['stat', 'lstat', 'fstat']) replace(name, (args) => args, statsInCompany);
for (const name of ['utimes', 'lutimes', 'futimes']) replace(name, timesInReal, (result) => result);

/**
 * The address to which a request really goes.
 * @param {URL | string} address
 */
function reachable(address) {
  const url = new URL(address);
  if (url.protocol !== 'https:' && ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)) return url;
  const isGoogle = /(^|\.)(google|googleapis)\.com$/.test(url.hostname);
  return new URL(url.pathname + url.search, isGoogle ? COMPANY_GOOGLE : NOWHERE);
}

const realFetch = globalThis.fetch;
globalThis.fetch = (target, options) =>
  realFetch(target instanceof Request ? target : reachable(target), options);
https.request = /** @type {any} */ (
  (/** @type {URL | string} */ address, /** @type {any} */ { lookup: _lookup, ...options }) =>
    http.request(reachable(address), options)
);
syncBuiltinESMExports();
