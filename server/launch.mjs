/** Starts the built daemon. `tools/build-daemon.mjs` copies this file next to it, as `main.mjs`. */
const { createRequire } = process.getBuiltinModule('node:module');

// `import` would load everything that these modules export, and slow down the start.
const require = createRequire(import.meta.url);
const { existsSync, readFileSync } = require('node:fs');
const { Script } = require('node:vm');

const script = require.resolve('./daemon.cjs');
const compiled = `${script}.compiled`;

// Node applies source maps only to files that it loads itself, so the compiled code is not used with them.
if (process.sourceMapsEnabled || !existsSync(compiled)) require(script);
else {
  // Node ignores cached code that another version has compiled. The script is plain ASCII, and reading it as Latin-1
  // keeps it out of V8's heap.
  const options = { filename: script, cachedData: readFileSync(compiled) };
  new Script(readFileSync(script, 'latin1'), options).runInThisContext()(require, script);
}
