/**
 * Calls whose answers are asserted by the caller. Only for domains whose routes are not in the contract
 * (`shared/src/api/`) yet.
 */
import { apiRequest } from '../http.ts';

export type { Done } from '@norv/shared/api/answers';

export const get = <T>(path: string) => apiRequest<T>('GET', path);
export const post = <T>(path: string, body?: object) => apiRequest<T>('POST', path, body);
export const put = <T>(path: string, body?: object) => apiRequest<T>('PUT', path, body);
export const patch = <T>(path: string, body?: object) => apiRequest<T>('PATCH', path, body);
export const remove = <T>(path: string, body?: object) => apiRequest<T>('DELETE', path, body);
