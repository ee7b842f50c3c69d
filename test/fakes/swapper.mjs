/**
 * Plays a hostile process in a container that changes the folder it shares with the daemon, as fast as it can: `way`
 * is now a folder, now a link to a folder of the host; `files/a` is a file, a link or a FIFO in turn. Arguments: the
 * shared folder, the folder of the host.
 */
import { execFileSync } from 'node:child_process';
import { linkSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';

const [, , mount = '', host = ''] = process.argv;
execFileSync('mkfifo', [`${mount}/fifo`]);

const steps = [
  // Remove the old folder, which is left over when the daemon created a new `way` while there was none.
  () => rmSync(`${mount}/real`, { recursive: true, force: true }),
  () => renameSync(`${mount}/way`, `${mount}/real`),
  () => symlinkSync(host, `${mount}/way`),
  () => place(() => symlinkSync(`${host}/a`, `${mount}/files/next`)),
  () => rmSync(`${mount}/way`),
  () => renameSync(`${mount}/real`, `${mount}/way`),
  () => place(() => linkSync(`${mount}/fifo`, `${mount}/files/next`)),
  () => place(() => writeFileSync(`${mount}/files/next`, 'gehört dem Agenten')),
];

/** @param {() => void} create */
function place(create) {
  rmSync(`${mount}/files/next`, { force: true });
  create();
  renameSync(`${mount}/files/next`, `${mount}/files/a`);
}

process.send?.('ready');
process.on('disconnect', () => process.exit());
(function turn() {
  for (let i = 0; i < 100; i++) {
    for (const step of steps) {
      try {
        step();
      } catch {
        // Ignore errors: the daemon has changed the folder meanwhile, and the next turn tries again.
      }
    }
  }
  setImmediate(turn);
})();
