import { findOnPath } from './programs.mjs';

/**
 * Without the command line of an agent nobody could answer: then the daemon plays its agents itself, unless somebody
 * has chosen a runtime.
 */
export function chooseRuntime() {
  const { NORV_RUNTIME, NORV_CLAUDE_BIN } = process.env;
  if (NORV_RUNTIME !== undefined || NORV_CLAUDE_BIN || findOnPath(['claude'])) return;
  console.log(
    'Die Agenten-CLI „claude“ ist nicht installiert: Agenten antworten nur zur Probe, ohne Modell.',
  );
  process.env.NORV_RUNTIME = 'mock';
}
