/*
 * Lists and deletes files by path, and builds the address for loading one.
 */
import { fileAddress, get, post } from './requests.ts';

export const files = {
  listFiles: (path = '') => get('/api/files', { path }),
  deleteFiles: (paths: string[]) => post('/api/files/delete', { paths }),
  filesUrl: (path: string, download = false) => fileAddress('/api/files/file', { path, download }),
};
