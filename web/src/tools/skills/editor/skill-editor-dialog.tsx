/*
 * Loads one skill and shows it in a wide dialog, where its text can be edited, saved as a new
 * revision, shared, set back to an earlier revision or deleted. The loaded record feeds the
 * sections, while typed text lives in the state of `useSkillText`, which the text area and the
 * footer share. A save, a restore or a change of sharing goes to the daemon first and then calls
 * `reload`, so the dialog shows the stored state again. Saving, restoring and deleting run through
 * one `FormActions` object, whose error appears above the editor. A person without the right to
 * change the skill gets a read-only editor, a disabled footer and no restore buttons.
 */
import type { Skill, SkillVersion } from '@norv/shared/records/skills';
import { useEffect, useEffectEvent, useId, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate } from '../../../client/format.ts';
import { RequestError } from '../../../client/http.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { useIsOwner, useMyUserId } from '../../../client/selectors.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Input } from '../../../ui/controls/field.tsx';
import { Switch } from '../../../ui/controls/switch.tsx';
import { Badge } from '../../../ui/display/badge.tsx';
import {
  GraduationCapIcon,
  HistoryIcon,
  PencilIcon,
  Trash2Icon,
  TriangleAlertIcon,
  UsersIcon,
} from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { Alert } from '../../../ui/layout/card.tsx';
import { CHANGED_ELSEWHERE } from '../../../widgets/forms/changed-elsewhere.ts';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { type FormActions, useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { MonoNumber } from '../../../widgets/page.tsx';
import {
  SKILL_PLACE,
  SKILL_SOURCE_TYPE_LABELS,
  SkillScopeBadge,
  TEAM_SKILL_LOCKED,
} from '../../../widgets/records/tools.tsx';
import { DialogError, ToolDialog } from '../../tool-dialog.tsx';
import { SkillGitSource } from './skill-git-source.tsx';
import { SkillMdEditor } from './skill-md-editor.tsx';
import { type SkillText, useSkillText } from './use-skill-text.ts';

/**
 * Compared with the full path, so a file such as `docs/SKILL.md` doesn't count as the text of the
 * skill and is listed with the other files.
 */
const SKILL_MD = 'SKILL.md';

export interface SkillEditorDialogProps {
  id: string;
  onClose: () => void;
}

/**
 * One skill of the library, with its text, files and revisions. Members can only read the skills that are shared with
 * everybody.
 */
export function SkillEditorDialog({ id, onClose }: SkillEditorDialogProps) {
  const isOwner = useIsOwner();
  const me = useMyUserId();
  // An error and data can exist at the same time. An error without data closes the dialog, while
  // an error next to data is shown above the editor and leaves the typed text alone.
  const { data, error, reload, replace } = useLoaded(`skill ${id}`, () => api.skill(id));
  const actions = useFormActions();
  // A skill without a current version gives an empty list here, and the editor then starts with an
  // empty text.
  const files = data?.current?.files ?? [];
  const stored = files.find(({ path }) => path === SKILL_MD)?.content ?? '';
  // Hooks must run in the same order on each render, so this one stands before the early return
  // and gets an empty text and revision 0 during loading. That does no harm, because the editor
  // follows the stored text until the person types.
  const editor = useSkillText(stored, data?.skill.revision ?? 0);

  // As an effect event, this reads the latest `onClose` without making it a dependency of the
  // effect below. Otherwise a parent that passes a new function on each render could cause the
  // same toast again.
  const lose = useEffectEvent((reason: string) => {
    toast.error(reason);
    onClose();
  });
  // TypeScript narrows `error` through this constant, so the effect can pass it on as a string.
  const isLost = !data && error !== null;
  // Closing changes the state of the parent, which must not happen while this component renders.
  // It therefore waits for the effect.
  useEffect(() => {
    if (isLost) lose(error);
  }, [isLost, error]);
  // Covers loading as well as a failed first load. In the second case the effect above closes the
  // dialog.
  if (!data) return null;

  const { skill, versions } = data;
  const { name, userId, revision } = skill;
  // A skill with `userId === null` belongs to the whole team, and only the owner may change it. A
  // member who opens a skill with a user id gets the full editor.
  const isLocked = !isOwner && userId === null;
  // The owner can share a private skill of their own or take a team skill back. A skill with
  // another person's user id has no switch, and neither has any skill that a member opens.
  const isShareable = isOwner && (userId === null || userId === me);

  // The closure keeps the `editor` of the render in which the button was clicked, so `editor.text`
  // is the text from before the request. If the person types "abc" and then "abcd" while the
  // request runs, `discard("abc")` no longer matches and "abcd" stays. A failed request skips the
  // lines after it, so nothing typed is lost.
  const restore = (version: Pick<SkillVersion, 'id' | 'revision'>) =>
    actions.run('restore', async () => {
      await api.restoreSkill(id, version.id);
      toast.success(`Rev. ${version.revision} wiederhergestellt`);
      // Without this, changed text would stay in the editor and hide the restored text that
      // `reload` brings.
      editor.discard(editor.text);
      reload();
    });

  return (
    <ToolDialog
      wide
      onClose={onClose}
      title={
        <span className="flex items-start gap-2">
          <GraduationCapIcon aria-hidden className="mt-0.5 flex-none" />
          <span className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
            <span className="line-clamp-2 min-w-0 wrap-anywhere">{name}</span>
            <SkillScopeBadge skill={skill} />
          </span>
        </span>
      }
      subtitle={<span className="wrap-anywhere">{subtitleOf(skill)}</span>}
      footer={
        isLocked ? (
          <LockedFooter />
        ) : (
          <Footer skill={skill} editor={editor} actions={actions} reload={reload} onClose={onClose} />
        )
      }
    >
      <div className="flex flex-col gap-5">
        <p className="text-ui text-text-2">{SKILL_PLACE}</p>
        {isShareable && (
          <ShareSwitch
            skill={skill}
            onChanged={(changed) => {
              // Show the change immediately, then load everything else that may have changed.
              replace({ ...data, skill: changed });
              reload();
            }}
          />
        )}
        {skill.sourceType === 'git' && <SkillGitSource skill={skill} onNew={reload} locked={isLocked} />}
        {skill.trust === 'scripts' && (
          <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
            Enthält Skripte. Sie laufen, wenn der Agent in seinem Computer arbeitet. Ohne Computer gibt es
            keine Shell, dann wirkt nur die Anleitung.
          </Alert>
        )}
        {skill.locallyModified && (
          <Alert icon={<PencilIcon aria-hidden />}>
            {skill.sourceType === 'git'
              ? 'Dieser Skill wurde hier angepasst. „Aktualisieren“ ersetzt ihn durch die Fassung aus dem Repository.'
              : 'Dieser Katalog-Skill wurde hier angepasst. Katalog-Updates überschreiben ihn nicht mehr.'}
          </Alert>
        )}
        <DialogError text={actions.error ?? error} />
        {editor.isChangedElsewhere && (
          <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />}>
            {CHANGED_ELSEWHERE}
          </Alert>
        )}
        <SkillMdEditor value={editor.text} onChange={editor.setText} readOnly={isLocked} />
        <OtherFiles files={files.filter(({ path }) => path !== SKILL_MD)} />
        <Revisions
          versions={versions}
          current={revision}
          human={isLocked ? 'Besitzer' : 'Du'}
          actions={actions}
          onRestore={isLocked ? undefined : (version) => void restore(version)}
        />
      </div>
    </ToolDialog>
  );
}

