import { existsSync, readFileSync, statfsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { run } from '#base/processes/run-program.ts';
import { CliError } from '../output.ts';
import { say } from './dialog.ts';

const MIN_FREE_GB = 20;
/** The memory that is needed to run the model for semantic memory search beside the agents. */
export const MIN_MEMORY_GB = 3.5;

export function memoryGb(): number {
  return totalmem() / 2 ** 30;
}

/**
 * Throws if a new server has too little disk space, and warns of other possible problems. On a server with data, the
 * doctor judges the free space.
 */
export async function checkMachine({ isNew }: { isNew: boolean }): Promise<void> {
  const { id, name } = operatingSystem();
  const memory = memoryGb();
  const free = Math.floor(freeDiskGb());
  if (id !== 'ubuntu' && id !== 'debian') {
    say.warn(`${name} ist nicht getestet (Ubuntu 22.04/24.04, Debian 12/13).`);
  }
  if (memory < MIN_MEMORY_GB) {
    say.warn(`Nur ${memory.toFixed(1)} GB RAM — empfohlen sind 8 GB, Minimum 4 GB.`);
  }
  if (isNew && free < MIN_FREE_GB) {
    throw new CliError(`Nur ${free} GB frei, Norvd braucht mindestens ${MIN_FREE_GB} GB.`, 'D401');
  }
  const clock = await run('timedatectl', ['show', '-p', 'NTPSynchronized', '--value']);
  if (clock.code === 0 && clock.out.trim() !== 'yes') {
    say.warn('Uhrzeit ist nicht per NTP synchronisiert (timedatectl set-ntp true).');
  }
  say.ok(`${name} · ${process.arch} · ${memory.toFixed(0)} GB RAM · ${free} GB frei`);
}

function operatingSystem(): { id: string; name: string } {
  try {
    const text = readFileSync('/etc/os-release', 'utf8');
    const value = (key: string) => new RegExp(`^${key}=["']?([^"'\\n]*)`, 'm').exec(text)?.[1];
    return { id: value('ID') ?? 'unknown', name: value('PRETTY_NAME') || value('NAME') || 'Linux' };
  } catch {
    return { id: 'unknown', name: 'Linux' };
  }
}

function freeDiskGb(): number {
  try {
    const { bavail, bsize } = statfsSync(existsSync('/var/lib') ? '/var/lib' : '/');
    return (bavail * bsize) / 1e9;
  } catch {
    return 999;
  }
}
