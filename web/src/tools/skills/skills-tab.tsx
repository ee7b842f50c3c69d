/*
 * Shows the library, the directory search and the catalogue below each other and owns the dialogs
 * that open from them. One load supplies both the library and the catalogue, and every change
 * reported by a child leads to `reload`, which brings the new state. `dialog` holds the one open
 * dialog. Requests may end after the person has moved on, so `finish` and the `onAdded` handler
 * look at the current dialog before they replace it.
 */
import type { CatalogSkill } from '@norv/shared/records/skills';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { FolderIcon, GitBranchIcon, PlusIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { ErrorNote, LoadingSkeleton } from '../../widgets/page.tsx';
import { ToolsIntro, ToolsSection } from '../../widgets/records/tools.tsx';
import { SkillDirectorySearch } from './skill-directory-search.tsx';
import { SkillLibrary } from './skill-library.tsx';

/**
 * The dialogs are imported dynamically inside the loader, so their code is not among the static
 * imports of this module. The loader picks the named export.
 */
const SkillEditorDialog = lazyView(
  async () => (await import('./editor/skill-editor-dialog.tsx')).SkillEditorDialog,
);
const NewSkillDialog = lazyView(async () => (await import('./editor/new-skill-dialog.tsx')).NewSkillDialog);
const SkillImportDialog = lazyView(
  async () => (await import('./import/skill-import-dialog.tsx')).SkillImportDialog,
);

/** The open dialog. */
type OpenDialog =
  { kind: 'skill'; skillId: string } | { kind: 'new' } | { kind: 'import'; from: 'claude' | 'git' };

/** The person's skills, and the ways to add new ones. */
export function SkillsTab() {
  const isOwner = useIsOwner();
  const { data, error, reload } = useLoaded('skills', api.skills);
  // A single value for all kinds, so two dialogs can't be open at once. Each opening creates a new
  // object, and `finish` relies on that.
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  // An error takes the place of the whole tab only while there is no data. Once there is data, the
  // content stays and the error appears in the note below the catalogue.
  if (!data) return error === null ? <LoadingSkeleton /> : <ErrorNote text={error} />;

  /**
   * Closes a dialog when its request has ended. If the person has closed it and opened another one meanwhile, that
   * one stays.
   */
  function finish(ended: OpenDialog, next: OpenDialog | null = null): void {
    // Compares by identity, not by content. If the editor of a skill is closed and the same skill
    // is opened again, the second object differs, so a late end of the first request leaves it
    // open. After a skill was created, `next` swaps the "new" dialog for the editor of that skill
    // in one step.
    setDialog((now) => (now === ended ? next : now));
    // Runs even when another dialog stays open, because the ended request may have changed the
    // library either way.
    reload();
  }

  // The editor closes through `finish`, so each closing loads the list again. The dialogs for new
  // skills and imports call `finish` only when they are done; cancelling them just clears the
  // state without a reload.
  return (
    <>
      <ToolsIntro>
        Skills sind Anleitungen für wiederkehrende Aufgaben. Ein Agent lädt einen Skill selbst, wenn er zur
        Aufgabe passt. Jede Änderung ist eine neue Revision.
      </ToolsIntro>
      <ToolsSection
        title="Bibliothek"
        trailing={
          <div className="flex flex-wrap gap-2">
            {isOwner && (
              <Button size="sm" onClick={() => setDialog({ kind: 'import', from: 'claude' })}>
                <FolderIcon aria-hidden />
                Aus Claude
              </Button>
            )}
            <Button size="sm" onClick={() => setDialog({ kind: 'import', from: 'git' })}>
              <GitBranchIcon aria-hidden />
              Aus Git
            </Button>
            <Button size="sm" onClick={() => setDialog({ kind: 'new' })}>
              <PlusIcon aria-hidden />
              Neu
            </Button>
          </div>
        }
      >
        <SkillLibrary skills={data.library} onOpen={(skillId) => setDialog({ kind: 'skill', skillId })} />
      </ToolsSection>
      <SkillDirectorySearch
        onAdded={(skillId) => {
          // Opens the added skill only if no dialog is open. An import can take a while, and `??`
          // keeps whatever the person opened in the meantime.
          setDialog((now) => now ?? { kind: 'skill', skillId });
          reload();
        }}
      />
      <SkillCatalog skills={data.catalog.filter(({ installed }) => !installed)} onInstalled={reload} />
      <ErrorNote text={error} />
      <OverlayBoundary>
        {dialog?.kind === 'skill' && (
          <SkillEditorDialog key={dialog.skillId} id={dialog.skillId} onClose={() => finish(dialog)} />
        )}
        {dialog?.kind === 'new' && (
          <NewSkillDialog
            onClose={() => setDialog(null)}
            onDone={(skillId) => finish(dialog, { kind: 'skill', skillId })}
          />
        )}
        {dialog?.kind === 'import' && (
          <SkillImportDialog
            kind={dialog.from}
            onClose={() => setDialog(null)}
            onDone={() => finish(dialog)}
          />
        )}
      </OverlayBoundary>
    </>
  );
}

interface SkillCatalogProps {
  /** The skills that the person doesn't have yet. */
  skills: readonly CatalogSkill[];
  /**
   * Has to load the data again: an installed skill leaves the catalogue only when the new answer
   * marks it as `installed`.
   */
  onInstalled: () => void;
}

/** The catalogue of skills that are shipped with norvd. */
function SkillCatalog({ skills, onInstalled }: SkillCatalogProps) {
  const actions = useActions();
  // Hides the heading too, so the section disappears once the last skill is installed and the list
  // was loaded again.
  if (skills.length === 0) return null;

  // The slug is the key here and in `actions.button`, which ties the busy state to the card that
  // was clicked.
  const install = ({ slug, name }: CatalogSkill) =>
    actions.run(slug, async () => {
      // Must come first: if the call rejects, neither the toast nor the reload is reached.
      await api.installSkill(slug);
      toast.success(`${name} hinzugefügt`);
      onInstalled();
    });

  return (
    <ToolsSection title="Katalog">
      <ul className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
        {skills.map((skill) => (
          <li
            key={skill.slug}
            className="flex flex-col items-start gap-2 rounded-card border border-line bg-raised p-3.5"
          >
            <div>
              <h3 className="text-head font-medium wrap-anywhere">{skill.name}</h3>
              {skill.category && <p className="text-label text-text-3">{skill.category}</p>}
            </div>
            <p className="line-clamp-3 flex-1 text-ui text-pretty text-text-2">{skill.description}</p>
            <Button
              size="sm"
              aria-label={`${skill.name} hinzufügen`}
              {...actions.button(skill.slug)}
              onClick={() => void install(skill)}
            >
              <PlusIcon aria-hidden />
              Hinzufügen
            </Button>
          </li>
        ))}
      </ul>
    </ToolsSection>
  );
}
