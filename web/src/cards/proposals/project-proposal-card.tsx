/*
 * Shows a project proposed by an agent and sends the decision to create or reject it. One set of
 * edits holds the form fields, the chosen department and whether the form is open. The editing
 * flag picks the source for display and request alike: the edits, or the card as proposed. The
 * department stands apart and comes from the edits in both cases. After creation the person is
 * taken to the new project, unless they have moved to another page meanwhile.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { EXTERNAL_PROPOSAL_NOTE } from '@norv/shared/records/settings';
import { inheritedDepartmentId } from '@norv/shared/team/departments';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { openChat } from '../../client/open-chat.ts';
import { navigate, watchPage } from '../../client/router.ts';
import { selectProject } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon } from '../../ui/icons.ts';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { OwnFolderLine, ReadersLine } from '../../widgets/records/readers.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError } from '../parts.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { CreatedBadge } from './created-badge.tsx';
import { ProjectProposalForm } from './project-proposal-form.tsx';
import { ProjectProposalView } from './project-proposal-view.tsx';
import { ProposalActions } from './proposal-actions.tsx';

/**
 * A project proposed by an agent. Edits in the form apply only while the form is open; when it is closed, the card
 * shows and creates the original proposal. The department can also be chosen without opening the form.
 */
export function ProjectProposalCard({ message, card }: MessageCardProps<'project-proposal'>) {
  // The shared emptyList keeps the same reference across calls. A literal [] in the selector would
  // be a new array each time and look like a change to a comparison by reference.
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const departments = useDepartments();
  const decision = useDecision();
  // Taking form and departmentId out leaves exactly the form's fields in edits, which can then be
  // spread into the request. Missing parent and lead ids become empty strings here, while a null
  // departmentId means that the department is inherited.
  const [{ form, departmentId, ...edits }, change] = useCardEdits(message.id, {
    form: false,
    departmentId: card.departmentId ?? null,
    name: card.name,
    goal: card.goal,
    parentId: card.parentId ?? '',
    lead: card.lead ?? '',
    members: card.members,
    briefing: card.briefing,
    kickoff: card.kickoff,
  });
  // Changes only the flag. Typed values stay in the edits and are back when the form is opened
  // again.
  const setForm = (isOpen: boolean) => change({ form: isOpen });

  const open = card.status === 'open';
  // The form flag can still be set when the card is decided, so the status is checked too. A
  // decided card therefore never shows the form.
  const editing = open && form;
  // While editing, the inherited department follows the parent and lead chosen in the form.
  // Otherwise it follows those of the proposal.
  const { parentId, lead } = editing ? edits : card;
  // Shared by the form and the view, so both offer the same department choice. Empty or undefined
  // ids are turned into null for inheritedDepartmentId.
  const department = {
    departmentId,
    onDepartment: (id: string | null) => change({ departmentId: id }),
    inherited: inheritedDepartmentId({ parentId: parentId || null, lead: lead || null }, projects, agents),
  };

  async function create(): Promise<void> {
    // Has to be called before the request, so that stayed() can tell afterwards whether the person
    // left the page while waiting.
    const stayed = watchPage();
    await decision.decide(async () => {
      // With the form closed, only the decision and the department are sent. With it open, the
      // edited fields go along, and an empty parent or lead becomes null. When the list of
      // departments is empty, departmentId is left out entirely, because looking it up would turn
      // any chosen id into null.
      const { card: created } = await api.decideProjectProposal(message.id, {
        decision: 'create',
        ...(editing && { ...edits, parentId: edits.parentId || null, lead: edits.lead || null }),
        // A department that was deleted meanwhile counts as none.
        ...(departments.length > 0 && { departmentId: byId(departments, departmentId)?.id ?? null }),
      });
      // Reached only if the request succeeded. After an error the form stays open with its edits.
      setForm(false);
      // Checks the returned card, not the one from the props, which still holds the state before
      // the decision.
      if (created?.type === 'project-proposal' && created.status === 'created' && stayed()) goOn(created);
    }, 'accept');
  }

  // An empty name blocks accepting only while editing, since with the form closed the edited name
  // isn't sent.
  return (
    <CardFrame
      icon={<CardTypeIcon type="project-proposal" />}
      header={`${card.parentId ? 'Unterprojekt' : 'Projekt'} · ${open ? 'Vorschlag' : card.name}`}
      tone={open ? 'highlight' : undefined}
      trailing={<CreatedBadge status={card.status} changed={card.changed} />}
      footer={
        open ? (
          <ProposalActions
            decision={decision}
            accept="Anlegen"
            incomplete={editing && !edits.name.trim()}
            onAccept={() => void create()}
            editing={form}
            onEditing={setForm}
            onReject={() =>
              void decision.decide(
                () => api.decideProjectProposal(message.id, { decision: 'reject' }),
                'reject',
              )
            }
          />
        ) : (
          card.status === 'created' && <CreatedFooter card={card} />
        )
      }
    >
      {editing ? (
        <ProjectProposalForm edits={edits} onChange={change} {...department} />
      ) : (
        <ProjectProposalView card={card} {...department} />
      )}
      {open && !form && (
        <p className="text-pretty text-text-3">
          Legt einen Ordner mit Briefing und Gedächtnis an; es geht in einem neuen Chat im Projekt weiter.
        </p>
      )}
      {open && <ReadersLine of={{ type: 'project' }} />}
      {open && card.macFolder && <OwnFolderLine />}
      {card.rationale && <p className="text-label text-pretty text-text-3">{card.rationale}</p>}
      {card.external && (
        <p className="text-pretty text-waiting">{EXTERNAL_PROPOSAL_NOTE} Den Auftakt schreibst dann du.</p>
      )}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

/**
 * The two buttons are independent: the chat needs only its id, while the project link needs the
 * project itself to be found in the store.
 */
function CreatedFooter({ card: { targetChatId, projectId } }: { card: CardOf<'project-proposal'> }) {
  const project = useAppStore((state) => selectProject(state, projectId));
  return (
    <>
      {targetChatId && (
        <Button size="sm" onClick={() => openChat(targetChatId)}>
          Im Projekt weiter
        </Button>
      )}
      {project && (
        <Button
          variant="link"
          className="ml-auto"
          onClick={() => navigate({ section: 'projects', id: project.id })}
        >
          Projekt öffnen
          <ArrowRightIcon aria-hidden className="size-3.5" />
        </Button>
      )}
    </>
  );
}

/** Opens the new project's chat, or else its page. */
function goOn({ targetChatId, projectId }: CardOf<'project-proposal'>): void {
  // Without either id, nothing is opened and the person stays on the card.
  if (targetChatId) openChat(targetChatId);
  else if (projectId) navigate({ section: 'projects', id: projectId });
}
