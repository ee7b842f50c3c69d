/** The computer must not be used for this run. Do not start the run anywhere else instead, not even on the host. */
export class ComputerRefusedError extends Error {
  override readonly name: string = 'ComputerRefusedError';
}

/** A folder that a computer would mount is a link, lies behind one or is missing. */
export class MountSourceError extends ComputerRefusedError {
  override readonly name = 'MountSourceError';

  constructor(problem: string, isOutside = true) {
    super(`Computer${isOutside ? ' für den Auftrag von außen' : ''} nicht gestartet: ${problem}.`);
  }
}

/** The browser's remote control accepts requests without the secret, or the check gave no clear answer. */
export class UnguardedCdpError extends ComputerRefusedError {
  override readonly name = 'UnguardedCdpError';
}
