/*
 * Runs a renewed app sign-in from a chat card: it opens a popup, waits for the sign-in, tests the
 * connection and reports the outcome as a toast. Signing in and hiding the card are two separate
 * decisions, and while either is busy the footer buttons are blocked. Nothing here sets the card's
 * status; badge, tone and footer follow the `card.status` that comes in with the props.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { joinNames, theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { navigate } from '../../client/router.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { closeOAuthPopup, openOAuthPopup } from '../../tools/apps/sign-in/popup.ts';
import { accountChange, signInConnection } from '../../tools/apps/sign-in/sign-in.ts';
import { Button } from '../../ui/controls/button.tsx';
import { LogInIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { BrandLogo } from '../../widgets/brand-logo.tsx';
import { type StatusInfo, ToneBadge } from '../../widgets/records/status.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { useDecision } from '../use-decision.ts';

/**
 * An open card has no badge, hence `null`. The `Record` type demands an entry for each status, so
 * adding a status fails the type check until it is handled here.
 */
const OUTCOMES: Record<CardOf<'sign-in'>['status'], StatusInfo | null> = {
  open: null,
  done: { label: 'wieder angemeldet', tone: 'done' },
  dismissed: { label: 'ausgeblendet', tone: 'neutral' },
  expired: { label: 'entfernt', tone: 'neutral' },
};

/** Asks the person to sign in to an app again, because its login has expired and agents can't use it. */
export function SignInCard({ message, card }: MessageCardProps<'sign-in'>) {
  const { name, connectionId } = card;
  const known = useAppStore(({ app }) => app?.agents ?? emptyList);
  const signIn = useDecision(toastError);
  const dismissal = useDecision(toastError);

  // Ids without a known agent are dropped, because `flatMap` flattens the `[]` to nothing. The
  // index is counted after that: if the first of three ids is unknown, the second agent gets the
  // 'start' form and the third 'inside'.
  const agents = card.agents
    .flatMap((id) => known.find((agent) => agent.id === id)?.name ?? [])
    .map((agent, index) => theAgent(agent, index === 0 ? 'start' : 'inside'));
  const open = card.status === 'open';
  const badge = OUTCOMES[card.status];
  const busy = signIn.busy || dismissal.busy;

  function signInAgain(): void {
    // Open the window directly in the click handler: after an `await` the browser would block it.
    const popup = openOAuthPopup();
    void signIn.decide(async () => {
      try {
        // Must finish before the check below, which would otherwise test the old login. The result
        // is kept to compare the account before and after.
        const before = await signInConnection(connectionId, popup);
        const { connection } = await api.checkConnection(connectionId);
        const change = accountChange(before, connection);
        // A changed account is reported whatever the test says. It also replaces the success
        // toast, so a healthy connection yields one message, while a failing one can yield two.
        if (change) toast(change);
        if (connection.health === 'ok') {
          if (!change) toast.success(`${name} wieder verbunden`);
        } else {
          const reason = connection.healthMessage ?? connection.health;
          toast.error(`Angemeldet, aber der Test schlägt fehl: ${reason}`);
        }
      } catch (error) {
        // The popup was opened before the `try`, so a failure at any step has to close it here.
        // The error is thrown on so that `decide` sees a failed action instead of a completed one.
        closeOAuthPopup(popup);
        throw error;
      }
    });
  }

  return (
    <CardFrame
      icon={<CardTypeIcon type="sign-in" quiet={!open} />}
      header={`${name}: Anmeldung abgelaufen`}
      tone={open ? 'waiting' : undefined}
      trailing={badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
      footer={
        open && (
          <>
            <Button variant="primary" busy={signIn.busy} disabled={dismissal.busy} onClick={signInAgain}>
              <LogInIcon aria-hidden />
              {signIn.busy ? 'Warte auf Anmeldung…' : 'Neu anmelden'}
            </Button>
            <Button
              variant="ghost"
              disabled={busy}
              onClick={() => navigate({ section: 'tools', id: 'apps' })}
            >
              Details
            </Button>
            <Button
              variant="ghost"
              className="ml-auto"
              disabled={busy}
              onClick={() => void dismissal.decide(() => api.dismissSignIn(message.id))}
            >
              Ausblenden
            </Button>
          </>
        )
      }
    >
      <div className="flex gap-3">
        <BrandLogo name={name} logo={card.logo} />
        <div className="grid min-w-0 flex-1 content-center gap-1 text-pretty">
          <p className="text-head">
            {joinNames(agents) || 'Norvd'} {agents.length > 1 ? 'kommen' : 'kommt'} gerade nicht an {name}{' '}
            heran. Melde dich neu an: Was du schon freigegeben hast, läuft dann weiter. Um alles andere bitte
            danach noch einmal.
          </p>
          {card.reason && <p className="text-label wrap-anywhere text-text-3">{card.reason}</p>}
        </div>
      </div>
    </CardFrame>
  );
}
