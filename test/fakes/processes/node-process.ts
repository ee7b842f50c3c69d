/** The node's service as a process of its own, with the options in `TEST_NODE`. Ends by itself after SIGTERM. */
import { type NodeOptions, startNode } from '../../../server/src/services/node/service/index.ts';

const { headers, ...options }: Omit<NodeOptions, 'headers'> & { headers: Record<string, string> } =
  JSON.parse(process.env.TEST_NODE ?? '{}');
const node = startNode({ ...options, headers: () => headers });
process.on('SIGTERM', () => void node.stop());
