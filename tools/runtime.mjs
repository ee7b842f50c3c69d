import { findOnPath } from './programs.mjs';

/**
 * Selects the mock runtime when no Claude command line is installed and no runtime was chosen. Otherwise no agent
 * could answer.
 */
export function chooseRuntime() {
  const { NORV_RUNTIME, NORV_CLAUDE_BIN } = process.env;
  if (NORV_RUNTIME !== undefined || NORV_CLAUDE_BIN || findOnPath(['claude'])) return;
  console.log(
    'Die Agenten-CLI „claude“ ist nicht installiert: Agenten antworten nur zur Probe, ohne Modell.',
  );
  process.env.NORV_RUNTIME = 'mock';
}
