/*
 * Lets a person write a message on a project's page and turns it into a new chat with a chosen
 * agent. The text lives in a draft stored under the project's id, and the agent is the project's
 * default until the menu picks another one. Sending empties the draft, starts the chat through the
 * API and then opens it, carrying over whatever was typed in the meantime. If the person has moved
 * to another page by then, the chat starts without being opened.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { theAgent } from '@norv/shared/text';
import { useRef, useState } from 'react';
import { WishNote } from '../../../cards/wish-note.tsx';
import { api } from '../../../client/api/index.ts';
import { draftOf, prependToDraft, useComposerDraft } from '../../../client/draft.ts';
import { byId } from '../../../client/lookup.ts';
import { openChat } from '../../../client/open-chat.ts';
import { currentRoute } from '../../../client/router.ts';
import { skipNewMarker } from '../../../client/seen.ts';
import { useIsMultiUser } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { useIsSending } from '../../../client/wishes/index.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Textarea } from '../../../ui/controls/field.tsx';
import { ArrowUpIcon, ChevronDownIcon } from '../../../ui/icons.ts';
import { isEnter } from '../../../ui/keys.ts';
import { DropdownMenu, MenuHeading, MenuItem } from '../../../ui/layers/menu.tsx';
import { agentRole, projectAgents, projectFirst } from '../project-agents.ts';

/** A text field whose message starts a new chat in the project. */
export function ProjectComposer({ project }: { project: Project }) {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const field = useRef<HTMLTextAreaElement>(null);
  // The project's id is the key for the draft, the sending state and the note above the field, so
  // these three have to use the same id.
  const [text, setText] = useComposerDraft(project.id);
  const isSending = useIsSending(project.id);
  const isMultiUser = useIsMultiUser();

  // The project's own agents come first and all agents follow as a fallback, so a project without
  // agents still gets a default. Agents may appear twice in this list, which doesn't matter
  // because only the first is taken. `usual` is undefined only when both lists are empty.
  const [usual] = [...projectAgents(project, agents), ...agents];
  // The chosen agent applies until the project's default agent changes.
  const [choice, setChoice] = useState<{ agentId: string; insteadOf: string | undefined } | null>(null);
  // Say the default is A and the person picks B: the choice is stored as B instead of A. Once the
  // default becomes C, `insteadOf` no longer matches and C is used. The default also returns when
  // the picked agent is missing from the list.
  const chosen = (choice && choice.insteadOf === usual?.id && byId(agents, choice.agentId)) || usual;
  // The check for `chosen` also narrows its type, which lets `send` read `chosen.id` after its
  // guard.
  const canSend = text.trim() !== '' && chosen !== undefined;

  async function send(): Promise<void> {
    // The Enter key calls `send` directly and bypasses the disabled button, so both conditions
    // have to be tested here as well.
    if (!canSend || isSending) return;
    // Remembered before the request, to notice afterwards whether the person has gone elsewhere.
    const page = currentRoute();
    // Empties the field before the request, so that anything found in the draft afterwards was
    // written while waiting. The request still sends the old words, because `text` keeps its value
    // from this render.
    setText('');
    // The note above the field says why a message has failed.
    const started = await api.startInProject(project.id, chosen.id, text.trim()).catch(() => null);
    // A failed start ends here and leaves the person on the project's page.
    if (!started) return;
    // Runs before the route is compared, so it also applies to a chat that is not opened.
    skipNewMarker(started.chat.id);
    // Someone who has left the page is not pulled into the new chat. What they typed while waiting
    // stays in the project's draft.
    if (currentRoute() !== page) return;
    // On a slow line, people write on before the chat opens. A correction has to reach the agent that it is meant for.
    prependToDraft(started.chat.id, draftOf(project.id));
    // Has to follow the transfer above, which reads the same draft. Without this step the words
    // would stand in both the chat and the project.
    setText('');
    openChat(started.chat);
  }

  return (
    <div>
      <WishNote about={project.id} className="mb-2 px-1" />
      <div className="rounded-card border border-line-strong bg-raised focus-within:border-text-3">
        <Textarea
          ref={field}
          rows={2}
          aria-label={`Was soll in ${project.name} passieren?`}
          placeholder={`Was soll in ${project.name} passieren?`}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            // Shift and Enter together fall through to the text area, which inserts a line break.
            if (!isEnter(event) || event.shiftKey) return;
            // Keeps the text area from adding a line break for the Enter that sends.
            event.preventDefault();
            void send();
          }}
          className="border-0 bg-transparent px-4 pt-3 text-read shadow-none outline-none"
        />
        <div className="flex items-center justify-between gap-2 px-2 pb-2">
          <DropdownMenu
            trigger={
              <Button
                variant="ghost"
                size="sm"
                title="Startet einen neuen Chat mit diesem Agenten"
                className="min-w-0 shrink text-text-2"
              >
                {chosen && <AgentAvatar agent={chosen} size="xs" status={false} />}
                <span className="truncate">
                  {chosen
                    ? `an ${theAgent(chosen.name, 'accusative')}${chosen.id === project.lead ? ' (Leitung)' : ''}`
                    : 'Agent wählen'}
                </span>
                <ChevronDownIcon aria-hidden className="size-3.5 flex-none" />
              </Button>
            }
            onCloseAutoFocus={(event) => {
              // By default, focus would return to the menu's trigger. It goes to the text field
              // instead, so the person can write on right after choosing an agent.
              event.preventDefault();
              field.current?.focus();
            }}
          >
            <MenuHeading>Wer soll das übernehmen?</MenuHeading>
            {projectFirst(project, agents).map((agent) => (
              <MenuItem
                key={agent.id}
                icon={<AgentAvatar agent={agent} size="xs" status={false} />}
                trailing={agentRole(project, agent.id)}
                onSelect={() => setChoice({ agentId: agent.id, insteadOf: usual?.id })}
              >
                {agent.name}
              </MenuItem>
            ))}
            {agents.length === 0 && <MenuItem disabled>Noch keine Agenten</MenuItem>}
          </DropdownMenu>
          <IconButton
            label="Senden"
            variant="primary"
            disabled={!canSend}
            busy={isSending}
            onClick={() => void send()}
          >
            <ArrowUpIcon aria-hidden />
          </IconButton>
        </div>
      </div>
      {isMultiUser && (
        <p className="mt-1.5 px-1 text-label text-pretty text-text-3">
          Der Chat bleibt privat. Dateien, die dabei im Projekt entstehen, lesen alle im Team.
        </p>
      )}
    </div>
  );
}
