/** Starts the built daemon. `tools/build-daemon.mjs` copies this file next to it, as `main.mjs`. */
import { createRequire } from 'node:module';

// `import` would load everything that these modules export, and slow down the start.
const require = createRequire(import.meta.url);
const { existsSync, readFileSync } = require('node:fs');
const { compileFunction } = require('node:vm');

const script = require.resolve('./daemon.cjs');
const compiled = `${script}.compiled`;

// Node applies source maps only to files that it loads itself, so the compiled code is not used with them.
if (process.sourceMapsEnabled || !existsSync(compiled)) require(script);
else {
  // Node ignores cached code that another version has compiled.
  const options = { filename: script, cachedData: readFileSync(compiled) };
  compileFunction(readFileSync(script, 'utf8'), ['require', '__filename'], options)(require, script);
}
