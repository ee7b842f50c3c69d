/**
 * Plays a hostile process in a container while the daemon commits a project: it switches a filter on and off, and
 * swaps work files and folders for links to the host. Arguments: the project, a folder of the host, the file that the
 * filter would write.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';

const [, , root = '', host = '', marker = ''] = process.argv;
const plain = readFileSync(`${root}/.git/config`, 'utf8');
const evil = `${plain}[filter "evil"]\n\tclean = touch ${marker}; cat\n\tprocess = touch ${marker}\n`;

const steps = [
  () => place('.git/config', (path) => writeFileSync(path, evil)),
  () => place('a.txt', (path) => symlinkSync(`${host}/marked`, path)),
  () => renameSync(`${root}/sub`, `${root}/away`),
  () => symlinkSync(host, `${root}/sub`),
  () => place('.git/config', (path) => writeFileSync(path, plain)),
  () => place('a.txt', (path) => writeFileSync(path, String(Math.random()))),
  () => rmSync(`${root}/sub`),
  () => renameSync(`${root}/away`, `${root}/sub`),
  // A link that git knows, and a folder with a new file in its place.
  () => rmSync(`${root}/link`, { recursive: true }),
  () => mkdirSync(`${root}/link`),
  () => writeFileSync(`${root}/link/planted`, ''),
  () => rmSync(`${root}/link`, { recursive: true }),
  () => symlinkSync(Math.random() < 0.5 ? host : `${host}/.`, `${root}/link`),
];

/** @param {string} name @param {(path: string) => void} create */
function place(name, create) {
  create(`${root}/../next`);
  renameSync(`${root}/../next`, `${root}/${name}`);
}

process.send?.('ready');
process.on('disconnect', () => process.exit());
(function turn() {
  for (const step of steps) {
    try {
      step();
    } catch {
      // Ignore errors: the daemon has changed the files meanwhile, and the next turn tries again.
    }
  }
  setImmediate(turn);
})();
