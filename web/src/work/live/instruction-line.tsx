import type { Artifact } from '@norv/shared/records/artifact';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useComposerDraft } from '../../client/draft.ts';
import { isMultiPersonChat } from '../../client/rules/chats.ts';
import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { useIsSending } from '../../client/wishes/index.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Textarea } from '../../ui/controls/field.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { ArrowUpIcon, ChevronDownIcon, ChevronUpIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { DropdownMenu, MenuItem } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { Tooltip } from '../../ui/layers/tooltip.tsx';
import { readComposerOpen, writeComposerOpen } from './composer-open.ts';
import { parseInstructionMention } from './instruction-mention.ts';
import type { TeamMember } from './team.ts';

export interface LiveInstructionLineProps {
  artifact: Pick<Artifact, 'id' | 'chatId'>;
  /** The agents that work on the page, including the maintainer. */
  members: readonly TeamMember[];
  maintainerId: string | undefined;
  /** An agent is working on the page right now. */
  busy: boolean;
  /** Each new value other than null opens the line and focuses it. */
  focus: unknown;
}

/** Delay before focusing the line. The panel around the page takes the focus itself when it opens. */
const FOCUS_DELAY_MS = 150;
/** Pages often focus one of their own fields while loading. For this long, the line takes the focus back. */
const FOCUS_KEPT_MS = 3000;

/** A text field below a live page for instructions to its agents. */
export function LiveInstructionLine(props: LiveInstructionLineProps) {
  const { artifact, members, maintainerId, busy, focus } = props;
  const [text, setText] = useComposerDraft(artifact.id);
  const isSending = useIsSending(artifact.id);
  const [chosen, setChosen] = useState<string>();
  const [open, setOpen] = useState(readComposerOpen);
  const field = useRef<HTMLTextAreaElement>(null);

  const targetId = members.some(({ agentId }) => agentId === chosen) ? chosen : maintainerId;
  const target = members.find(({ agentId }) => agentId === targetId)?.agent;
  const targetName = target?.name ?? 'Agent';
  // Instructions for the page of a round are messages in it, which its other people read.
  const round = useAppStore((state) => selectChat(state, artifact.chatId));
  const invitation = `${targetName}${round && isMultiPersonChat(round) ? ` in „${round.title}“` : ''} anweisen…`;

  useEffect(() => {
    if (focus === null || focus === undefined) return;
    setOpen(true);
    const take = () => field.current?.focus();
    const takeBack = () => {
      // In the next task: during the event the browser would still send keys to the frame.
      if (document.activeElement instanceof HTMLIFrameElement) setTimeout(take);
    };
    const timer = setTimeout(take, FOCUS_DELAY_MS);
    const end = setTimeout(() => window.removeEventListener('blur', takeBack), FOCUS_KEPT_MS);
    window.addEventListener('blur', takeBack);
    return () => {
      clearTimeout(timer);
      clearTimeout(end);
      window.removeEventListener('blur', takeBack);
    };
  }, [focus]);

  function toggle(next: boolean): void {
    setOpen(next);
    writeComposerOpen(next);
    if (next) setTimeout(() => field.current?.focus());
  }

  function send(): void {
    const instruction = text.trim();
    if (!instruction || isSending) return;
    const mention = parseInstructionMention(instruction, members);
    if (mention && 'unknownName' in mention) {
      toast.error(`„${mention.unknownName}“ wirkt hier nicht mit — unter „Mitwirkende…“ dazuholen.`);
      return;
    }
    if (mention && !mention.text) {
      toast.error('Was soll er tun? Text nach dem Namen fehlt.');
      return;
    }
    // Without an agent the daemon addresses the maintainer.
    const agentId = mention?.agentId ?? (targetId === maintainerId ? undefined : targetId);
    const agent = members.find((member) => member.agentId === agentId)?.agent;
    setText('');
    // The viewer's note above the field says why an instruction has failed.
    api.instructArtifact(artifact.id, mention?.text ?? instruction, agent).catch(() => {});
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isEnter(event) || event.shiftKey) return;
    event.preventDefault();
    send();
  }

  if (!open) {
    return (
      <footer className="flex flex-none border-t border-line p-1.5">
        <Tooltip text="Anweisungszeile aufklappen">
          <Button variant="ghost" className="w-full justify-start text-text-3" onClick={() => toggle(true)}>
            {target && <AgentAvatar agent={target} size="sm" status={false} />}
            <span className="min-w-0 flex-1 truncate text-left">{text.trim() || invitation}</span>
            <ChevronUpIcon aria-hidden />
          </Button>
        </Tooltip>
        {/* Stays mounted with its text, so that the panel around it knows of that and does not close by accident. */}
        {text && <Textarea key="field" aria-hidden readOnly value={text} className="hidden" />}
      </footer>
    );
  }
  return (
    <footer className="flex flex-none items-end gap-1.5 border-t border-line p-1.5">
      <IconButton label="Einklappen" tooltip="Anweisungszeile einklappen" onClick={() => toggle(false)}>
        <ChevronDownIcon aria-hidden />
      </IconButton>
      <Textarea
        key="field"
        ref={field}
        rows={1}
        maxRows={6}
        aria-label={`${targetName} anweisen`}
        placeholder={`${invitation} z. B. „Spalte Kosten ergänzen“`}
        enterKeyHint="send"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        className="min-w-0 flex-1 placeholder:truncate"
      />
      {target && (
        <TargetMenu
          members={members}
          target={target}
          onChoose={(agentId) => {
            setChosen(agentId);
            // Wait until the menu has returned the focus to its button.
            setTimeout(() => field.current?.focus());
          }}
        />
      )}
      <span className="hidden h-(--control) flex-none items-center gap-1 text-label text-text-3 lg:flex">
        <Kbd>↵</Kbd> senden
        {members.length > 1 && (
          <>
            {' · '}
            <span className="font-medium">@Name</span> für jemand anderen
          </>
        )}
      </span>
      <IconButton
        variant="primary"
        label="Senden"
        tooltip={busy ? 'Wird nach dem laufenden Schritt bearbeitet' : 'Senden (Enter)'}
        busy={isSending}
        disabled={!text.trim()}
        onClick={send}
      >
        <ArrowUpIcon aria-hidden />
      </IconButton>
    </footer>
  );
}

interface TargetMenuProps {
  members: readonly TeamMember[];
  target: TeamMember['agent'];
  onChoose: (agentId: string) => void;
}

/** Shows which agent gets the instruction. When several agents work on the page, the person can choose one. */
function TargetMenu({ members, target, onChoose }: TargetMenuProps) {
  const label = (
    <>
      <AgentAvatar agent={target} size="sm" status={false} />
      <span className="max-w-28 truncate max-sm:sr-only">{target.name}</span>
    </>
  );
  if (members.length < 2) {
    return <span className="flex h-(--control) flex-none items-center gap-1.5 px-1 text-ui">{label}</span>;
  }
  return (
    <DropdownMenu
      side="top"
      align="end"
      trigger={
        <Button
          variant="ghost"
          title="An wen geht die Anweisung? (oder @Name tippen)"
          className="flex-none px-1.5"
        >
          {label}
          <ChevronDownIcon aria-hidden className="size-3.5" />
        </Button>
      }
    >
      {members.map(({ agentId, role, agent }) => (
        <MenuItem
          key={agentId}
          icon={<AgentAvatar agent={agent} size="sm" status={false} />}
          trailing={role === 'maintainer' && 'Pfleger'}
          checked={agentId === target.id}
          onSelect={() => onChoose(agentId)}
        >
          {agent.name}
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}
