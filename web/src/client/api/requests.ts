/*
 * Builds the typed request functions that the modules of this folder share. A call's arguments are
 * split into address and body, and then sent with `apiRequest`.
 */
import type { FileAddresses } from '@norv/shared/api/file-addresses';
import type { Caller, Method, ParamName } from '@norv/shared/api/index';
import { buildPath, readArgs } from '@norv/shared/api/path';
import { apiRequest } from '../http.ts';

/**
 * Fixes the method first, so that each helper accepts the paths and arguments of its own method.
 */
const caller =
  <M extends Method>(method: M): Caller<M> =>
  (path, ...args) => {
    const { address, body } = readArgs(method, path, args);
    return apiRequest(method, address, body);
  };

export const get = caller('GET');
export const post = caller('POST');
export const put = caller('PUT');
export const patch = caller('PATCH');
export const remove = caller('DELETE');

/** Returns the address of a file, for an image, a frame or a link. */
export const fileAddress = <Path extends keyof FileAddresses>(
  path: Path,
  values: Record<ParamName<Path>, string> & FileAddresses[Path],
) => buildPath(path, values);
