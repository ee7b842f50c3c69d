import type { Artifact, ArtifactMember, ArtifactVersion } from '../records/artifact.ts';
import type { Done } from './answers.ts';

/** The fields that live and ordinary artifacts share. */
export interface ArtifactRoutes {
  /** The most recently changed artifacts first, at most 200. */
  'GET /api/artifacts': { query: ArtifactFilter; answer: Artifact[] };
  'GET /api/artifacts/:id': { answer: { artifact: Artifact; versions: ArtifactVersion[] } };
  'PATCH /api/artifacts/:id': { body: { title: string }; answer: Artifact };
  'DELETE /api/artifacts/:id': { answer: Done };

  'GET /api/artifacts/:id/members': { answer: ArtifactMember[] };
  'PUT /api/artifacts/:id/members': {
    body: { add?: string[]; remove?: string[] };
    answer: ArtifactMember[];
  };
  'PUT /api/artifacts/:id/maintainer': { body: { agentId: string }; answer: ArtifactMember[] };
}

export interface ArtifactFilter {
  /** A text that the title contains. */
  q?: string;
  agentId?: string;
  taskId?: string;
  projectId?: string;
  departmentId?: string;
  live?: boolean;
  limit?: number;
  offset?: number;
}
