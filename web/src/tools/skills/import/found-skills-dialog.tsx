/*
 * Lists found skills with checkboxes and imports the chosen ones. The caller supplies the list,
 * the import function and the actions, so the same dialog serves different sources. What is chosen
 * is derived on each render, from the preselection or from the person's own choice, and reduced to
 * finds without an error. The checkboxes, the number on the button and the import use this one
 * result and therefore agree.
 */
import type { FoundSkill, Skill } from '@norv/shared/records/skills';
import { counted } from '@norv/shared/text';
import { type ReactNode, useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { Checkbox } from '../../../ui/controls/checkbox.tsx';
import { cx } from '../../../ui/cx.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import type { FormActions } from '../../../widgets/forms/use-form-actions.ts';
import { LoadingSkeleton, MonoNumber } from '../../../widgets/page.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { DashedNote, SKILL_TRUST_INFO } from '../../../widgets/records/tools.tsx';
import { DialogError, ToolDialog } from '../../tool-dialog.tsx';

export interface FoundSkillsDialogProps {
  title: string;
  subtitle: ReactNode;
  /**
   * Null or undefined means that there is no result yet, and neither rows nor a note appear. An
   * empty `finds` means that the search found nothing, which the dialog says.
   */
  list: FoundSkills | null | undefined;
  isLoading?: boolean;
  loadError?: string | null;
  /** Disables the import, for example while a check is running. */
  isLocked?: boolean;
  /**
   * Owned by the caller, so an error that the caller sets, for example after a failed check, is
   * shown here as well.
   */
  actions: FormActions;
  importSkills: (paths: string[]) => Promise<Skill[]>;
  onClose: () => void;
  /**
   * Called after a successful import. After a failure the dialog stays open with the same choice.
   */
  onDone: () => void;
  /** Shown above the list. */
  children?: ReactNode;
}

interface FoundSkills {
  /** Identifies the source in which the skills were found. Another source starts with its own preselection. */
  id: string;
  finds: readonly FoundSkill[];
  /**
   * Paths that are matched with those in `finds`. A path without a match, or one whose find has an
   * error, has no effect.
   */
  preselection: readonly string[];
}

/** A dialog to choose which of the found skills to import. */
export function FoundSkillsDialog(props: FoundSkillsDialogProps) {
  const { list, actions, importSkills, onClose, onDone } = props;
  /** Undefined until the person changes the preselection. */
  const [choice, setChoice] = useState<{ listId: string; paths: readonly string[] }>();
  // A choice counts just for the list in which it was made. If the list "a" is replaced by "b",
  // the preselection of "b" applies in the same render, with no effect to reset the state. An
  // empty choice is still a choice and doesn't bring the preselection back.
  const wanted = choice && choice.listId === list?.id ? choice.paths : (list?.preselection ?? []);
  // Follows the order of `finds` and not that of the clicks. With the finds a, b and c, an error
  // in b and all three wanted, the result is a and c.
  const chosen = (list?.finds ?? [])
    .filter(({ path, error }) => !error && wanted.includes(path))
    .map(({ path }) => path);

  const run = () =>
    actions.run('import', async () => {
      await importSkills(chosen);
      toast.success(`${counted(chosen.length, 'Skill', 'Skills')} importiert`);
      onDone();
    });

  return (
    <ToolDialog
      wide
      title={props.title}
      subtitle={props.subtitle}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button
            variant="primary"
            busy={actions.isBusy}
            disabled={props.isLocked || chosen.length === 0}
            onClick={() => void run()}
          >
            {chosen.length > 0 ? `${chosen.length} importieren` : 'Importieren'}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        {props.children}
        <DialogError text={actions.error ?? props.loadError} />
        {props.isLoading && <LoadingSkeleton />}
        {list?.finds.length === 0 && <DashedNote>Keine SKILL.md gefunden.</DashedNote>}
        {list && list.finds.length > 0 && (
          <ul className="divide-y divide-line rounded-card border border-line">
            {list.finds.map((find) => (
              <li
                key={find.path}
                className="px-3 py-2.5 [content-visibility:auto] [contain-intrinsic-block-size:auto_4rem]"
              >
                <FoundSkillBox
                  find={find}
                  checked={chosen.includes(find.path)}
                  onChange={(on) => {
                    // Starts from `chosen`, so the first click takes over the preselection: with a
                    // and b preselected, unticking a stores b alone. Removing the path before
                    // adding it prevents duplicates.
                    const others = chosen.filter((path) => path !== find.path);
                    setChoice({ listId: list.id, paths: on ? [...others, find.path] : others });
                  }}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
    </ToolDialog>
  );
}

interface FoundSkillBoxProps {
  find: FoundSkill;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/** One found skill. Its texts come from an external source and can have any length. */
function FoundSkillBox({ find, checked, onChange }: FoundSkillBoxProps) {
  // An error takes the place of the description, hides the trust badge and disables the checkbox.
  const { name, path, description, trust, exists, error } = find;
  const { label, tone, title } = SKILL_TRUST_INFO[trust];
  return (
    <Checkbox
      checked={checked}
      onChange={onChange}
      disabled={error !== null}
      text={<span className="line-clamp-2 wrap-anywhere">{error ?? description}</span>}
      className={cx(error !== null && 'opacity-60')}
    >
      <span className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
        <span className="line-clamp-2 min-w-0 font-medium wrap-anywhere">{name}</span>
        <MonoNumber className="min-w-0 wrap-anywhere">{path}</MonoNumber>
        {!error && (
          <ToneBadge tone={tone} title={title} showDot={false}>
            {label}
          </ToneBadge>
        )}
        {exists && <ToneBadge>schon da, wird aktualisiert</ToneBadge>}
      </span>
    </Checkbox>
  );
}
