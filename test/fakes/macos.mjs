/**
 * Preloaded into a daemon on Linux, so that it offers its own machine to the native helper as it does on a Mac:
 * `NODE_OPTIONS=--import <this file>`. Everything else keeps the real platform, above all the file access.
 */
const real = process.platform;
const MAC_PARTS = /\b(addOwnMac|new LocalDevice)\b/;

Object.defineProperty(process, 'platform', {
  get: () => (MAC_PARTS.test(new Error().stack ?? '') ? 'darwin' : real),
});
