import { isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveDataset } from '@norv/shared/records/live';
import { cut, joinNames, theAgent } from '@norv/shared/text';
import { type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatShortDateTime } from '../../client/format.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { useIsSending } from '../../client/wishes/index.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { XIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { useActions } from '../../widgets/forms/use-actions.ts';
import type { BridgeHost, NewerVersion } from './bridge-host.ts';
import { HeldEntry } from './held-entry.tsx';
import type { Confirmation } from './page-requests.ts';
import { type AgentReply, useAgentReplies } from './replies.ts';
import { useLiveScope } from './scope.ts';
import type { ArtifactTeam } from './team.ts';
import { type IncompleteLink, useIncompleteLinks } from './unshared.ts';
import { useBridgeState } from './use-bridge.ts';

const ARGUMENTS_MAX_CHARS = 120;

interface LiveStripProps {
  host: BridgeHost;
  artifactId: string;
  team: ArtifactTeam;
  /** Changes when a dialog opens or closes, in which the person may have released data. */
  dialogKey: number | undefined;
}

/**
 * The area between status bar and page, with a new version, entries that are hidden or wait to be kept,
 * the agents' last replies and the page's requests for confirmation.
 */
export function LiveStrip({ host, artifactId, team, dialogKey }: LiveStripProps) {
  const { replies, dismiss } = useAgentReplies(artifactId);
  const confirmations = useBridgeState(host, (state) => state.confirmations);
  const held = useBridgeState(host, (state) => state.held);
  const newer = useBridgeState(host, (state) => state.newer);
  const incomplete = useIncompleteLinks(dialogKey);
  const isInstructing = useIsSending(artifactId);
  const hidden = useBridgeState(host, ({ datasets }) => hiddenText([...datasets.values()]));
  const source = useBridgeState(host, ({ datasets }) => unconfirmedSources([...datasets.values()])[0]);
  const entries =
    replies.length + confirmations.length + held.length + incomplete.length + (hidden === null ? 0 : 1);
  if (newer === null && entries === 0) return null;
  return (
    <ul
      aria-live="polite"
      className="max-h-[45%] flex-none divide-y divide-line overflow-y-auto overscroll-contain border-b border-line bg-side"
    >
      {newer && <NewerEntry {...newer} onShow={() => host.reload()} />}
      {hidden !== null && source && <HiddenEntry text={hidden} source={source} />}
      {incomplete.map((link) => (
        <IncompleteLinkEntry key={link.id} {...link} />
      ))}
      {held.map((dataset) => (
        <HeldEntry key={`${dataset.name} ${dataset.updated}`} host={host} held={dataset} />
      ))}
      {replies.map((reply) => (
        <Reply
          key={reply.agentId}
          reply={reply}
          isNamed={team.members.length > 1}
          onDismiss={() => dismiss(reply.agentId)}
        />
      ))}
      {confirmations.map((item) => (
        <ConfirmationEntry
          key={item.key}
          item={item}
          maintainerName={team.maintainer?.name}
          mustWait={item.kind === 'instruct' && isInstructing}
          onDecide={(accept) => void host.decide(item.key, accept)}
        />
      ))}
    </ul>
  );
}

function NewerEntry({ version, missed, onShow }: NewerVersion & { onShow: () => void }) {
  const names = joinNames(missed.map((name) => `„${name}“`));
  return (
    <Entry
      buttons={
        <Button size="xs" variant="primary" onClick={onShow}>
          Neue Fassung v{version} — anzeigen
        </Button>
      }
    >
      {names && (
        <span className="text-waiting">
          {names} {missed.length === 1 ? 'ist' : 'sind'} hier nicht mehr aktuell.{' '}
        </span>
      )}
      Speichere zuerst, was du getippt hast. Die neue Fassung beginnt von vorn.
    </Entry>
  );
}

/** Returns the app sources that nobody has confirmed. Those that nobody can confirm any more come first. */
function unconfirmedSources(datasets: readonly LiveDataset[]): LiveDataset[] {
  const sources = datasets.filter(({ app }) => app && isUnconfirmed(app));
  return [...sources.filter(isLost), ...sources.filter((source) => !isLost(source))];
}

/** Whether the connection of an app source is no longer for these people. */
const isLost = ({ app }: LiveDataset): boolean => !app?.connection;

/**
 * Explains why the page shows nothing that people have entered: it also shows app data, and their source isn't
 * confirmed. Null if nothing is hidden for this reason.
 */
function hiddenText(datasets: readonly LiveDataset[]): string | null {
  const sources = unconfirmedSources(datasets);
  const hidden = datasets.filter(({ app, bound, rev }) => bound && !app && rev > 0);
  if (sources.length === 0 || hidden.length === 0) return null;
  const listOf = (some: readonly LiveDataset[]) => joinNames(some.map(({ name }) => `„${name}“`));
  const what = `${listOf(hidden)} ${hidden.length === 1 ? 'ist' : 'sind'} noch da, aber verborgen`;
  const lost = sources.filter(isLost);
  if (lost.length > 0) {
    return (
      `${what}: Darin könnten App-Daten aus ${listOf(lost)} stehen, und deren Verbindung gilt hier nicht mehr. Gilt ` +
      'sie wieder, kommt alles zurück.'
    );
  }
  const [which, are] = sources.length === 1 ? ['die Quelle', 'ist'] : ['die Quellen', 'sind'];
  return `${what}, bis ${which} ${listOf(sources)} bestätigt ${are}.`;
}

/** Explains that entries of people are hidden because of this source, and offers a way to get them back. */
function HiddenEntry({ text, source: { name, app } }: { text: string; source: LiveDataset }) {
  const { artifact, canManage, openDialog } = useLiveScope();
  const actions = useActions();
  if (app?.connection) {
    return (
      <Entry
        buttons={
          canManage && (
            <Button size="xs" onClick={() => openDialog({ kind: 'source', name, source: app })}>
              Quelle ansehen…
            </Button>
          )
        }
      >
        {text} {!canManage && 'Das macht, wer die Runde angelegt hat.'}
      </Entry>
    );
  }
  return (
    <Entry
      buttons={
        canManage && (
          <Button
            size="xs"
            busy={actions.isBusy}
            onClick={() => void actions.run('remove', () => api.removeLostSources(artifact.id))}
          >
            Ohne App-Daten weiter
          </Button>
        )
      }
    >
      {text}{' '}
      {canManage
        ? 'Oder die Seite macht ohne diese App-Daten weiter, und du liest die Einträge durch und übernimmst sie.'
        : 'Wer die Runde angelegt hat, kann die Einträge auch vorher freigeben.'}
    </Entry>
  );
}

function IncompleteLinkEntry({ name, unshared, share }: IncompleteLink) {
  const actions = useActions();
  const list = joinNames(unshared.map((dataset) => `„${dataset}“`));
  return (
    <Entry
      buttons={
        <Button
          size="xs"
          variant="primary"
          busy={actions.isBusy}
          onClick={() => void actions.run('share', share)}
        >
          Mit teilen
        </Button>
      }
    >
      Wer diese Seite über {name === null ? 'einen Link' : `den Link „${name}“`} liest, sieht {list} noch
      nicht.
    </Entry>
  );
}

interface ReplyProps {
  reply: AgentReply;
  /** Shows the agent's name, because several agents work on the page. */
  isNamed: boolean;
  onDismiss: () => void;
}

function Reply({ reply: { agentId, text, at }, isNamed, onDismiss }: ReplyProps) {
  const agent = useAppStore((state) => selectAgent(state, agentId));
  return (
    <Entry
      avatar={<AgentAvatar agent={agent} size="sm" status={false} />}
      buttons={
        <IconButton size="xs" label="Ausblenden" onClick={onDismiss}>
          <XIcon aria-hidden />
        </IconButton>
      }
    >
      {isNamed && agent && <span className="font-medium">{agent.name}, </span>}
      {/* A page stays open for days, and a reply may say "heute". */}
      <span className="text-text-3">{formatShortDateTime(at)}:</span> {text}
    </Entry>
  );
}

interface ConfirmationEntryProps {
  item: Confirmation;
  maintainerName: string | undefined;
  /** An earlier instruction is still being sent. */
  mustWait: boolean;
  onDecide: (accept: boolean) => void;
}

function ConfirmationEntry({ item, maintainerName, mustWait, onDecide }: ConfirmationEntryProps) {
  const agent = useAppStore((state) => selectAgent(state, item.kind === 'action' ? item.agentId : null));
  const [accept, decline] = item.kind === 'action' ? ['Ausführen', 'Nein'] : ['Senden', 'Verwerfen'];
  return (
    <Entry
      buttons={
        <>
          <Button size="xs" variant="ghost" onClick={() => onDecide(false)}>
            {decline}
          </Button>
          <Button size="xs" variant="primary" disabled={mustWait} onClick={() => onDecide(true)}>
            {accept}
          </Button>
        </>
      }
    >
      {item.kind === 'instruct' ? (
        <>
          <span className="text-text-3">
            Die Seite schlägt vor, {maintainerName ?? 'dem Agenten'} zu sagen:
          </span>{' '}
          „{item.text}“
        </>
      ) : (
        <>
          <span className="text-text-3">Die Seite möchte:</span> {item.label}
          {agent && <span className="text-text-3"> · macht {theAgent(agent.name)}</span>}
          {item.args !== null && item.args !== undefined && <Arguments text={JSON.stringify(item.args)} />}
        </>
      )}
    </Entry>
  );
}

/**
 * The arguments of an action, shortened at first. The person can expand them, because all of them are sent to the
 * agent.
 */
function Arguments({ text }: { text: string }) {
  const [whole, setWhole] = useState(text.length <= ARGUMENTS_MAX_CHARS);
  return (
    <span className="block">
      <code className="font-mono text-label text-text-3">
        {whole ? text : cut(text, ARGUMENTS_MAX_CHARS)}
      </code>
      {!whole && (
        <Button variant="link" className="text-label" onClick={() => setWhole(true)}>
          … ganz zeigen
        </Button>
      )}
    </span>
  );
}

interface EntryProps {
  avatar?: ReactNode;
  buttons: ReactNode;
  children: ReactNode;
}

/**
 * An entry. A long text scrolls inside it, so that the buttons stay visible. The height ends in the middle of a line to
 * show that there is more. On phones, wide buttons stand below the text, which would be squeezed beside them.
 */
function Entry({ avatar, buttons, children }: EntryProps) {
  return (
    <li className="flex flex-wrap items-start justify-end gap-x-2 gap-y-1 px-3 py-1.5 text-ui">
      {avatar}
      <div
        ref={focusableWhileScrolling}
        className="max-h-21 min-w-0 grow basis-[min(14rem,100%-3.5rem)] overflow-y-auto py-0.5 whitespace-pre-wrap wrap-anywhere"
      >
        {children}
      </div>
      <div className="flex flex-none gap-1">{buttons}</div>
    </li>
  );
}
