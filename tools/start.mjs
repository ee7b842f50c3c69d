import { prepare } from './prepare.mjs';

await prepare('build');
// In this very process, so that signals reach the daemon itself. The name is put together because the type check
// knows sources only.
await import(new URL('../server/dist/main.js', import.meta.url).href);
