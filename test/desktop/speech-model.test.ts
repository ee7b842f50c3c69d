/** The speech model is fetched, checked and repacked with the archiver that Macs and PCs have. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ensureModel, modelBytes } from '../../desktop/src/quick-call/model.ts';
import { hasPrograms } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';

/** Starts a server with a tiny archive that has the structure of a speech model. */
async function startPublisher(folder: string) {
  mkdirSync(join(folder, 'vosk-model-small-de-0.15/am'), { recursive: true });
  writeFileSync(join(folder, 'vosk-model-small-de-0.15/am/final.mdl'), 'model');
  // With `-a`, the suffix of the file name decides the format, here ZIP. `cwd` keeps the path of
  // the folder out of the archive.
  execFileSync('bsdtar', ['-acf', 'model.zip', 'vosk-model-small-de-0.15'], { cwd: folder });
  const archive = readFileSync(join(folder, 'model.zip'));
  const publisher = {
    archive,
    requests: 0,
    url: '',
    sha256: createHash('sha256').update(archive).digest('hex'),
  };
  const server = createServer((_request, response) => {
    publisher.requests++;
    // Reads the field at each request, so a test can exchange the bytes while `sha256` stays that
    // of the original archive.
    response.end(publisher.archive);
  });
  // Port 0 lets the system choose a free one, which is read from `address()` below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // `close` only stops new connections. Those that are kept alive have to be ended as well.
  onTestFinished(() => void server.close().closeAllConnections());
  publisher.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model.zip`;
  return publisher;
}

test.runIf(hasPrograms('bsdtar'))('a model is repacked once, and refused with a wrong checksum', async () => {
  const folder = scratchFolder('norv-model-');
  mkdirSync(join(folder, 'bin'));
  // A link named `tar` at the front of `PATH` makes every call of `tar` run bsdtar, also where the
  // system's own `tar` is another program.
  symlinkSync(execFileSync('which', ['bsdtar'], { encoding: 'utf8' }).trim(), join(folder, 'bin/tar'));
  vi.stubEnv('PATH', `${join(folder, 'bin')}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cache = join(folder, 'vosk');
  const publisher = await startPublisher(folder);

  const { archive } = publisher;
  // `Buffer.from` copies, so the original stays intact. Only the first byte of the copy changes: a
  // ZIP file starts with "P", now there is a zero.
  publisher.archive = Buffer.from(archive).fill(0, 0, 1);
  await expect(ensureModel(cache, publisher)).rejects.toThrow('nicht die erwartete Prüfsumme');
  // A refused download leaves nothing behind in the cache.
  expect(readdirSync(cache)).toEqual([]);

  publisher.archive = archive;
  const [first, second] = await Promise.all([modelBytes(cache, publisher), modelBytes(cache, publisher)]);
  expect(first).toEqual(second);
  // One request was for the refused archive and one for both parallel calls together, which
  // therefore share a download.
  expect(publisher.requests).toBe(2);
  const listed = execFileSync('tar', ['-tzf', join(cache, 'model.tar.gz')], { encoding: 'utf8' });
  // The top folder has been renamed to `model`, and the rest of the structure is kept.
  expect(listed.split('\n').filter(Boolean)).toEqual(['model/', 'model/am/', 'model/am/final.mdl']);
  // Without a source, the bytes can only come from the cache. The count stays at 2, and the
  // downloaded ZIP file is not kept beside the repacked one.
  await modelBytes(cache);
  expect([publisher.requests, readdirSync(cache)]).toEqual([2, ['model.tar.gz']]);
  // As long as the sources contain no address for the model, nothing is requested.
  await expect(ensureModel(join(folder, 'other'))).rejects.toThrow('noch keine Adresse');
  // The refusal comes before the cache folder is created.
  expect(existsSync(join(folder, 'other'))).toBe(false);
});
