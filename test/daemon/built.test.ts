/*
 * Starts the built daemon with a small module preloaded that wraps `vm.Script` and logs whether V8
 * turned down the cached code. The module travels as a data URL, so it needs no file. The request
 * for a pairing code makes the daemon draw a QR code.
 */
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

/** Preloaded into the daemon. Reports whether V8 has accepted the compiled code of the build. */
const CACHE_REPORTER = `
  import vm from 'node:vm';
  vm.Script = class extends vm.Script {
    constructor(...args) {
      super(...args);
      console.log('compiled anew:', this.cachedDataRejected);
    }
  };`;

test('the daemon starts from its compiled code, and finds the packages that it loads later', async () => {
  const reporter = `data:text/javascript,${encodeURIComponent(CACHE_REPORTER)}`;
  const daemon = await startDaemon({ args: ['--import', reporter, process.env.TEST_DAEMON ?? ''] });
  const directUrl = 'http://norvd.example';
  const { body } = await daemon.api<PairingCode>('POST', '/api/devices/pairing-code', { directUrl });
  expect(body.qrSvg).toContain('<svg');
  // V8 sets the flag only if cached data was passed in. The word "false" thus proves both that
  // there was a cache and that it was accepted.
  await expect.poll(daemon.log).toContain('compiled anew: false');
});
