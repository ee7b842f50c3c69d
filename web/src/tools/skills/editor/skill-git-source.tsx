/*
 * Renders the origin of a git skill with its branch and commit, next to one button for updates.
 * The record decides what the button does: without `updateCommit` it checks the repository, with
 * it the button fetches the update, after a question if the skill was changed here. Both actions
 * end with `onNew`, so the parent loads the record again, and a found update returns as
 * `updateCommit` and switches the button.
 */
import type { Skill } from '@norv/shared/records/skills';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate } from '../../../client/format.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { DownloadIcon, ExternalLinkIcon, GitBranchIcon, RefreshCwIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { isSafeLink } from '../../../widgets/links.ts';
import { TEAM_SKILL_LOCKED } from '../../../widgets/records/tools.tsx';
import { shortCommit, shortRepository } from '../commit.ts';

export interface SkillGitSourceProps {
  skill: Skill;
  /** Called when the skill's data on the daemon have changed. */
  onNew: () => void;
  /**
   * Disables the button and gives the reason as its tooltip. The link to the repository still
   * works.
   */
  locked: boolean;
}

/** Shows the repository from which a skill was imported, and whether it has a newer version. */
export function SkillGitSource({ skill, onNew, locked }: SkillGitSourceProps) {
  const { id, sourceLink, sourceBranch, sourceRef, updateCommit } = skill;
  const actions = useActions();
  /** The last check in this dialog has found no newer version. */
  const [isCurrent, setIsCurrent] = useState(false);

  // A found update isn't stored here, since it arrives with the reloaded record. The toast appears
  // just for the other result, which would otherwise change little on the screen.
  const check = () =>
    actions.run('check', async () => {
      const { current } = await api.checkSkillUpdate(id);
      setIsCurrent(current);
      if (current) toast.success('Auf dem neuesten Stand');
      onNew();
    });

  // Without a `sourceRef` in the answer, the message names the latest state instead of a commit.
  const update = () =>
    actions.run('update', async () => {
      const updated = await api.updateSkill(id);
      const state = updated.sourceRef ? shortCommit(updated.sourceRef) : 'neuesten Stand';
      toast.success(`Aktualisiert auf ${state} (Rev. ${updated.revision})`);
      onNew();
    });

  const { repository, folder } = placeOf(skill);
  const updateLabel = (
    <>
      {!actions.isBusy && <DownloadIcon aria-hidden />}
      Aktualisieren
    </>
  );
  // `as const` keeps the type of `size` at the literal "sm". As a plain string it wouldn't fit a
  // prop that accepts fixed sizes.
  const button = { size: 'sm', disabled: locked, title: locked ? TEAM_SKILL_LOCKED : undefined } as const;
  return (
    <div className="flex flex-wrap items-center gap-3 rounded-card border border-line px-3 py-2.5">
      <GitBranchIcon aria-hidden className="flex-none text-text-3" />
      <div className="grid min-w-0 flex-[1_1_12rem] gap-0.5">
        {isSafeLink(sourceLink) ? (
          <a
            href={sourceLink}
            target="_blank"
            rel="noreferrer"
            className="inline-flex min-w-0 items-center gap-1.5 font-mono text-label underline-offset-2 hover:underline"
          >
            <span className="min-w-0 wrap-anywhere">
              {shortRepository(repository)}
              {folder !== '.' && `/${folder}`}
            </span>
            <ExternalLinkIcon aria-hidden className="flex-none" />
          </a>
        ) : (
          <span className="font-mono text-label wrap-anywhere">{repository}</span>
        )}
        <p className="text-label text-text-3">
          {sourceBranch ?? 'Standard-Branch'} · Commit{' '}
          <span className="font-mono">{sourceRef ? shortCommit(sourceRef) : '—'}</span>
          {newsOf(skill, isCurrent)}
        </p>
      </div>
      {updateCommit && skill.locallyModified ? (
        <ConfirmButton
          title="Eigene Fassung ersetzen?"
          text="Dieser Skill wurde hier angepasst. Die Fassung aus dem Repository tritt an seine Stelle. Die jetzige steht danach unter „Revisionen“ und lässt sich wiederherstellen."
          confirmLabel="Ersetzen"
          onConfirm={() => void update()}
        >
          <Button {...button} busy={actions.isBusy}>
            {updateLabel}
          </Button>
        </ConfirmButton>
      ) : updateCommit ? (
        <Button {...button} busy={actions.isBusy} onClick={() => void update()}>
          {updateLabel}
        </Button>
      ) : (
        <Button {...button} busy={actions.isBusy} onClick={() => void check()}>
          {!actions.isBusy && <RefreshCwIcon aria-hidden />}
          Update prüfen
        </Button>
      )}
    </div>
  );
}

/** Splits the stored location, which has the form "repository#folder". */
function placeOf({ sourceLocation }: Skill): { repository: string; folder: string } {
  // A missing location is treated as an empty one and gives an empty repository with the folder
  // ".".
  const location = sourceLocation ?? '';
  // Splits at the last "#", so an earlier one remains part of the repository.
  // "owner/repo#skills/pdf" becomes "owner/repo" and "skills/pdf". Without a "#" the folder is
  // ".", the root, which the link text leaves out.
  const end = location.lastIndexOf('#');
  return end < 0
    ? { repository: location, folder: '.' }
    : { repository: location.slice(0, end), folder: location.slice(end + 1) };
}

/** Describes the result and the time of the last check. */
function newsOf({ updateCommit, updateChecked }: Skill, isCurrent: boolean): string {
  // A known update takes precedence over the result and date of the check, even if `isCurrent` is
  // still true from an earlier one.
  if (updateCommit) return ` · neu: ${shortCommit(updateCommit)}`;
  // Each part brings its own separator, because the text directly follows the commit. Without a
  // check the result is an empty string. After the dialog is opened again, `isCurrent` is false
  // and just the date remains.
  return [isCurrent && ' · aktuell', updateChecked && ` · geprüft ${formatShortDate(updateChecked)}`]
    .filter(Boolean)
    .join('');
}
