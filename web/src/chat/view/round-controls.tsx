/*
 * Renders the header controls of a round: a status badge, a button that pauses or resumes, and the
 * switch for the moderator's remarks as a button or a menu entry. Each component takes the open
 * chat as its props and keeps no state of its own. Status and limits are derived from the chat and
 * the store on every render, while pausing and resuming go to the server through `api`. Both forms
 * of the switch call the same `toggle`, so they can't disagree.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { GroupInfo } from '@norv/shared/records/round';
import { api } from '../../client/api/index.ts';
import { formatEuro } from '../../client/format.ts';
import { roundPass } from '../../client/rules/round-pass.ts';
import { roundStatus } from '../../client/rules/round-status.ts';
import { useBudgetsEnabled, useCostsVisible, useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { stopKey, useWish } from '../../client/wishes/index.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { ListCollapseIcon, PauseIcon, PlayIcon, TargetIcon } from '../../ui/icons.ts';
import { MenuItem } from '../../ui/layers/menu.tsx';
import type { ModeratorLines } from './moderator-lines.ts';
import type { OpenChat } from './open-chat.ts';

/** The status of the round, with the posts and costs of the current pass. */
export function RoundStatusPill({ chat }: OpenChat) {
  // The shared `emptyList` keeps the selector's result identical between calls. A new array
  // literal here would look like a change each time.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const myId = useMyUserId();
  const costLimit = useBudgetsEnabled();
  const costs = useCostsVisible();
  const { group } = chat;
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on every render.
  if (!group) return null;

  const status = roundStatus(chat, agents, myId);
  const pass = roundPass(group, costLimit);
  // With no status, 3 of 12 posts and visible costs, the badge reads "3/12 · " followed by the
  // amount.
  const parts = [
    status?.text,
    pass.limitShown && `${pass.posts}/${pass.limit}`,
    costs && formatEuro(pass.costEur),
  ].filter(Boolean);
  // Without any part the whole badge is left out, including the icon of a work round.
  if (parts.length === 0) return null;
  return (
    <Badge
      tone={status?.tone ?? 'neutral'}
      title={pillTitle(group, costLimit)}
      className="mr-1 tabular-nums max-sm:hidden"
    >
      {group.mode === 'work' && (
        <span role="img" aria-label="Arbeitsrunde" className="flex [&>.lucide]:size-3">
          <TargetIcon aria-hidden />
        </span>
      )}
      <span className="truncate">{parts.join(' · ')}</span>
    </Badge>
  );
}

/**
 * The goal appears only for a work round that has one: "Arbeitsrunde — Ziel: Launch · Stand dieses
 * Durchgangs" when budgets are off.
 */
function pillTitle({ mode, goal }: GroupInfo, costLimit: boolean): string {
  const what = costLimit ? 'Beiträge und Kosten dieses Durchgangs' : 'Stand dieses Durchgangs';
  if (mode !== 'work') return what;
  return `Arbeitsrunde${goal ? ` — Ziel: ${goal}` : ''} · ${what}`;
}

/**
 * Rejected requests are swallowed here, since the composer reports the failure.
 */
export function PauseButton({ chat }: OpenChat) {
  // A waiting wish counts as if it were already fulfilled: a waiting "Fortsetzen" shows the pause
  // button even though the stored status isn't "running" yet. In any other state the stored status
  // decides.
  const wish = useWish(stopKey(chat.id));
  // A wish that waits for the connection can still be taken back. The composer says that it waits, or has failed.
  const running = wish?.state === 'waiting' ? wish.name === 'Fortsetzen' : chat.group?.status === 'running';
  return (
    <ClickGuard className="contents">
      {running ? (
        <IconButton
          label="Runde pausieren"
          tooltip="Pausieren — geplante Beiträge warten"
          side="bottom"
          onClick={() => void api.pauseGroup(chat.id).catch(() => {})}
        >
          <PauseIcon aria-hidden />
        </IconButton>
      ) : (
        <IconButton
          label="Runde fortsetzen"
          tooltip="Weiter"
          side="bottom"
          onClick={() => void api.resumeGroup(chat.id, 'continue').catch(() => {})}
        >
          <PlayIcon aria-hidden />
        </IconButton>
      )}
    </ClickGuard>
  );
}

export function ModeratorLinesToggle({ moderatorLines }: OpenChat) {
  return (
    <IconButton
      label={moderatorLinesLabel(moderatorLines)}
      side="bottom"
      aria-pressed={moderatorLines.shown}
      onClick={moderatorLines.toggle}
    >
      <ListCollapseIcon aria-hidden />
    </IconButton>
  );
}

/** The switch for the moderator's remarks, as a menu entry. */
export function ModeratorLinesEntry({ moderatorLines }: OpenChat) {
  return (
    <MenuItem icon={<ListCollapseIcon aria-hidden />} onSelect={moderatorLines.toggle}>
      {moderatorLinesLabel(moderatorLines)}
    </MenuItem>
  );
}

/**
 * Names what a click will do, not the current state: with the remarks shown, it says "ausblenden".
 */
function moderatorLinesLabel({ shown }: ModeratorLines): string {
  return `Moderator-Zeilen ${shown ? 'ausblenden' : 'zeigen'}`;
}
