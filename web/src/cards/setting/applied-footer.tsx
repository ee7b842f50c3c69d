/*
 * Draws the footer of an applied setting card: a link to the place that shows the result, with the
 * short commit hash for projects and agents. The place is picked in a fixed order: a project
 * first, then the rules page, then the agent's profile, and nothing if none fits.
 */
import type { Agent } from '@norv/shared/records/agent';
import { navigate } from '../../client/router.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon } from '../../ui/icons.ts';
import type { SettingCardRecord } from './setting-texts.ts';

export interface AppliedFooterProps {
  card: SettingCardRecord;
  agent: Agent | undefined;
}

/** Links to the place where the applied change can be seen. */
export function AppliedFooter({ card, agent }: AppliedFooterProps) {
  const { kind, status, commit } = card;
  if (status !== 'applied') return null;
  // For a move or a merge the destination wins over card.projectId, so the link opens the project
  // that now holds the content.
  const projectId = card.move?.toProjectId ?? card.merge?.toProjectId ?? card.projectId;
  if (projectId) {
    return (
      <>
        <Commit hash={commit} />
        <Leads to="Projekt ansehen" onClick={() => navigate({ section: 'projects', id: projectId })} />
      </>
    );
  }
  if (kind === 'rule') {
    return <Leads to="Regeln ansehen" onClick={() => openSettings('rules')} />;
  }
  if (!agent) return null;
  return (
    <>
      <Commit hash={commit} />
      <Leads to="Im Profil ansehen" onClick={() => navigate({ section: 'agents', id: agent.id })} />
    </>
  );
}

function Commit({ hash }: { hash: string | undefined }) {
  // Seven characters are the usual short form of a commit hash.
  return hash ? <code className="font-mono text-label text-text-3">{hash.slice(0, 7)}</code> : null;
}

function Leads({ to, onClick }: { to: string; onClick: () => void }) {
  return (
    <Button variant="link" onClick={onClick}>
      {to}
      <ArrowRightIcon aria-hidden className="size-3.5" />
    </Button>
  );
}
