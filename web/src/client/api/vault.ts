/*
 * Maps the calls for secrets and web logins to their routes. Both kinds have a separate call for
 * the confidential value, so names and descriptions can change without sending it again.
 */
import type { NewSecret, NewWebLogin, WebLoginFields } from '@norv/shared/api/vault';
import { get, patch, post, put, remove } from './requests.ts';

export const vault = {
  vault: () => get('/api/vault'),
  createSecret: (secret: NewSecret) => post('/api/vault', secret),
  // The value goes into the body, so it does not become part of the address.
  setSecretValue: (id: string, value: string) => put('/api/vault/:id/value', { id }, { value }),
  // A description can be null, which differs from leaving it out of the changes.
  updateSecret: (id: string, changes: { name?: string; description?: string | null }) =>
    patch('/api/vault/:id', { id }, changes),
  deleteSecret: (id: string) => remove('/api/vault/:id', { id }),
  secretAccesses: (id: string) => get('/api/vault/:id/accesses', { id }),

  webLogins: () => get('/api/web-logins'),
  createWebLogin: (login: NewWebLogin) => post('/api/web-logins', login),
  updateWebLogin: (id: string, changes: WebLoginFields) => patch('/api/web-logins/:id', { id }, changes),
  setWebLoginPassword: (id: string, password: string) =>
    put('/api/web-logins/:id/password', { id }, { password }),
  deleteWebLogin: (id: string) => remove('/api/web-logins/:id', { id }),
  webLoginLog: (id: string) => get('/api/web-logins/:id/log', { id }),
};