/**
 * For a git skill `place` is false, because `SkillGitSource` shows the location with a link.
 * `filter(Boolean)` removes that as well as a missing or empty location, so no double separator
 * appears: a git skill at revision 3 gets its source label and "Rev. 3", joined by one dot.
 */
function subtitleOf({ sourceType, sourceLocation, revision }: Skill): string {
  const place = sourceType !== 'git' && sourceLocation;
  return [SKILL_SOURCE_TYPE_LABELS[sourceType], place, `Rev. ${revision}`].filter(Boolean).join(' · ');
}

/**
 * Keeps the two buttons in their usual places but disabled and without handlers. The reason is
 * also written out between them, since a tooltip can't be opened on a touch screen.
 */
function LockedFooter() {
  return (
    <>
      <Button variant="danger-ghost" disabled title={TEAM_SKILL_LOCKED}>
        <Trash2Icon aria-hidden />
        Löschen
      </Button>
      <p className="mr-auto self-center text-label text-text-3">{TEAM_SKILL_LOCKED}</p>
      <Button variant="primary" disabled title={TEAM_SKILL_LOCKED}>
        Als neue Revision speichern
      </Button>
    </>
  );
}

interface FooterProps {
  skill: Skill;
  /**
   * The same object that feeds the text area, so a save sends the text that is on the screen.
   */
  editor: SkillText;
  actions: FormActions;
  /**
   * Called after a successful save, and also after a refused one to fetch the newer revision.
   */
  reload: () => void;
  onClose: () => void;
}

