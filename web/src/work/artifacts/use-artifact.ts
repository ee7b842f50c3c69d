import type { Artifact, ArtifactVersion } from '@norv/shared/records/artifact';
import { useEffect, useEffectEvent, useRef } from 'react';
import { api } from '../../client/api/index.ts';
import { RequestError } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useAppStore } from '../../client/store.ts';

export interface LoadedArtifact {
  /** The newest record, undefined until one is loaded. */
  artifact: Artifact | undefined;
  /** Oldest first. */
  versions: readonly ArtifactVersion[];
  /** The sentence about an artifact that the person has lost after it was loaded, possibly without a connection. */
  gone: string | null;
  /** The reason why no record could be loaded. Null once there is a record, also when a later load fails. */
  error: string | null;
  /** The last load failed, and none is under way. */
  hasFailed: boolean;
  reload: () => void;
}

const NONE: readonly never[] = [];
const DELETED = 'Dieses Artefakt wurde gelöscht.';
const GONE = 'Dieses Artefakt wurde gelöscht, oder du siehst es nicht mehr.';

/**
 * Loads an artifact with its versions. Loads again after a new version, after its live data were switched on or off,
 * and after a lost connection.
 */
export function useArtifact(artifactId: string | null): LoadedArtifact {
  const stored = useAppStore(({ artifacts }) => (artifactId ? artifacts[artifactId] : undefined));
  const isRemoved = useAppStore(
    ({ deletedArtifacts }) => artifactId !== null && artifactId in deletedArtifacts,
  );
  const wasThere = useRef<string | null>(null);

  async function request() {
    try {
      const answer = await api.artifact(artifactId ?? '');
      wasThere.current = artifactId;
      return answer;
    } catch (error) {
      const isGone = error instanceof RequestError && error.status === 404;
      if (isGone && wasThere.current === artifactId) return null;
      throw error;
    }
  }

  const { data, error, isLoading, reload } = useLoaded(
    artifactId,
    request,
    stored && `${stored.version}/${stored.live ?? false}`,
  );
  // A round's open page gets no more events once its person has left the round, and would go on looking live.
  const isOutside = useAppStore(
    ({ app }) => !!data && !app?.chats.some(({ id }) => id === data.artifact.chatId),
  );
  const ask = useEffectEvent(reload);
  useEffect(() => {
    if (isOutside) ask();
  }, [isOutside]);
  return {
    artifact: data ? newest(data.artifact, stored) : undefined,
    versions: data?.versions ?? NONE,
    gone: isRemoved ? DELETED : data === null ? GONE : null,
    error: data ? null : error,
    hasFailed: error !== null && !isLoading,
    reload,
  };
}

/**
 * Returns the store's record unless it is older than the loaded one: events update it immediately after changes of
 * the name, the pin or the live data.
 */
function newest(loaded: Artifact, stored: Artifact | undefined): Artifact {
  return stored && stored.version >= loaded.version ? stored : loaded;
}
