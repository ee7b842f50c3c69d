/*
 * Shows one connection as a single large button with its logo, name, badges and a line of details.
 * The agents come from the connection as ids and get their names from the app store. The line of
 * details is built from optional parts, and its full text is repeated as a tooltip because the
 * visible line is cut off when space runs out.
 */
import type { Connection } from '@norv/shared/records/apps';
import { counted } from '@norv/shared/text';
import { byId } from '../../client/lookup.ts';
import { useAppStore } from '../../client/store.ts';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { BrandLogo } from '../../widgets/brand-logo.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { ConnectionStatusBadge, SharedBadge } from './badges.tsx';

/** A connected app with its state, in a list. */
export function ConnectionRow({ connection, onClick }: { connection: Connection; onClick: () => void }) {
  const known = useAppStore(({ app }) => app?.agents);
  // A count above zero adds the badge for tools that wait for approval, independently of `health`.
  const { name, appName, health, healthMessage, quarantinedCount } = connection;
  // Archived agents keep their access, in case they come back, but the page doesn't know them.
  const agents = connection.agents.flatMap(({ agentId }) => byId(known, agentId)?.name ?? []);
  // Parts that are false, null, undefined or empty are filtered out, so no separator is left
  // dangling. For a connection "Arbeit" of the app "Kalender" with the agents Ada and Bo, the line
  // starts with "Kalender", then has the tool count and "Ada, Bo". Without a known agent the
  // joined names are an empty string, which `||` replaces with the fallback text.
  const description = [
    appName !== name && appName,
    counted(connection.toolCount, 'Werkzeug', 'Werkzeuge'),
    agents.join(', ') || 'noch kein Agent',
    connection.oauth?.account,
    health === 'error' && healthMessage,
  ]
    .filter(Boolean)
    .join(' · ');
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex w-full items-center gap-3 rounded-card border border-line bg-raised p-3 text-left outline-none hover:border-line-strong hover:bg-quiet focus-visible:outline-2 focus-visible:outline-focus"
    >
      <span aria-hidden className="contents">
        <BrandLogo name={name} logo={connection.logo} />
      </span>
      <span className="grid min-w-0 flex-1 gap-0.5">
        <span className="flex min-w-0 flex-wrap items-center gap-1.5">
          <span className="max-w-full min-w-0 truncate text-head font-medium">{name}</span>
          <ConnectionStatusBadge connection={connection} />
          <SharedBadge connection={connection} />
          {quarantinedCount > 0 && (
            <ToneBadge tone="waiting" showDot={false} title="Werkzeuge warten auf deine Prüfung">
              <TriangleAlertIcon aria-hidden />
              {quarantinedCount} prüfen
            </ToneBadge>
          )}
        </span>
        <span className="truncate text-label text-text-3" title={description}>
          {description}
        </span>
      </span>
    </button>
  );
}
