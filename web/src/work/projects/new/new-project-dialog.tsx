/*
 * Shows the form for a new project and creates the project from it. `NewProjectDialog` follows the
 * current request and mounts a fresh form for each new one. The form keeps its own fields, while
 * the folder's state comes from `useFolderChoice`, which gets `takeName` as its callback for a
 * checked folder. Submitting joins both into one call; after that the project is put into the
 * store, the dialog closes and the router goes to the project's page, in that order.
 */
import { INSTRUCTIONS_MAX } from '@norv/shared/limits';
import type { Project, ProjectFolderCheck } from '@norv/shared/records/project';
import { isCeo } from '@norv/shared/team/people';
import { useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { byId } from '../../../client/lookup.ts';
import { applyAnswer } from '../../../client/open-chat.ts';
import { navigate } from '../../../client/router.ts';
import { selectProject } from '../../../client/selectors.ts';
import { emptyList, getAppState, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, FieldGroup, Input, Textarea } from '../../../ui/controls/field.tsx';
import { isEnter } from '../../../ui/keys.ts';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { ErrorNote } from '../../../widgets/page.tsx';
import { AgentMultiPicker } from '../../../widgets/pickers/agent-multi-picker.tsx';
import { AgentPicker } from '../../../widgets/pickers/agent-picker.tsx';
import { projectAgentIds, useProjectAgentIds } from '../../../widgets/pickers/project-agents.ts';
import { ProjectPicker } from '../../../widgets/pickers/project-picker.tsx';
import { setProjectExpanded } from '../../../widgets/records/projects.tsx';
import { OwnFolderLine, ReadersLine } from '../../../widgets/records/readers.tsx';
import { GOAL_MAX, NAME_MAX } from '../records.ts';
import { FolderFields } from './folder-fields.tsx';
import { closeNewProject, useNewProjectRequest } from './request.ts';
import {
  BRIEFING_EXAMPLE,
  BRIEFING_EXAMPLE_OWN,
  briefingHint,
  createdToast,
  createLabel,
  KEPT_HINT,
} from './texts.ts';
import { useFolderChoice } from './use-folder-choice.ts';

/** The dialog that `openNewProject` opens. */
export function NewProjectDialog() {
  const request = useNewProjectRequest();
  // Keeps the last request after the current one has become null, so the form stays mounted with
  // `isOpen` false while the dialog closes.
  const [shown, setShown] = useState({ request, number: 0 });
  // Setting state while rendering makes React start over with the new value before it draws the
  // children. The comparison ends this after one round. The raised number becomes the form's key,
  // so nothing typed for an earlier request survives, even if the parent is the same.
  if (request && request !== shown.request) setShown({ request, number: shown.number + 1 });
  if (!shown.request) return null;
  return <NewProjectForm key={shown.number} parentId={shown.request.parentId} isOpen={request !== null} />;
}

/**
 * Shares its name with the component below. That works because one is a type and the other a
 * value.
 */
interface NewProjectForm {
  name: string;
  goal: string;
  /** An empty id means none. */
  parentId: string;
  /**
   * Also empty for none. `chooseLead` keeps this agent out of `members`.
   */
  lead: string;
  members: readonly string[];
  briefing: string;
}

/**
 * Reads the store once without subscribing, since it only supplies the starting values. Agents or
 * projects that change later don't touch what the form already holds.
 */
function emptyForm(parentId: string | undefined): NewProjectForm {
  const { app } = getAppState();
  const parent = byId(app?.projects, parentId);
  const candidates = projectAgentIds(app?.agents ?? emptyList);
  // Suggests an agent only if exactly one remains besides the CEO. With the CEO and one other
  // agent, that other agent is preselected; with two others, or none, the field starts empty.
  const [only, ...others] = candidates.filter((id) => !isCeo(id));
  // The parent's lead goes first. If that agent isn't among the candidates, the field stays empty,
  // and the single remaining agent is not tried instead.
  const lead = parent?.lead ?? (only && others.length === 0 ? only : '');
  return {
    name: '',
    goal: '',
    parentId: parent?.id ?? '',
    lead: candidates.includes(lead) ? lead : '',
    members: [],
    briefing: '',
  };
}

function NewProjectForm({ parentId, isOpen }: { parentId: string | undefined; isOpen: boolean }) {
  // The shared `emptyList` is the same object each time, whereas a new array would look like a
  // change on every read.
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const agentIds = useProjectAgentIds();
  const nameField = useRef<HTMLInputElement>(null);
  // The function form runs `emptyForm` only on mount. Another `parentId` takes effect because the
  // new key mounts a new form.
  const [form, setForm] = useState(() => emptyForm(parentId));
  // Merges into the latest state, so two calls in one event add up, as when `chooseParent` sets
  // the parent and then the lead.
  const set = (change: Partial<NewProjectForm>) => setForm((now) => ({ ...now, ...change }));
  /** The name that was taken from the chosen folder. Choosing another folder may replace it. */
  const givenName = useRef('');
  const folder = useFolderChoice(isOpen, takeName);
  const { isBusy, error, setError, run } = useFormActions();

  const { check } = folder.choice;
  // The check survives a switch back to the Norvd folder, so each use of it below also asks for
  // `isOwn`. Otherwise a folder that is no longer wanted would still lock fields or be sent.
  const isOwn = folder.choice.kind === 'own';
  const existing = isOwn ? check?.existing : null;
  /** The folder already has a project, which stays as it is. What was typed before stays in sight, to be copied. */
  const isKept = Boolean(existing);
  const name = form.name.trim();
  // An own folder needs a finished check but no name, while a Norvd folder needs a name that isn't
  // just spaces.
  const isReady = isOwn ? check !== null : name !== '';
  const parent = byId(projects, form.parentId);

  function takeName({ name: folderName, existing: known }: ProjectFolderCheck): void {
    // `maxLength` on the field limits only typing, so a name set by code has to be cut here.
    const found = folderName.slice(0, NAME_MAX);
    setForm((now) => {
      // A typed name is kept, unless the folder already has a project, whose name then replaces
      // it. A name still equal to the one last taken counts as untouched: after `shop`, choosing
      // `blog` gives `blog`, but `shop 2` typed in between stays.
      if (!known && now.name.trim() && now.name !== givenName.current) return now;
      givenName.current = found;
      return { ...now, name: found };
    });
  }

  function chooseLead(lead: string): void {
    // Takes the new lead out of the members, so that no agent is sent in both roles.
    set({ lead, members: form.members.filter((id) => id !== lead) });
  }

  function chooseParent(id: string): void {
    const lead = byId(projects, id)?.lead;
    set({ parentId: id });
    // The parent's lead only fills an empty field and never replaces a choice, and it must be an
    // agent the picker offers. Going through `chooseLead` also removes it from the members.
    if (lead && !form.lead && agentIds.includes(lead)) chooseLead(lead);
  }

  async function create(): Promise<void> {
    // Enter in the name field also leads here and isn't held back by the disabled button, so the
    // condition is tested again and the reason shown.
    if (!isReady) {
      setError(isOwn ? 'Wähl zuerst einen Ordner.' : 'Gib dem Projekt einen Namen.');
      return;
    }
    await run('create', async () => {
      const goal = form.goal.trim();
      const briefing = form.briefing.trim();
      // Empty fields don't go out as empty strings: parent and lead become null, goal and briefing
      // are left out. For an own folder the parent is null in any case, and for a Norvd folder
      // both folder fields are null, even if a check is still held.
      const project = await api.createProject({
        name,
        parentId: isOwn ? null : form.parentId || null,
        lead: form.lead || null,
        members: [...form.members],
        macFolder: isOwn && check ? check.path : null,
        deviceId: isOwn && check ? check.deviceId : null,
        ...(goal && { goal }),
        ...(briefing && { briefing }),
      });
      // The daemon's event may arrive after this response. Add the project now, so that its page finds it.
      if (!selectProject(getAppState(), project.id)) applyAnswer({ type: 'project.updated', project });
      // Uses the parent from the answer, not from the form, and expands it so that the new project
      // isn't hidden beneath it.
      if (project.parentId) setProjectExpanded(project.parentId, true);
      // A failed request throws before this line, so the dialog stays open with everything that
      // was typed.
      closeNewProject();
      const { title, description } = createdToast(project, isOwn ? check : null);
      toast.success(title, description ? { description } : {});
      navigate({ section: 'projects', id: project.id });
    });
  }

  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && closeNewProject()}
      size="lg"
      locked={isBusy}
      title={parent ? 'Neues Unterprojekt' : 'Neues Projekt'}
      description="Ein Ordner mit Briefing. Agenten, die hier arbeiten, lesen zuerst, worum es geht."
      initialFocus={nameField}
      footer={
        <>
          <div className="grid w-full gap-2">
            <ReadersLine of={{ type: 'project' }} />
            {isOwn && <OwnFolderLine />}
            <ErrorNote text={error} />
          </div>
          <Button disabled={isBusy} onClick={closeNewProject}>
            Abbrechen
          </Button>
          <Button variant="primary" disabled={!isReady} busy={isBusy} onClick={() => void create()}>
            {createLabel(existing, parent !== undefined)}
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-[minmax(0,1fr)] gap-4">
        <Field label="Name">
          <Input
            ref={nameField}
            maxLength={NAME_MAX}
            placeholder={isOwn ? 'wie der Ordner' : 'z. B. Preise Q4'}
            disabled={isKept}
            value={form.name}
            onChange={(event) => set({ name: event.target.value })}
            onKeyDown={(event) => {
              if (isEnter(event)) void create();
            }}
          />
        </Field>
        <Field label="Liegt in">
          <ProjectPicker value={form.parentId} onChange={chooseParent} disabled={isOwn} />
        </Field>
        <Field label="Ziel in einem Satz">
          <Input
            maxLength={GOAL_MAX}
            placeholder="Was soll hier am Ende rauskommen?"
            readOnly={isKept}
            value={form.goal}
            onChange={(event) => set({ goal: event.target.value })}
          />
        </Field>
        <FolderFields folder={folder} name={name} parent={parent} onOwnFolder={() => set({ parentId: '' })} />
        {!isKept && (
          <>
            <Field label="Leitung">
              <AgentPicker only={agentIds} value={form.lead} onChange={chooseLead} />
            </Field>
            <FieldGroup label="Mitglieder">
              <AgentMultiPicker
                only={agentIds}
                exclude={form.lead}
                selection={form.members}
                onChange={(members) => set({ members })}
              />
            </FieldGroup>
          </>
        )}
        <Field
          label={
            <>
              Briefing <span className="font-normal text-text-3">(optional, später änderbar)</span>
            </>
          }
          hint={isKept ? KEPT_HINT : briefingHint(projects, parent)}
        >
          <Textarea
            code
            rows={4}
            maxLength={INSTRUCTIONS_MAX}
            placeholder={isOwn ? BRIEFING_EXAMPLE_OWN : BRIEFING_EXAMPLE}
            readOnly={isKept}
            value={form.briefing}
            onChange={(event) => set({ briefing: event.target.value })}
          />
        </Field>
      </div>
    </Dialog>
  );
}
