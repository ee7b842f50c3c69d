/** The address at which containers reach the machine that they run on. */

import { isIPv4 } from 'node:net';
import { fields, listOf, parseJson } from '@norv/shared/json';

/** The host's name inside a container. */
export const CONTAINER_HOST = 'host.docker.internal';

/**
 * The `docker run` arguments that define this name. Only Linux needs them; OrbStack and Docker Desktop define it
 * themselves.
 */
export function hostGatewayArgs(enabled: boolean | undefined): string[] {
  return enabled ? ['--add-host', `${CONTAINER_HOST}:host-gateway`] : [];
}

/**
 * The IPv4 address of Docker's bridge, which is the host's address for containers on Linux. Null if Docker reports
 * none.
 */
export async function bridgeAddress(docker: (args: string[]) => Promise<string>): Promise<string | null> {
  const networks = parseJson(await docker(['network', 'inspect', 'bridge']).catch(() => ''));
  const subnets = fields(fields(Array.isArray(networks) ? networks[0] : null).IPAM).Config;
  for (const subnet of listOf(subnets)) {
    const address = fields(subnet).Gateway;
    // A listener on 0.0.0.0 would be open on every interface.
    if (typeof address === 'string' && isIPv4(address) && address !== '0.0.0.0') return address;
  }
  return null;
}
