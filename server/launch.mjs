/** Starts the built daemon, beside which `tools/build-daemon.mjs` lays this file as `main.mjs`. */
import { createRequire } from 'node:module';

// Importing Node's modules instead would load all that they offer, used or not.
const require = createRequire(import.meta.url);
const { existsSync, readFileSync } = require('node:fs');
const { compileFunction } = require('node:vm');

const script = require.resolve('./daemon.cjs');
const compiled = `${script}.compiled`;

// With `--enable-source-maps` errors name the lines of the sources, but only in what Node has loaded itself.
if (process.sourceMapsEnabled || !existsSync(compiled)) require(script);
else {
  // What another version of Node has compiled is passed over.
  const options = { filename: script, cachedData: readFileSync(compiled) };
  compileFunction(readFileSync(script, 'utf8'), ['require', '__filename'], options)(require, script);
}
