/*
 * Turns the result of a finished reset or move into paths on this computer, each with a button
 * that asks the desktop app to show it in its folder. Parts that the result leaves out take no
 * space.
 */
import type { DataResult } from '@norv/shared/installation/desktop-bridge';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { Button } from '../../ui/controls/button.tsx';
import { FolderOpenIcon } from '../../ui/icons.ts';
import { showInFolderLabel } from './machine-texts.ts';

export interface DataActionResultProps {
  result: DataResult;
  /** The text above the archive's path. */
  caption: string;
  platform: string | undefined;
}

/** Shows where a reset or move has archived the old data. No other place shows this path. */
export function DataActionResult({ result, caption, platform }: DataActionResultProps) {
  // The default lets the length test and the map below work when keptDirs is missing. A result
  // without archive, kept folders and hint gives an empty block.
  const { archive, keptDirs = [], hint } = result;
  return (
    <div className="grid gap-2 text-ui">
      {archive && (
        <>
          <p className="text-pretty">{caption}</p>
          <PathRow path={archive} platform={platform} />
        </>
      )}
      {keptDirs.length > 0 && (
        <>
          <p className="mt-2">Frühere Backups und Stände (nicht im Archiv) liegen daneben:</p>
          {keptDirs.map((path) => (
            <PathRow key={path} path={path} platform={platform} />
          ))}
        </>
      )}
      {hint && <p className="text-label text-pretty text-text-3">{hint}</p>}
    </div>
  );
}

/**
 * A failed call is ignored, as the path stays on screen and select-all marks it whole for copying.
 * Without a bridge the optional chain ends early and a click does nothing.
 */
function PathRow({ path, platform }: { path: string; platform: string | undefined }) {
  return (
    <div className="ui-row items-center gap-2 rounded-control bg-quiet py-1 pr-1 pl-3">
      <span className="ui-row-field py-1 font-mono text-label wrap-anywhere select-all">{path}</span>
      <Button
        size="sm"
        onClick={() =>
          void desktopBridge()
            ?.showInFolder?.(path)
            .catch(() => {})
        }
      >
        <FolderOpenIcon aria-hidden />
        {showInFolderLabel(platform)}
      </Button>
    </div>
  );
}
