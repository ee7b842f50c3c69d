import type { Artifact, ArtifactMember, ArtifactVersion } from '@norv/shared/records/artifact';
import { searchQuery } from '../http.ts';
import { fileAddress } from './requests.ts';
import { type Done, get, patch, put, remove } from './untyped-requests.ts';

export type ArtifactFilter = {
  /** A text that the title contains. */
  q?: string;
  agentId?: string;
  taskId?: string;
  projectId?: string;
  departmentId?: string;
  live?: boolean;
  limit?: number;
  offset?: number;
};

export const artifacts = {
  artifact: (artifactId: string) =>
    get<{ artifact: Artifact; versions: ArtifactVersion[] }>(`/api/artifacts/${artifactId}`),
  artifacts: (filter: ArtifactFilter = {}) => get<Artifact[]>(`/api/artifacts?${searchQuery(filter)}`),
  renameArtifact: (artifactId: string, title: string) =>
    patch<Artifact>(`/api/artifacts/${artifactId}`, { title }),
  deleteArtifact: (artifactId: string) => remove<Done>(`/api/artifacts/${artifactId}`),
  artifactMembers: (artifactId: string) => get<ArtifactMember[]>(`/api/artifacts/${artifactId}/members`),
  setArtifactMembers: (artifactId: string, changes: { add?: string[]; remove?: string[] }) =>
    put<ArtifactMember[]>(`/api/artifacts/${artifactId}/members`, changes),
  setArtifactMaintainer: (artifactId: string, agentId: string) =>
    put<ArtifactMember[]>(`/api/artifacts/${artifactId}/maintainer`, { agentId }),
  artifactUrl: (
    id: string,
    { version, download, bridge }: { version?: number; download?: boolean; bridge?: string } = {},
  ) => fileAddress('/api/artifacts/:id/raw', { id, v: version, download, bridge }),
  artifactSourceUrl: (id: string, version?: number) =>
    fileAddress('/api/artifacts/:id/raw', { id, v: version, source: true }),
};