/**
 * The note is local to the footer and disappears with the dialog. It isn't part of
 * `editor.isChanged`, so a note alone doesn't enable saving.
 */
function Footer({ skill: { id, name, revision }, editor, actions, reload, onClose }: FooterProps) {
  const [note, setNote] = useState('');

  // Sends the loaded revision along, and the daemon answers with status 412 if the stored skill is
  // no longer at that revision. Example: the text was begun at revision 4 and somebody else saves
  // 5. The save with 4 is refused, `reload` brings 5, and since 4 < 5 the warning appears. The
  // next save sends 5 and goes through unless there is yet another revision.
  const save = () =>
    actions.run('save', async () => {
      try {
        // A note of spaces is trimmed to an empty string and sent as undefined, so it counts as no
        // note.
        const skill = await api.saveSkill(id, editor.text, note.trim() || undefined, revision);
        // Must come before `reload`. Text typed during the request would otherwise still be based
        // on the old revision, and the person's own save would be reported as a change from
        // elsewhere.
        editor.saved(skill.revision);
      } catch (error) {
        // The newer revision is loaded, and the editor says that the next save replaces it.
        if (!(error instanceof RequestError) || error.status !== 412) throw error;
        reload();
        // Ends the action without an error, because the warning above the editor explains the
        // situation. The note and the typed text stay for the next attempt.
        return;
      }
      // `note` is the value that was sent. If the field holds something else by now, the person
      // has begun the next note, and it is kept.
      setNote((now) => (now === note ? '' : now));
      toast.success('Neue Revision gespeichert');
      reload();
    });

  // Closes the dialog after the daemon has confirmed. If deleting fails, the dialog stays open and
  // shows the error.
  const remove = () =>
    actions.run('delete', async () => {
      await api.deleteSkill(id);
      onClose();
    });

  return (
    <>
      <ConfirmButton
        title={`„${name}“ löschen?`}
        text="Agenten, die ihn nutzen, verlieren ihn."
        confirmLabel="Löschen"
        destructive
        onConfirm={() => void remove()}
      >
        <Button variant="danger-ghost" {...actions.button('delete')}>
          <Trash2Icon aria-hidden />
          Löschen
        </Button>
      </ConfirmButton>
      <Input
        aria-label="Notiz zur Revision"
        placeholder="Was hast du geändert? (optional)"
        autoComplete="off"
        value={note}
        onChange={(event) => setNote(event.target.value)}
        className="flex-[1_1_12rem]"
      />
      <Button
        variant="primary"
        {...actions.button('save')}
        {...(!editor.isChanged && { disabled: true })}
        onClick={() => void save()}
      >
        Als neue Revision speichern
      </Button>
    </>
  );
}

interface ShareSwitchProps {
  skill: Skill;
  /**
   * Receives the record as the daemon returned it after the change.
   */
  onChanged: (skill: Skill) => void;
}

