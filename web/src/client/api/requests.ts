import { apiRequest } from '../http.ts';

export const get = <T>(path: string) => apiRequest<T>('GET', path);
export const post = <T>(path: string, body?: object) => apiRequest<T>('POST', path, body);
export const put = <T>(path: string, body?: object) => apiRequest<T>('PUT', path, body);
export const patch = <T>(path: string, body?: object) => apiRequest<T>('PATCH', path, body);
export const remove = <T>(path: string, body?: object) => apiRequest<T>('DELETE', path, body);

/** The answer of routes that return nothing but their success. */
export interface Done {
  ok: true;
}
