import { prepare } from './prepare.mjs';
import { chooseRuntime } from './runtime.mjs';

await prepare('build');
await chooseRuntime();
// Run the daemon in this process, so that it gets the signals. The URL is built at run time, because the type check
// doesn't know the build's output.
await import(new URL('../server/dist/main.mjs', import.meta.url).href);