/** Shares a skill of the owner with everybody, or makes it private again. */
function ShareSwitch({ skill: { id, name, userId }, onChanged }: ShareSwitchProps) {
  // Separate from the actions of the dialog, so a running share makes this switch busy and not the
  // buttons of the footer.
  const actions = useActions();
  const textId = useId();
  const isShared = userId === null;

  // The switch takes its position from `userId` and not from the click, so it moves when
  // `onChanged` has put the new record in place. After a failure it still shows the stored state.
  const share = (on: boolean) =>
    actions.run('share', async () => {
      onChanged(await api.setSkillShared(id, on));
      toast.success(on ? `„${name}“ gilt jetzt für das ganze Team` : `„${name}“ ist wieder privat`);
    });

  return (
    <div className="ui-row items-start gap-x-4 gap-y-1.5">
      <div className="ui-row-text grid gap-0.5">
        <span className="flex items-center gap-1.5 text-ui font-medium">
          <UsersIcon aria-hidden />
          Für das ganze Team
        </span>
        <p id={textId} className="text-label text-pretty text-text-3">
          {isShared
            ? 'Alle Menschen im Team sehen und nutzen ihn. Ändern und löschen kannst nur du.'
            : 'Gerade nur für dich und nicht in Runden. Eingeschaltet sehen und nutzen ihn alle Menschen im Team — ändern kannst weiter nur du.'}
        </p>
      </div>
      <Switch
        label="Für das ganze Team"
        checked={isShared}
        busy={actions.isBusy}
        onChange={(on) => void share(on)}
      />
    </div>
  );
}

/** All files of the skill except SKILL.md. */
function OtherFiles({ files }: { files: SkillVersion['files'] }) {
  // Leaves out the heading too, so a skill that consists of SKILL.md alone has no empty section.
  if (files.length === 0) return null;
  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Weitere Dateien ({files.length})</h3>
      <ul className="flex flex-wrap gap-1.5">
        {files.map(({ path, executable }) => (
          <li key={path} className="max-w-full">
            <Badge title={path} className="max-w-full">
              <span className="truncate font-mono">
                {path}
                {executable && ' ⚙'}
              </span>
            </Badge>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The list shows and restores revisions by their details and id, so it doesn't require their file
 * contents.
 */
type Revision = Omit<SkillVersion, 'files'>;

interface RevisionsProps {
  versions: readonly Revision[];
  /**
   * The revision the skill has now. Its row gets no restore button.
   */
  current: number;
  /** The name to show for revisions by a person. */
  human: string;
  /**
   * Shared with the footer, so the restore buttons are disabled while a save or a deletion runs.
   */
  actions: FormActions;
  /** Undefined if the person may not change the skill. */
  onRestore: ((version: Revision) => void) | undefined;
}

/**
 * Keeps the order in which the versions arrive. An empty or missing note is shown as a dash, and
 * an author other than "human" is printed as stored.
 */
function Revisions({ versions, current, human, actions, onRestore }: RevisionsProps) {
  return (
    <section className="grid gap-1">
      <h3 className="text-ui font-medium">Revisionen</h3>
      <ul className="divide-y divide-line">
        {versions.map((version) => {
          // This `revision` belongs to the row and is compared with `current`: if the skill is at
          // 5, the rows 4 and 3 get a button and row 5 doesn't.
          const { id, revision, note, author, created } = version;
          return (
            <li key={id} className="ui-row min-h-9 items-center gap-x-3 text-ui">
              <MonoNumber className="flex-none">Rev. {revision}</MonoNumber>
              <span className="ui-row-text py-1 wrap-anywhere">{note || '—'}</span>
              <span className="flex-none text-label text-text-3">
                {author === 'human' ? human : author} · {formatShortDate(created)}
              </span>
              {onRestore && revision !== current && (
                <IconButton
                  size="sm"
                  label="Diese Revision wiederherstellen"
                  disabled={actions.isBusy}
                  onClick={() => onRestore(version)}
                >
                  <HistoryIcon aria-hidden />
                </IconButton>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
