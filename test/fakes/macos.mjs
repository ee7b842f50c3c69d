/**
 * Preloaded on Linux with `NODE_OPTIONS=--import <this file>`: a daemon then offers its own machine to the native helper
 * as it does on a Mac, and the command line tool finds and operates a Mac's installation. Everything else keeps the real
 * platform, above all the file access.
 */
const real = process.platform;
const MAC_PARTS = /\b(addOwnMac|new LocalDevice|thisMachine)\b/;

Object.defineProperty(process, 'platform', {
  get: () => (MAC_PARTS.test(new Error().stack ?? '') ? 'darwin' : real),
});
