/*
 * Shows an agent's request for an app and lets a person grant or refuse it while the card is open;
 * afterwards only the outcome remains. The kind of `match` picks the route: an existing connection
 * is unlocked, a catalogue app is connected first, and a search offers hits to choose from. Every
 * grant ends in `unlock`, which sends the connection together with the scope selected on the card.
 * The connect dialog sits between: it opens while `connecting` is set and hands back a connection
 * id, which is then granted. Server calls that decide the request run inside `decide`.
 */
import { levelRights } from '@norv/shared/approvals/levels';
import type { AccessScope, AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import type { AppMatch } from '@norv/shared/records/cards';
import { EXTERNAL_PROPOSAL_NOTE } from '@norv/shared/records/settings';
import { theAgent } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { reasonKey, useDraft } from '../../client/draft.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { BrandLogo } from '../../widgets/brand-logo.tsx';
import { InsteadNote } from '../../widgets/card-parts.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { OtherEditorsLine } from '../../widgets/records/other-editors.tsx';
import { type StatusInfo, ToneBadge } from '../../widgets/records/status.tsx';
import { APP_ACCESS_LABELS } from '../../widgets/records/tools.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { RejectForm } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';
import { AppRequestSearch } from './app-request-search.tsx';
import { UnlockButtons } from './unlock-buttons.tsx';
import { activeAccounts, useAccounts } from './use-accounts.ts';

/**
 * Loaded through a dynamic import, so the card does not pull in the dialog's code statically. It
 * is rendered only while `connecting` is set.
 */
const ConnectAppDialog = lazyView(
  async () => (await import('../../tools/apps/connect/connect-app-dialog.tsx')).ConnectAppDialog,
);

/** The app or template for which the connect dialog is open. Both are missing for a custom app. */
interface Connecting {
  app?: CatalogApp;
  /**
   * Comes only from the search's `onCustom`. The button for an own app passes an empty object
   * instead.
   */
  template?: AppTemplate;
}

/** A request of an agent for access to an app. */
export function AppRequestCard({ message, card }: MessageCardProps<'app-request'>) {
  // The agent can be missing from the store. The card then uses the general name and leaves out
  // the level note and the line about other editors.
  const agent = useAppStore((state) => selectAgent(state, card.agentId));
  const agentName = agent?.name ?? 'Der Agent';
  // The requested scope is only the initial value. `unlock` sends this state, so a request for
  // `read` that the person switches to `all` is granted as `all`.
  const [scope, setScope] = useState<AccessScope>(card.scope);
  // Keyed by message, so each card keeps its own reason. Going back from the reject form does not
  // clear it.
  const [reason, setReason] = useDraft(reasonKey(message.id));
  const [rejecting, setRejecting] = useState(false);
  // `null` means closed, while `{}` means open for a custom app. Test the object itself, not its
  // fields.
  const [connecting, setConnecting] = useState<Connecting | null>(null);
  const decision = useDecision(toastError);
  const { busy, decide, reconsider } = decision;

  const { match } = card;
  const open = card.status === 'open';
  // More than one account makes the card show a choice, and `chosen` is what the unlock button
  // grants. `update` takes a newly fetched list of connections.
  const { accounts, chosen, choose, ready, update } = useAccounts(match, open);
  // A search has no app record to show, so the requested service name stands in, without a logo.
  const app = match.kind === 'search' ? { name: card.service, logo: null } : match;
  const badge = outcome(card);

  // Has no error handling of its own: a failed request rejects before the success toast, so
  // callers must run it inside `decide`.
  async function unlock(connectionId: string | null): Promise<void> {
    await api.decideAppRequest(message.id, { decision: 'grant', connectionId, scope });
    // An id that is not among `accounts`, such as `null` or one the dialog has just returned,
    // falls back to the app's name.
    const name = accounts.find((account) => account.connectionId === connectionId)?.name ?? app.name;
    toast.success(`${name} für ${theAgent(agentName, 'accusative')} freigeschaltet`);
  }

  /** Connects an app from the catalogue. If it has been connected meanwhile, only the access is granted. */
  async function connect(appId: string): Promise<void> {
    // Fetches again because the card's own list may be out of date. No active account leads to the
    // dialog, one is unlocked at once, two or more go back to the card.
    const { catalog, connections } = await api.apps();
    const active = activeAccounts(appId, connections);
    // Which account to use is the person's choice, so nothing is granted here. The card gets the
    // new list and the person has to unlock again.
    if (active.length > 1) return update(connections);
    if (active[0]) return unlock(active[0].id);
    const found = catalog.find(({ id }) => id === appId);
    // Without this stop the dialog would open with `app` undefined, which means a custom app.
    if (!found) throw new Error('App nicht mehr im Katalog');
    setConnecting({ app: found });
  }

  // Wraps `unlock` in a decision of its own. `connect` calls `unlock` directly because it already
  // runs inside `decide`.
  const grant = (connectionId: string | null) => void decide(() => unlock(connectionId));

  async function reject(): Promise<void> {
    const rejection = { decision: 'reject', rationale: reason } as const;
    // The draft is cleared only after `decide` reports success, so a failed rejection keeps the
    // typed reason.
    if (await decide(() => api.decideAppRequest(message.id, rejection))) setReason('');
  }

  return (
    <CardFrame
      icon={<CardTypeIcon type="app-request" quiet={!open} />}
      header={`${theAgent(agentName, 'start')} möchte ${app.name} benutzen`}
      tone={open ? 'waiting' : undefined}
      trailing={badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
      footer={
        open &&
        (!rejecting ? (
          <>
            <UnlockButtons
              match={match}
              severalAccounts={accounts.length > 1}
              ready={ready}
              busy={busy}
              onUnlock={() => grant(chosen)}
              onConnect={(appId) => void decide(() => connect(appId))}
              onOwnApp={() => setConnecting({})}
            />
            <Button
              variant="ghost"
              className="ml-auto"
              disabled={busy}
              onClick={() => {
                // The result is not checked here, unlike for scope and account: opening the form
                // changes no value that a grant would send.
                reconsider();
                setRejecting(true);
              }}
            >
              Ablehnen
            </Button>
          </>
        ) : (
          <RejectForm
            placeholder="Warum nicht? (optional)"
            reason={reason}
            onReason={setReason}
            busy={busy}
            decision={decision}
            onReject={() => void reject()}
            onBack={() => setRejecting(false)}
          />
        ))
      }
    >
      <div className="flex gap-3 max-xs:flex-col">
        <BrandLogo name={app.name} logo={app.logo} />
        <div className="grid min-w-0 flex-1 content-center gap-1 text-pretty">
          {card.reason && <p className="text-head wrap-anywhere">{card.reason}</p>}
          {card.external && <p className="text-label text-waiting">{EXTERNAL_PROPOSAL_NOTE}</p>}
          {open && (
            <p className="text-label text-text-3">
              {accounts.length > 1
                ? 'Mehrere Konten verbunden — wähl, welches freigeschaltet wird.'
                : MATCH_NOTES[match.kind]}
            </p>
          )}
        </div>
      </div>
      {open && (
        <div className="grid gap-1.5">
          <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
            <span className="w-14 text-text-3">Umfang</span>
            <SegmentedChoice<AccessScope>
              label="Umfang"
              size="sm"
              value={scope}
              onChange={(next) => {
                // A falsy result from `reconsider` drops the change, and the control stays on the
                // old scope.
                if (reconsider()) setScope(next);
              }}
              options={[
                { value: 'read', label: APP_ACCESS_LABELS.read },
                { value: 'all', label: APP_ACCESS_LABELS.all },
              ]}
            />
          </div>
          {scope === 'all' && agent && (
            <p className="text-label text-pretty text-text-3">
              Stufe {agent.level}: {levelRights(agent.level)}
            </p>
          )}
        </div>
      )}
      {open && agent && <OtherEditorsLine agent={agent} />}
      {open && accounts.length <= 1 && match.kind === 'connection' && match.account && (
        <div className="flex gap-3">
          <span className="w-14 flex-none text-text-3">Konto</span>
          <span className="min-w-0 wrap-anywhere">{match.account}</span>
        </div>
      )}
      {open && accounts.length > 1 && (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
          <span className="w-14 text-text-3">Konto</span>
          <Select
            size="sm"
            label="Konto"
            value={chosen ?? ''}
            onChange={(next) => {
              if (reconsider()) choose(next);
            }}
            disabled={!ready}
            className="w-auto max-w-full min-w-[min(12rem,100%)]"
            options={accounts.map(({ connectionId, name, account }) => ({
              value: connectionId,
              label: account ? `${name} — ${account}` : name,
            }))}
          />
        </div>
      )}
      {open && match.kind === 'search' && (
        <AppRequestSearch
          search={match.search}
          onCatalog={(found) => setConnecting({ app: found })}
          onConnected={grant}
          onCustom={(template) => setConnecting({ template })}
        />
      )}
      {!open && card.instead && <InsteadNote text={card.instead} />}
      {!open && !card.instead && card.hint && <p className="text-pretty text-text-3">{card.hint}</p>}
      {connecting && (
        <OverlayBoundary>
          <ConnectAppDialog
            {...connecting}
            offerClaude={false}
            onClose={() => setConnecting(null)}
            onDone={(connectionId) => {
              setConnecting(null);
              // Closing the dialog without a connection grants nothing. Otherwise the returned id
              // is granted directly, whatever `chosen` holds.
              if (connectionId) grant(connectionId);
            }}
          />
        </OverlayBoundary>
      )}
    </CardFrame>
  );
}

/**
 * Shown while the card is open with at most one account; with several, the hint to pick one takes
 * its place. The `Record` type demands a text for each kind of match.
 */
const MATCH_NOTES: Record<AppMatch['kind'], string> = {
  connection: 'Schon verbunden — nur noch freischalten.',
  catalog: 'Aus dem Katalog — verbinden, dann ist es freigeschaltet.',
  search: 'Nicht im Katalog — Treffer aus dem offiziellen MCP-Registry:',
};

/**
 * `null` leaves the badge out. There is no default case, so under strict null checks a new status
 * fails to compile until it gets a label.
 */
function outcome({ status, instead }: MessageCardProps<'app-request'>['card']): StatusInfo | null {
  switch (status) {
    case 'open':
      return null;
    case 'done':
      return { label: 'freigeschaltet', tone: 'done' };
    case 'rejected':
      // Both outcomes have the status `rejected`; a text in `instead` tells them apart and also
      // replaces the hint in the card's body.
      return { label: instead ? 'stattdessen geschrieben' : 'abgelehnt', tone: 'neutral' };
    case 'expired':
      return { label: 'verfallen', tone: 'neutral' };
  }
}
