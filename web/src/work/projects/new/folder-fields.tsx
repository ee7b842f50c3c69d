/*
 * Draws the folder part of the new project form: two tiles for the kind of folder and, for an own
 * folder, the device, the path and what the check found. No state is kept here. Everything is read
 * from `folder.choice`, and input goes back as actions through `change` or as calls to `check` and
 * `browse`. A typed path is checked on blur or Enter, one picked in the folder browser at once,
 * and the texts below the field follow from the answer.
 */
import type { Project, ProjectFolderCheck } from '@norv/shared/records/project';
import { projectSlug } from '@norv/shared/slug';
import { Button } from '../../../ui/controls/button.tsx';
import { Input } from '../../../ui/controls/field.tsx';
import { FolderIcon, FolderOpenIcon, GitBranchIcon, LaptopIcon } from '../../../ui/icons.ts';
import { isEnter } from '../../../ui/keys.ts';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { ChoiceTile } from '../../../widgets/pickers/choice-tile.tsx';
import { RemoteFolderBrowser } from '../../../widgets/pickers/remote-folder-browser.tsx';
import { shortRemote } from './folder-choice.ts';
import { pathHint } from './texts.ts';
import type { FolderControls } from './use-folder-choice.ts';

/** The value for the daemon's machine in the list of device ids. */
const LOCAL = 'local';

export interface FolderFieldsProps {
  folder: FolderControls;
  /** The name of the new project. */
  name: string;
  /**
   * Set for a subproject. It disables the tile for an own folder and becomes part of the path
   * shown for the other tile.
   */
  parent: Project | undefined;
  /** Called when the person chooses an own folder, which can't be a subproject. */
  onOwnFolder: () => void;
}

/** The choice between the two kinds of folders, and the fields for an own folder. */
export function FolderFields({ folder, name, parent, onOwnFolder }: FolderFieldsProps) {
  const { choice, change, isAllowed, isChoosing, deviceName } = folder;
  const isOwn = choice.kind === 'own';
  // Only for display; creating the project sends the name and the parent's id instead. For a
  // parent with the path `shop` it reads `projects/shop/` followed by the slug of the name.
  const place = `projects/${parent ? `${parent.path}/` : ''}${projectSlug(name)}`;
  return (
    <fieldset className="grid min-w-0 gap-2">
      <legend className="ui-field-label mb-1.5">Ordner</legend>
      <ChoiceTile
        isActive={!isOwn}
        onClick={() => change({ type: 'kind', kind: 'norv' })}
        icon={<FolderIcon aria-hidden />}
        title="Norvd-Ordner"
      >
        <span className="block truncate font-mono" title={place}>
          {place}
        </span>
      </ChoiceTile>
      <ChoiceTile
        isActive={isOwn}
        disabled={parent !== undefined || isChoosing || !isAllowed}
        onClick={() => {
          // One click does three things: it switches the kind, lets the form clear its parent, and
          // then opens a way to pick the folder.
          change({ type: 'kind', kind: 'own' });
          onOwnFolder();
          // The system dialog opens on every click, so a checked folder can be replaced this way.
          // The built-in browser needs a device id and stays closed once a folder has been
          // checked. Without either, the path has to be typed.
          if (folder.hasSystemDialog) void folder.browse();
          else if (choice.deviceId && !choice.check) change({ type: 'browser', open: true });
        }}
        icon={<LaptopIcon aria-hidden />}
        title={
          choice.check ? `Ordner auf ${choice.check.deviceName ?? deviceName}` : 'Eigenen Ordner wählen…'
        }
      >
        <OwnFolderText folder={folder} hasParent={parent !== undefined} />
      </ChoiceTile>
      {isOwn && <OwnFolder folder={folder} />}
    </fieldset>
  );
}

/**
 * The order of the tests matters: the two reasons that disable the tile come first, so the person
 * reads why it can't be used instead of a path or an example.
 */
function OwnFolderText({ folder, hasParent }: { folder: FolderControls; hasParent: boolean }) {
  const { choice, isAllowed } = folder;
  if (!isAllowed) return 'Eigene Ordner auf diesem Rechner wählt der Besitzer.';
  if (hasParent) return 'Nur für eigene Projekte — „Liegt in“ auf „Keins“ stellen.';
  if (choice.check) {
    const { path } = choice.check;
    return (
      <span className="block truncate font-mono" title={path}>
        {path}
      </span>
    );
  }
  // A null id means the daemon's machine, where Norvd writes a file into the folder. On a device
  // it doesn't, hence the two texts.
  return choice.deviceId
    ? 'z. B. ein Git-Repo auf deinem Mac. Am Gerät legt Norvd nichts an, dein Git bleibt unberührt.'
    : 'z. B. ein Git-Repo. Norvd legt dort nur .norv/PROJECT.md an, dein Git bleibt unberührt.';
}

