/** Longer addresses are refused, because parsing one with non-ASCII letters takes seconds. */
export const ADDRESS_MAX = 1000;
/** The domain of the names that the mesh network gives to its machines. */
const MESH_SUFFIX = '.ts.net';

/**
 * Whether secrets may be sent to this address. Plain HTTP is only for this computer and for the mesh network, which
 * encrypts by itself. With `localNetwork` it is also for machines in the same house, so that nothing crosses the
 * internet in the clear.
 */
export function transportAllowed(address: string, { localNetwork = false } = {}): boolean {
  if (address.length > ADDRESS_MAX || !URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'http:') return protocol === 'https:';
  if (isLoopbackHost(hostname) || hostname.endsWith(MESH_SUFFIX)) return true;
  // `URL` normalises every IPv4 address to this form, and no host name ends in a number.
  const numbers = /^(\d+)\.(\d+)\.\d+\.\d+$/.exec(hostname);
  if (!numbers) return localNetwork && (/^[^.:]+$|\.local$/.test(hostname) || /^\[f[cde]/.test(hostname));
  const [first, second] = [Number(numbers[1]), Number(numbers[2])];
  if (first === 100 && second >= 64 && second < 128) return true;
  return (
    localNetwork &&
    (first === 10 || (first === 192 && second === 168) || (first === 172 && second >= 16 && second < 32))
  );
}

/** Whether a host name or address, without a port, is this machine. `127.example.com`, for example, is another one. */
export function isLoopbackHost(host: string): boolean {
  return host === 'localhost' || host === '[::1]' || /^127(\.\d{1,3}){3}$/.test(host);
}
