/*
 * Offers the agents that can join a one-agent conversation and creates a new round with the chosen
 * one. The icon button and the menu entry show the same candidate list, and choosing an agent
 * there starts `makeRound`. The shared `making` flag connects them: it disables the controls
 * wherever they are mounted and admits one creation at a time. Progress and result are reported in
 * a toast, so they don't depend on the menu staying open.
 */
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { watchPage } from '../../client/router.ts';
import { addableAgents } from '../../client/rules/chats.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { UserPlusIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSub } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';

export interface RoundFromChatProps {
  chat: Chat;
  /** The agent of the current chat. */
  agent: Agent;
}

/** True while a round is being created. This takes some time, because the chat is summarised for it. */
const making = sharedValue(false);

/** A menu that adds another agent to the conversation. This creates a new round, and the chat stays unchanged. */
export function RoundFromChatMenu(props: RoundFromChatProps) {
  const busy = useSharedValue(making);
  const candidates = useCandidates(props.chat);
  // With nobody left to add, the button disappears instead of opening an empty menu.
  if (candidates.length === 0) return null;
  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton
          label="Agent dazuholen"
          tooltip={`Agent dazuholen — neue Runde mit ${props.agent.name}`}
          side="bottom"
          busy={busy}
        >
          <UserPlusIcon aria-hidden />
        </IconButton>
      }
    >
      <Candidates {...props} />
    </DropdownMenu>
  );
}

/** The same action as an entry of another menu. */
export function RoundFromChatEntry(props: RoundFromChatProps) {
  const busy = useSharedValue(making);
  const candidates = useCandidates(props.chat);
  if (candidates.length === 0) return null;
  return (
    <MenuSub label="Agent dazuholen" icon={<UserPlusIcon aria-hidden />} disabled={busy}>
      <Candidates {...props} />
    </MenuSub>
  );
}

/**
 * Reads `making` itself, so that a menu that is already open also disables its entries once a
 * round is being created.
 */
function Candidates({ chat, agent }: RoundFromChatProps) {
  const busy = useSharedValue(making);
  return (
    <>
      <MenuHeading>+ Agent dazuholen: neue Runde mit {agent.name}, dieser Chat bleibt</MenuHeading>
      {useCandidates(chat).map((other) => (
        <MenuItem
          key={other.id}
          icon={<AgentAvatar agent={other} size="md" status={false} />}
          text={other.role}
          disabled={busy}
          onSelect={() => void makeRound(chat, agent, other)}
        >
          {other.name}
        </MenuItem>
      ))}
    </>
  );
}

function useCandidates(chat: Chat): readonly Agent[] {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  return addableAgents(chat, agents);
}

/**
 * Never rejects because of a failed request: the error ends up in the toast, which is why the
 * caller can discard the promise.
 */
async function makeRound(chat: Chat, agent: Agent, other: Agent): Promise<void> {
  // Reads the flag directly rather than the rendered `busy`, which may lag behind a quick second
  // click. Nothing is awaited before the flag is set, so two calls can't both get through.
  if (making.get()) return;
  making.set(true);
  const names = `${agent.name} und ${other.name}`;
  // Success and failure are both reported under this id.
  const id = toast.loading(`Runde mit ${names} — fasse den Chat zusammen …`);
  // Must be taken before the request, so that the later checks cover the whole wait.
  const stayed = watchPage();
  try {
    const round = await api.roundFromChat(chat.id, other.id);
    const open = () => openChat(round);
    // The summary takes a while. Meanwhile the person may be writing to somebody else.
    const action = stayed() ? {} : { action: { label: 'Öffnen', onClick: open } };
    toast.success(`Runde mit ${names} angelegt`, { id, ...action });
    // Whoever stayed is taken to the round at once. Whoever left gets only the button in the
    // toast.
    if (stayed()) open();
  } catch (error) {
    toast.error(errorText(error), { id });
  } finally {
    // Runs after failures too. Otherwise the shared flag would block every further attempt, in
    // other chats as well.
    making.set(false);
  }
}
