/*
 * Lets the user walk through the folders of another device and choose one. `useRemoteFolder` holds
 * the current listing and asks the API for the next one; the component draws that listing, and its
 * buttons call `load` with an entry's path or with the parent. Opening a folder and choosing it
 * are separate steps: `onChoose` gets the path of the folder that is open, and only when the
 * button in the header is clicked.
 */
import { errorText } from '@norv/shared/errors';
import type { ProjectFolderList } from '@norv/shared/records/project';
import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { ArrowUpIcon, FolderIcon, GitBranchIcon } from '../../ui/icons.ts';

export interface RemoteFolderBrowserProps {
  deviceId: string;
  deviceName: string;
  onChoose: (path: string) => void;
}

/** Chooses one of the folders that another device shares. */
export function RemoteFolderBrowser({ deviceId, deviceName, onChoose }: RemoteFolderBrowserProps) {
  const { listing, error, loading, load } = useRemoteFolder(deviceId);
  // Null both before the first answer and at the list of shared folders. Neither is a folder that
  // could be chosen, so the buttons for going up and for choosing are hidden.
  const path = listing?.path ?? null;
  return (
    <div className="overflow-hidden rounded-card border border-line bg-raised text-ui" aria-busy={loading}>
      <div className="flex min-h-10 items-center gap-2 border-b border-line py-1 pr-1.5 pl-3">
        {path !== null && (
          <IconButton
            label="Eine Ebene höher"
            size="xs"
            className="-ml-1.5"
            onClick={() => load(listing?.parent ?? null)}
          >
            <ArrowUpIcon aria-hidden />
          </IconButton>
        )}
        {path === null ? (
          <span className="min-w-0 flex-1 truncate text-text-3">Freigegebene Ordner auf {deviceName}</span>
        ) : (
          // A long path is cut at its beginning, because its end is more informative.
          <span
            title={path}
            className="min-w-0 flex-1 truncate text-left font-mono text-label [direction:rtl]"
          >
            <bdi>{path}</bdi>
          </span>
        )}
        {loading && <Spinner className="text-text-3" />}
        {path !== null && (
          <Button size="xs" onClick={() => onChoose(path)}>
            Diesen wählen
          </Button>
        )}
      </div>
      {error && (
        <p role="alert" className="px-3 py-2 text-blocked">
          {error}
        </p>
      )}
      {listing && listing.entries.length === 0 && !error && (
        <p className="px-3 py-2.5 text-pretty text-text-3">
          {path !== null
            ? 'Keine Unterordner.'
            : `Auf ${deviceName} ist noch kein Ordner freigegeben. Am Gerät in der Norvd-App über „Wählen…“ freigeben oder mit norvd node roots add ~/Code.`}
        </p>
      )}
      {listing && listing.entries.length > 0 && (
        <ul className="max-h-56 overflow-auto p-1">
          {listing.entries.map((entry) => (
            <li key={entry.path}>
              <button
                type="button"
                onClick={() => load(entry.path)}
                className="flex min-h-(--control) w-full items-center gap-2 rounded-control px-2 text-left hover:bg-quiet"
              >
                <FolderIcon aria-hidden className="flex-none text-text-3" />
                <span className="min-w-0 flex-1 truncate">{entry.name}</span>
                {entry.git && (
                  <span role="img" aria-label="Git-Ordner" title="Git-Ordner" className="text-text-3">
                    <GitBranchIcon aria-hidden className="size-3.5" />
                  </span>
                )}
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** Loads the folders of a device, starting with the list of those it shares. */
function useRemoteFolder(deviceId: string) {
  // Stays in place while another folder loads or when loading fails, so the user can go on from
  // the last folder that opened.
  const [listing, setListing] = useState<ProjectFolderList | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [loading, setLoading] = useState(false);
  // The number of the newest request. It is a ref because a running request must see the current
  // value after its `await`, and a change needs no new render.
  const latest = useRef(0);

  const load = useCallback(
    async (path: string | null) => {
      latest.current += 1;
      const mine = latest.current;
      setLoading(true);
      setError(null);
      try {
        const answer = await api.listFolder(deviceId, path);
        // A slow answer must not replace a folder that was opened later.
        if (mine === latest.current) setListing(answer);
      } catch (failure) {
        // A late failure is dropped like a late answer, or it would show an error above a folder
        // that opened without one.
        if (mine === latest.current) setError(errorText(failure));
      }
      // If request 1 ends while request 2 is running, 1 is not 2 and the spinner stays until
      // request 2 ends.
      if (mine === latest.current) setLoading(false);
    },
    [deviceId],
  );

  // `load` changes only with `deviceId`, so this runs on mount and for each new device. The old
  // listing is removed first, because its paths belong to the previous device.
  useEffect(() => {
    setListing(null);
    void load(null);
    return () => {
      // Makes the number of a running request outdated, so its answer is ignored after unmounting
      // or a change of device.
      latest.current += 1;
    };
  }, [load]);

  // Drops the promise for use in click handlers; failures arrive through `error`. This wrapper is
  // new on each render, so an effect should depend on the inner `load` instead.
  return { listing, error, loading, load: (path: string | null) => void load(path) };
}
