import type { FileListing } from '@norv/shared/records/files';
import { fileAddress } from './requests.ts';
import { get, post } from './untyped-requests.ts';

export interface DeletedFiles {
  deleted: string[];
  error: { path: string; reason: string; status: number }[];
}

export const files = {
  listFiles: (path = '') => get<FileListing>(`/api/files?path=${encodeURIComponent(path)}`),
  deleteFiles: (paths: string[]) => post<DeletedFiles>('/api/files/delete', { paths }),
  filesUrl: (path: string, download = false) => fileAddress('/api/files/file', { path, download }),
};
