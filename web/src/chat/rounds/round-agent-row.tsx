/*
 * Shows one agent of a round with its current state and costs and, for the owner, a menu to change
 * its lead, mute or membership. `RoundAgentRow` derives `leads` and `muted` from the round and
 * passes them to `Options`, so the icons and the menu texts rest on the same values. The menu
 * changes nothing locally: it calls the API, and the row shows a change once new props arrive.
 * Taking an agent out first asks the server what would end or pause, and a dialog opens only if
 * there is something to name.
 */
import type { Losses } from '@norv/shared/api/chats';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { GROUP_MIN_PARTICIPANTS, type GroupInfo } from '@norv/shared/records/round';
import { ofAgent } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatEuro } from '../../client/format.ts';
import { navigate } from '../../client/router.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { CrownIcon, EllipsisIcon, VolumeOffIcon } from '../../ui/icons.ts';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { CostsOnly } from '../../widgets/page.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { WhatEnds } from '../../widgets/what-ends.tsx';

export interface RoundAgentRowProps {
  chat: Chat;
  round: GroupInfo;
  agent: Agent;
  /** The agent is writing a post. */
  writing: boolean;
  /** The person owns the round and may change its participants. */
  isOwner: boolean;
}

/** The row of an agent in the round's panel, with its role and the owner's actions. */
export function RoundAgentRow({ chat, round, agent, writing, isOwner }: RoundAgentRowProps) {
  const leads = round.leadId === agent.id;
  // An agent without an entry in `members` counts as not muted.
  const muted = round.members.find(({ agentId }) => agentId === agent.id)?.muted ?? false;
  // The first match wins: writing, then next in turn, then leading, then the role. A lead who is
  // next therefore reads "als Nächstes", but keeps the crown, which depends on `leads` alone.
  // `writing` comes from the messages and `speaker` from the round, and either one is enough.
  const state =
    writing || round.speaker === agent.id
      ? 'schreibt…'
      : round.next?.[0] === agent.id
        ? 'als Nächstes'
        : leads
          ? 'Leitung'
          : agent.role;
  return (
    <li className="ui-reveals flex min-h-11 items-center gap-2.5">
      <button
        type="button"
        aria-label={`Profil ${ofAgent(agent.name)}`}
        onClick={() => navigate({ section: 'agents', id: agent.id })}
        className="flex flex-none rounded-full"
      >
        <AgentAvatar agent={agent} />
      </button>
      <div className="grid min-w-0 flex-1">
        <span className="flex min-w-0 items-center gap-1.5 text-ui font-medium">
          <span className="truncate">{agent.name}</span>
          {leads && (
            <span role="img" aria-label="Leitung" title="Leitung" className="text-text-3">
              <CrownIcon aria-hidden className="size-3.5" />
            </span>
          )}
          {muted && (
            <span role="img" aria-label="Stumm" title="Stumm — nur bei @" className="text-text-3">
              <VolumeOffIcon aria-hidden className="size-3.5" />
            </span>
          )}
        </span>
        <span className="flex gap-x-1 text-label text-text-3">
          <span className="truncate">{state}</span>
          <CostsOnly>
            <span className="flex-none">· {formatEuro(round.memberCosts?.[agent.id] ?? 0)}</span>
          </CostsOnly>
        </span>
      </div>
      {isOwner && <Options chat={chat} round={round} agent={agent} leads={leads} muted={muted} />}
    </li>
  );
}

interface OptionsProps extends Pick<RoundAgentRowProps, 'chat' | 'round' | 'agent'> {
  leads: boolean;
  muted: boolean;
}

function Options({ chat, round, agent, leads, muted }: OptionsProps) {
  // Takes a promise that is already running and shows its failure as a toast, so that the menu's
  // handlers can return at once.
  const act = (call: Promise<unknown>) => void call.catch(toastError);
  // The number of participants once this agent is gone. With 3 agents and 1 entry in `people` it
  // is 3 - 1 + 1 = 3. If it falls below `GROUP_MIN_PARTICIPANTS`, the menu item for taking the
  // agent out is disabled.
  const left = round.members.length - 1 + round.people.length;
  // Kept while the dialog closes, so that its text doesn't change during the animation.
  const [losses, setLosses] = useState<Losses>();
  // Kept apart from `losses`, because closing the dialog must only turn this off. Clearing
  // `losses` instead would unmount the dialog at once.
  const [isAsking, setIsAsking] = useState(false);
  // A function, not a promise, because the request must not start before it is known that nothing
  // is lost or the person has confirmed.
  const takeOut = () => api.removeGroupMember(chat.id, agent.id);

  /** Asks first only if something is lost. */
  async function askToTakeOut(): Promise<void> {
    // If this query fails, nothing is removed: the error leaves through `act` and becomes a toast.
    const found = await api.groupMemberLosses(chat.id, agent.id);
    // One entry in either list is enough to ask. Only when both are empty is the agent taken out
    // straight away; the awaited call passes its failure on to `act`.
    if (found.ends.length + found.pauses.length === 0) {
      await takeOut();
      return;
    }
    // Stores the fresh answer together with the opening, since the dialog is rendered only once
    // `losses` is set. `WhatEnds` then gets this same answer and needs no second request.
    setLosses(found);
    setIsAsking(true);
  }

  return (
    <span className="ui-reveal flex-none">
      <DropdownMenu
        align="end"
        trigger={
          <IconButton label={`${agent.name}: Optionen`} tooltip={false} size="sm">
            <EllipsisIcon aria-hidden />
          </IconButton>
        }
      >
        <MenuItem
          text={leads && round.mode === 'work' && 'Die Arbeitsrunde arbeitet dann nicht von selbst weiter'}
          onSelect={() => act(api.updateGroup(chat.id, { leadId: leads ? null : agent.id }))}
        >
          {leads ? 'Leitung abgeben' : 'Zur Leitung machen'}
        </MenuItem>
        <MenuItem onSelect={() => act(api.muteGroupMember(chat.id, agent.id, !muted))}>
          {muted ? 'Wieder mitreden lassen' : 'Stumm — nur bei @'}
        </MenuItem>
        <MenuSeparator />
        <MenuItem destructive disabled={left < GROUP_MIN_PARTICIPANTS} onSelect={() => act(askToTakeOut())}>
          Aus der Runde nehmen
        </MenuItem>
      </DropdownMenu>
      {losses && (
        <AlertDialog
          open={isAsking}
          onOpenChange={setIsAsking}
          title={`${agent.name} aus der Runde nehmen?`}
          text={`${agent.name} liest hier nicht mehr mit, bis du ${agent.name} wieder dazuholst. Zusagen, die vorher fällig werden, verfallen.`}
          confirmLabel="Herausnehmen"
          destructive
          onConfirm={() => act(takeOut())}
        >
          <WhatEnds load={async () => losses} />
        </AlertDialog>
      )}
    </span>
  );
}
