import { prepare } from './prepare.mjs';
import { findOnPath } from './programs.mjs';

await prepare('build');
if (process.env.NORV_RUNTIME === undefined && !process.env.NORV_CLAUDE_BIN && !findOnPath(['claude'])) {
  console.log(
    'Die Agenten-CLI „claude“ ist nicht installiert: Agenten antworten nur zur Probe, ohne Modell.',
  );
  process.env.NORV_RUNTIME = 'mock';
}
// In this very process, so that signals reach the daemon itself. The name is put together because the type check
// knows sources only.
await import(new URL('../server/dist/main.js', import.meta.url).href);
