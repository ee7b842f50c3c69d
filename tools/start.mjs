import { prepare } from './prepare.mjs';
import { chooseRuntime } from './runtime.mjs';

await prepare('build');
chooseRuntime();
// In this very process, so that signals reach the daemon itself. The name is put together because the type check
// knows sources only.
await import(new URL('../server/dist/main.mjs', import.meta.url).href);
