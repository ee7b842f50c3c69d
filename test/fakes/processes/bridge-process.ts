/** The desktop app's Bridge as a process of its own, with the options in `TEST_BRIDGE`. Prints where it listens. */
import { Bridge } from '../../../desktop/src/connection/bridge/index.ts';

const bridge = new Bridge(JSON.parse(process.env.TEST_BRIDGE ?? '{}'));
await bridge.start();
console.log(JSON.stringify({ origin: bridge.origin, secret: bridge.secret }));
process.on('SIGTERM', () => bridge.stop());