function OwnFolder({ folder }: { folder: FolderControls }) {
  const { choice, change, devices, deviceName, hasSystemDialog, isChoosing } = folder;
  const { path, check, error, deviceId, running } = choice;
  // True when there is a path but neither an answer nor a running check for it. This keeps blur
  // from asking again after Enter has started a check, or after the path was accepted. Each edit
  // goes through the `path` action, which clears both, so a changed path counts as unasked again.
  const isUnasked = path.trim() !== '' && !check && running === null;
  return (
    <div className="grid gap-2 pt-1">
      <DeviceChoice folder={folder} />
      <div className="flex gap-2">
        <Input
          code
          aria-label="Pfad des Ordners"
          placeholder="z. B. ~/Code/fenly-app"
          spellCheck={false}
          autoCapitalize="off"
          autoCorrect="off"
          disabled={isChoosing}
          aria-invalid={error !== null}
          value={path}
          onChange={(event) => change({ type: 'path', path: event.target.value })}
          onBlur={() => {
            // After an error, leaving the field does not repeat the same question. Editing the
            // path clears the error and makes blur ask again.
            if (isUnasked && !error) void folder.check(path);
          }}
          onKeyDown={(event) => {
            // Unlike blur, Enter also retries a path that ended in an error.
            if (isEnter(event) && isUnasked) void folder.check(path);
          }}
          className="min-w-0 flex-1"
        />
        {(hasSystemDialog || deviceId) && (
          <Button busy={isChoosing} onClick={() => void folder.browse()}>
            <FolderOpenIcon aria-hidden />
            Wählen…
          </Button>
        )}
      </div>
      {choice.showsBrowser && deviceId && (
        <RemoteFolderBrowser
          deviceId={deviceId}
          deviceName={deviceName}
          onChoose={(chosen) => void folder.check(chosen)}
        />
      )}
      <div aria-live="polite" className="text-label text-pretty text-text-3">
        {running !== null && 'Der Ordner wird geprüft…'}
        {error && <p className="text-blocked wrap-anywhere">{error}</p>}
        {check && <CheckNotes check={check} />}
        {!hasSystemDialog && !deviceId && !check && !error && running === null && pathHint(devices)}
      </div>
    </div>
  );
}

function DeviceChoice({ folder }: { folder: FolderControls }) {
  const { choice, change, devices, thisDevice, isChoosing, isLocalOffered } = folder;
  // Covers both a list that hasn't loaded and an empty one. With no devices there is nothing to
  // choose between.
  if (!devices || devices.devices.length === 0) return null;
  // The daemon's machine comes first, if it is offered. Its id in the state is null, which can't
  // serve as an option's value, so `LOCAL` takes its place.
  const options = [
    ...(isLocalOffered ? [{ value: LOCAL, name: devices.local.name }] : []),
    ...devices.devices.map(({ deviceId, name }) => ({
      value: deviceId,
      name: deviceId === thisDevice ? `${name} · dieses Gerät` : name,
    })),
  ];
  return (
    <SegmentedChoice
      label="Gerät"
      size="sm"
      disabled={isChoosing}
      value={choice.deviceId ?? LOCAL}
      options={options.map(({ value, name }) => ({
        value,
        label: (
          <span className="flex min-w-0 items-center gap-1.5">
            <LaptopIcon aria-hidden className="size-3.5 flex-none" />
            <span className="truncate">{name}</span>
          </span>
        ),
      }))}
      onChange={(value) => {
        // Translates `LOCAL` back to null. Picking the option that is already active must do
        // nothing, because the `device` action would discard the finished or running check of the
        // path.
        const deviceId = value === LOCAL ? null : value;
        if (deviceId !== choice.deviceId) change({ type: 'device', deviceId });
      }}
      className="max-w-full flex-wrap justify-self-start"
    />
  );
}

/** Shows what the check has found out about the chosen folder, and what creating the project will do. */
function CheckNotes({ check }: { check: ProjectFolderCheck }) {
  const { deviceName, git } = check;
  return (
    <p className="flex flex-wrap items-center gap-x-2 gap-y-0.5">
      {deviceName && <span className="text-working">✓ gefunden auf {deviceName}</span>}
      {git && (
        <span className="inline-flex min-w-0 items-center gap-1">
          <GitBranchIcon aria-hidden className="size-3.5 flex-none" />
          <span className="min-w-0 wrap-anywhere">
            {[git.remote && shortRemote(git.remote), git.branch].filter(Boolean).join(' · ') || 'Git-Repo'} —
            Norvd committet dort nicht
          </span>
        </span>
      )}
      <span className="min-w-0">{whatHappens(check)}</span>
    </p>
  );
}

/**
 * Returns the sentence for the first case that matches. `moves` has to be tested before plain
 * `existing`, which would match the same folder and hide that the project changes its place.
 */
function whatHappens({ existing, elsewhere, deviceName, deviceId, git }: ProjectFolderCheck): string | null {
  if (existing?.moves) {
    return `„${existing.name}“ gibt es schon — wird an ${deviceName ?? 'diesen Rechner'} gehängt, Chats und Aufträge bleiben.`;
  }
  if (existing) return `„${existing.name}“ war schon ein Norvd-Projekt — wird übernommen.`;
  // Has to come before the general text for devices, which would otherwise match a folder with a
  // device id and hide that a second project would be created.
  if (elsewhere) {
    return `„${elsewhere.name}“ liegt schon auf ${elsewhere.deviceName}. Ersetzt ${deviceName} das alte Gerät, widerrufe das alte zuerst unter Einstellungen › Geräte: Dann zieht das Projekt mit Chats und Aufträgen um. Sonst entsteht hier ein zweites.`;
  }
  if (deviceId) {
    return 'Aufträge arbeiten in einem Spiegel auf dem Server, ihre Änderungen gehen danach zurück in den Ordner — ist der Mac offline, beim nächsten Verbinden.';
  }
  // Only folders without a device id get this far. For a git repository nothing is added, since
  // null renders nothing and the git note already stands beside it.
  return git ? null : 'Norvd legt .norv/PROJECT.md und .norv/MEMORY.md an.';
}
