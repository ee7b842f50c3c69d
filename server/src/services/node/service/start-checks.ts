import { statSync } from 'node:fs';
import { cut } from '@norv/shared/text';
import { grantTree } from '#base/files/container-access.ts';
import { realPath } from '#base/safe-fs/index.ts';
import {
  checkStartMounts,
  countNorvNames,
  Denied,
  ensureWorkFolder,
  foreignMounts,
  type Guarded,
  MAX_NORV_CONTAINERS,
  type Mirror,
  MOUNTS_FORMAT,
  mirrorRoot,
  VOLUME_FORMAT,
  volumeBindDevice,
} from '../guard/index.ts';
import { type NodeDocker, REMOVE_MS } from './docker.ts';
import type { Log } from './log.ts';

/** The checks around the start of a container that need answers from docker. All connections share one object. */
export class StartChecks {
  readonly #docker: NodeDocker;
  readonly #log: Log;
  /** The last count in the queue. Each count waits for the one before it. */
  #counting: Promise<unknown> = Promise.resolve();
  /**
   * The number of admitted containers that docker has not finished starting, so that they may be missing in its list.
   */
  #reserved = 0;
  /**
   * By folder, the work that gives the containers' user write access. A replaced folder has another inode and is
   * processed again.
   */
  readonly #granted = new Map<string, { inode: bigint; pass: Promise<void> }>();

  constructor(docker: NodeDocker, log: Log) {
    this.#docker = docker;
    this.#log = log;
  }

  /**
   * Checks that the containers of a call stay within the limit. Call the returned function when docker has finished.
   * Throws `Denied`.
   */
  async admit({ starts, targets }: Guarded): Promise<() => void> {
    if (!starts) return () => {};
    const count = Math.max(1, targets.length);
    const admission = this.#counting.then(async () => {
      const answer = await this.#docker.ask(['ps', '--filter', 'status=running', '--format', '{{.Names}}']);
      if (answer.state !== 'ok') {
        throw new Denied('Norvd-Container lassen sich nicht zählen (docker antwortet nicht) — kein Start');
      }
      if (countNorvNames(answer.out) + this.#reserved + count > MAX_NORV_CONTAINERS) {
        throw new Denied(`zu viele Norvd-Container am Mac (höchstens ${MAX_NORV_CONTAINERS})`);
      }
      this.#reserved += count;
    });
    this.#counting = admission.catch(() => {});
    await admission;
    let isReleased = false;
    return () => {
      if (!isReleased) this.#reserved -= count;
      isReleased = true;
    };
  }

  /** Checks what a call will mount, and prepares the folders. Throws `Denied`. */
  async prepare(call: Guarded, mirror: Mirror): Promise<void> {
    const { command, targets, workdir } = call;
    let { volumes, folders } = call;
    if (command === 'exec' && workdir !== null) ensureWorkFolder(mirror, workdir);
    if (command === 'start') {
      const [name = ''] = targets;
      const answer = await this.#docker.ask(['inspect', '--format', MOUNTS_FORMAT, name]);
      if (answer.state !== 'ok') throw new Denied(`Einhängungen von ${name} nicht prüfbar — kein Start`);
      ({ volumes, folders } = checkStartMounts(answer.out, mirror));
    }
    for (const volume of volumes) await this.#checkVolume(volume);
    for (const folder of folders) await this.#grant(folder);
  }

  /**
   * Checks what docker has really mounted, and removes containers with unexpected mounts. Returns the reason if one was
   * removed. `hasStarted` says whether docker reported success; it may have created the container even after a failure.
   */
  async afterStart({ targets }: Guarded, hasStarted: boolean, { folder }: Mirror): Promise<string | null> {
    const reasons: string[] = [];
    for (const name of targets) {
      const foreign = await this.#foreignMounts(name, hasStarted, folder);
      if (foreign.length === 0) continue;
      await this.#docker.ask(['rm', '-f', name], REMOVE_MS);
      const list = cut(foreign.join(', '), 200);
      reasons.push(`fremde Einhängung an ${name} (${list}) — Container entfernt`);
    }
    return reasons.length > 0 ? reasons.join('; ') : null;
  }

  async #foreignMounts(name: string, hasStarted: boolean, mirror: string): Promise<string[]> {
    const answer = await this.#docker.ask(['inspect', '--format', MOUNTS_FORMAT, name]);
    if (answer.state !== 'ok') return hasStarted ? ['nicht prüfbar'] : [];
    try {
      return foreignMounts(answer.out, mirrorRoot(mirror)) ?? ['unlesbar'];
    } catch (error) {
      return [`nicht prüfbar: ${cut(String(error), 120)}`];
    }
  }

  /**
   * Checks that a volume does not mount a folder. Docker creates missing volumes as ordinary ones, but an old one may
   * mount any folder.
   */
  async #checkVolume(name: string): Promise<void> {
    const answer = await this.#docker.ask(['volume', 'inspect', '--format', VOLUME_FORMAT, name]);
    if (answer.state === 'missing') return;
    const device = answer.state === 'ok' ? volumeBindDevice(answer.out) : undefined;
    if (device === undefined) throw new Denied(`Volume ${name} nicht prüfbar — kein Start`);
    if (device !== null) {
      throw new Denied(`Volume ${name} hängt einen Ordner ein (${cut(device, 200)}) — kein Start`);
    }
  }

  /** Gives the containers' user access to a folder, because on Linux the node runs as another user. */
  async #grant(folder: string): Promise<void> {
    const inode = statSync(folder, { bigint: true }).ino;
    const known = this.#granted.get(folder);
    if (known?.inode === inode) return await known.pass;
    const pass = grantTree(realPath(folder), this.#log);
    this.#granted.set(folder, { inode, pass });
    await pass;
  }
}
