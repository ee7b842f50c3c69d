/*
 * Reads and changes artifacts, their members and their maintainer. The two URL members send
 * nothing: they return an address synchronously for the browser to load.
 */
import type { ArtifactFilter } from '@norv/shared/api/artifacts';
import { fileAddress, get, patch, put, remove } from './requests.ts';

export const artifacts = {
  artifact: (id: string) => get('/api/artifacts/:id', { id }),
  artifacts: (filter?: ArtifactFilter) => get('/api/artifacts', filter),
  renameArtifact: (id: string, title: string) => patch('/api/artifacts/:id', { id }, { title }),
  deleteArtifact: (id: string) => remove('/api/artifacts/:id', { id }),
  artifactMembers: (id: string) => get('/api/artifacts/:id/members', { id }),
  // Members are changed by additions and removals, not by sending the full list.
  setArtifactMembers: (id: string, changes: { add?: string[]; remove?: string[] }) =>
    put('/api/artifacts/:id/members', { id }, changes),
  setArtifactMaintainer: (id: string, agentId: string) =>
    put('/api/artifacts/:id/maintainer', { id }, { agentId }),
  // The version travels as `v`. The empty default lets callers leave out the options altogether.
  artifactUrl: (
    id: string,
    { version, download, bridge }: { version?: number; download?: boolean; bridge?: string } = {},
  ) => fileAddress('/api/artifacts/:id/raw', { id, v: version, download, bridge }),
  artifactSourceUrl: (id: string, version?: number) =>
    fileAddress('/api/artifacts/:id/raw', { id, v: version, source: true }),
};
