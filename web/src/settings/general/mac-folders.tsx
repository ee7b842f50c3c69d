/*
 * Lets the owner switch, folder by folder, whether agents may read it. The folders come from the
 * app store, their wording from the text helpers, and a toggle goes out through the API. The group
 * renders nothing for other people or while the store has no folders.
 */
import type { MacFolderSetting } from '@norv/shared/records/settings';
import { useEffect } from 'react';
import { api } from '../../client/api/index.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { SwitchLine } from '../../widgets/forms/switch-line.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { type FolderState, macFolderState, macFoldersText } from './mac-folder-texts.ts';

/** Settings for folders of the owner's Mac that agents may read. Shown only where such a Mac exists. */
export function MacFoldersSettings() {
  const isOwner = useIsOwner();
  const folders = useAppStore(({ app }) => app?.macFolders);
  const actions = useActions();
  // Includes the check for undefined, so TypeScript knows after the early return below that
  // folders is a list.
  const isOffered = isOwner && folders !== undefined && folders.length > 0;
  const isRemote = folders?.some(({ via }) => via === 'node') ?? false;

  // Lets the daemon check in the background whether it can read the folders. The result arrives as an event.
  useEffect(() => {
    // Folders reached through a node are left out of this check. The effect depends on two
    // booleans instead of the list, so a result that replaces the list does not start another
    // check. A failed request is ignored, and the folders keep the state they had.
    if (isOffered && !isRemote) api.macFolders(true).catch(() => {});
  }, [isOffered, isRemote]);

  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (!isOffered) return null;

  // The notice comes after the awaited request, so a rejected one shows no success. The folder id
  // serves as the name of the action.
  function toggle({ id, label }: MacFolderSetting, on: boolean): void {
    void actions.run(id, async () => {
      await api.setMacFolder(id, on);
      toast.success(
        on ? `Deine Agenten können ${label} deines Macs lesen` : `${label} ist für Agenten wieder unsichtbar`,
      );
    });
  }

  return (
    <SettingsGroup title="Mac-Ordner für Agenten lesbar" description={macFoldersText(folders)}>
      <SettingsList>
        {folders.map((folder) => (
          <SwitchLine
            key={folder.id}
            title={folder.label}
            text={<FolderWords {...macFolderState(folder)} />}
            label={`${folder.label} für Agenten lesbar`}
            checked={folder.enabled}
            busy={actions.isBusy}
            onChange={(on) => toggle(folder, on)}
          />
        ))}
      </SettingsList>
    </SettingsGroup>
  );
}

/**
 * Path and text are independent: a disabled mounted folder shows just its path, and a disabled
 * remote one shows nothing.
 */
function FolderWords({ mount, text, isFailed }: FolderState) {
  return (
    <>
      {mount && <p className="font-mono wrap-anywhere">{mount}</p>}
      {text && <p className={isFailed ? 'text-blocked' : undefined}>{text}</p>}
    </>
  );
}
