/*
 * Lets a person choose which apps an agent may use and which skills it loads. The panel loads the
 * agent's tools and the general lists, then hands both cards the last state from the daemon
 * together with one shared queue of changes. A card draws that state with the pending changes
 * applied, so a choice is visible at once. The requests run one after another; each answer
 * replaces the loaded state and then its change leaves the queue. After a failed request the
 * change is dropped too, and the screen falls back to what the daemon last reported.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { AccessScope, AgentTools, Connection } from '@norv/shared/records/apps';
import type { Skill } from '@norv/shared/records/skills';
import { counted, ofAgent, theAgent } from '@norv/shared/text';
import { useRef, useState } from 'react';
import { api } from '../client/api/index.ts';
import { useLoaded } from '../client/loading/use-loaded.ts';
import { navigate } from '../client/router.ts';
import { useIsOwner, useMyUserId } from '../client/selectors.ts';
import { Button } from '../ui/controls/button.tsx';
import { Switch } from '../ui/controls/switch.tsx';
import { BrandLogo } from '../widgets/brand-logo.tsx';
import { SegmentedChoice } from '../widgets/forms/segmented-choice.tsx';
import { ErrorNote, LoadingSkeleton, SectionCard } from '../widgets/page.tsx';
import { OtherEditorsLine } from '../widgets/records/other-editors.tsx';
import { ToneBadge } from '../widgets/records/status.tsx';
import { DashedNote, SKILL_PLACE, SKILL_TRUST_INFO, SkillScopeBadge } from '../widgets/records/tools.tsx';
import { toastError } from '../widgets/toast-error.ts';
import { SharedBadge } from './apps/badges.tsx';

/**
 * Just the fields used here, so that callers don't need a full agent record.
 */
type PanelAgent = Pick<Agent, 'id' | 'name' | 'level' | 'visibility'>;

/** Settings for the apps that an agent may use and the skills that it loads. Each change is saved immediately. */
export function AgentToolsPanel({ agent }: { agent: PanelAgent }) {
  // A new instance for each agent, so that a late answer never appears for another agent.
  return <Panel key={agent.id} agent={agent} />;
}

/**
 * Waits for both loads before it shows the cards. An error without data replaces the skeleton; an
 * error with data still present appears above the cards, which stay usable.
 */
function Panel({ agent }: { agent: PanelAgent }) {
  // The id in the key keeps the tools of different agents apart. The lists below are the same for
  // each agent and use one fixed key.
  const tools = useLoaded(`tools of ${agent.id}`, () => api.agentTools(agent.id));
  // Both requests run in parallel, and the load fails as a whole if one of them does.
  const lists = useLoaded('apps and skills', async () => {
    const [{ connections }, { library }] = await Promise.all([api.apps(), api.skills()]);
    return { connections, library };
  });
  // One queue for both cards, because an answer to an app change also contains the skills and the
  // other way round.
  const changes = useChanges(tools.replace);
  const error = tools.error ?? lists.error;
  if (!tools.data || !lists.data) {
    return error === null ? <LoadingSkeleton /> : <ErrorNote text={error} />;
  }
  return (
    <div className="grid gap-4">
      <ErrorNote text={error} />
      <AppsCard agent={agent} connections={lists.data.connections} tools={tools.data} changes={changes} />
      <SkillsCard agent={agent} library={lists.data.library} tools={tools.data} changes={changes} />
    </div>
  );
}

/**
 * Must return a new state and leave its argument alone, because a pending patch is applied again
 * on each render, possibly to a newer state.
 */
type Patch = (tools: AgentTools) => AgentTools;

/**
 * The link between the cards and the queue: one method for drawing, one for saving.
 */
interface Changes {
  /** Applies all changes that the daemon has not answered yet. */
  applyTo: Patch;
  /**
   * The patch shows the change at once, the request saves it. Both have to describe the same
   * change, or the screen jumps when the answer arrives.
   */
  change(patch: Patch, request: () => Promise<AgentTools>): void;
}

/**
 * Sends changes one after another. Each answer holds the agent's whole state, so the answers of parallel requests could
 * arrive in another order and undo each other on the screen.
 */
function useChanges(onAnswer: (tools: AgentTools) => void): Changes {
  // In the order in which the changes were made, so that a later one wins over an earlier one for
  // the same entry.
  const [pending, setPending] = useState<readonly Patch[]>([]);
  // A ref, because the queue has to outlive renders, while extending it needs no redraw.
  const queue = useRef(Promise.resolve());
  return {
    // If the daemon last reported "read" and the changes to "all" and then to off are pending, the
    // result is off. With nothing pending, the state comes back unchanged.
    applyTo: (tools) => pending.reduce((state, patch) => patch(state), tools),
    change(patch, request) {
      // The update builds on the latest list, since a second change may come before the next
      // render.
      setPending((now) => [...now, patch]);
      // A request starts when the one before is finished. Its failure is handled by the toast,
      // which lets the next one run. The patch is removed after the answer is stored; in reverse
      // order, the old value would flash up. If changes A and B are pending, the answer to A lacks
      // B, but B's patch still lies on top of it. Removal is by identity, so choosing the same
      // value twice makes two separate entries.
      queue.current = queue.current
        .then(request)
        .then(onAnswer, toastError)
        .then(() => setPending((now) => now.filter((other) => other !== patch)));
    },
  };
}

interface CardProps {
  agent: PanelAgent;
  /** The last state from the daemon, without pending changes. */
  tools: AgentTools;
  changes: Changes;
}

/**
 * Offers a choice of access for each connection. A row gets two views of the same entry: the
 * daemon's state for the number of tools, and the patched state for the chosen scope.
 */
function AppsCard({ agent, tools, changes, connections }: CardProps & { connections: Connection[] }) {
  const isOwner = useIsOwner();
  const { id: agentId, name, level, visibility } = agent;
  // The owner doesn't see a member's private agent.
  const condition = visibility === 'private' ? ', wenn der Agent nicht mehr privat ist' : '';
  // Computed from the props on each render and not stored, so it follows both new answers and new
  // pending changes.
  const chosen = changes.applyTo(tools);
  const openCatalog = () => navigate({ section: 'tools', id: 'apps' });
  return (
    <SectionCard
      title="Apps"
      description={
        isOwner
          ? `Jede Aktion mit Wirkung prüft die Freigabe-Engine nach der Stufe ${ofAgent(name)} (${level}). Geld, Löschen und Ähnliches fragt immer.`
          : `Deine Verbindungen schaltest du selbst frei — ${theAgent(name)} nutzt sie nur in deinen Aufträgen und Chats. Verbindungen für alle schaltet der Besitzer frei${condition}.`
      }
      action={
        <Button size="sm" onClick={openCatalog}>
          Katalog
        </Button>
      }
    >
      <OtherEditorsLine agent={agent} />
      {connections.length === 0 ? (
        <DashedNote>
          Noch keine App verbunden.{' '}
          <Button variant="link" onClick={openCatalog}>
            Im Katalog auswählen
          </Button>
        </DashedNote>
      ) : (
        <ul className="divide-y divide-line">
          {connections.map((connection) => {
            // Finds the entry of this connection in both states and in the patch. Without an
            // entry, the scope becomes null and the row shows off. The patch rewrites existing
            // entries and adds none.
            const isThis = ({ connectionId }: { connectionId: string }) => connectionId === connection.id;
            return (
              <AppRow
                key={connection.id}
                connection={connection}
                access={tools.connections.find(isThis)}
                scope={chosen.connections.find(isThis)?.scope ?? null}
                onChange={(scope) =>
                  changes.change(
                    (now) => ({
                      ...now,
                      connections: now.connections.map((other) =>
                        isThis(other) ? { ...other, scope } : other,
                      ),
                    }),
                    () => api.agentApp(agentId, connection.id, scope),
                  )
                }
              />
            );
          })}
        </ul>
      )}
    </SectionCard>
  );
}

interface AppRowProps {
  connection: Connection;
  /** The last state from the daemon, which has the number of tools. */
  access: AgentTools['connections'][number] | undefined;
  /** The access that the person has chosen. */
  scope: AccessScope | null;
  /**
   * Receives null for no access.
   */
  onChange: (scope: AccessScope | null) => void;
}

/**
 * Shows one connection with the choice between off, read and all. It holds no state of its own;
 * the value comes from the props.
 */
function AppRow({ connection, access, scope, onChange }: AppRowProps) {
  // The hook has to stand on the left of the condition. On the right it would be skipped for some
  // connections, which breaks the rules of hooks. A connection without a user belongs to everyone,
  // and only the owner may switch it.
  const isLocked = !useIsOwner() && connection.userId === null;
  // An inactive connection disables reading and full access but not off, so that existing access
  // can still be withdrawn.
  const isActive = connection.status === 'active';
  return (
    <li className="ui-row items-center gap-x-3 gap-y-2 py-3 last:pb-0">
      <span aria-hidden className="contents">
        <BrandLogo name={connection.name} logo={connection.logo} size="sm" />
      </span>
      <div className="ui-row-field grid gap-0.5">
        <p className="flex min-w-0 flex-wrap items-center gap-1.5">
          <span className="min-w-0 font-medium wrap-anywhere">{connection.name}</span>
          <SharedBadge connection={connection} />
        </p>
        <p className="text-label text-text-3 wrap-anywhere">{appText(connection, access)}</p>
      </div>
      <span title={isLocked ? 'Verbindungen für alle schaltet der Besitzer frei' : undefined}>
        <SegmentedChoice
          size="sm"
          label={`Zugriff auf ${connection.name}`}
          disabled={isLocked}
          value={scope ?? 'off'}
          onChange={(next) => {
            // The control needs a string for each option, so "off" stands for null here and in the
            // value above.
            const chosen = next === 'off' ? null : next;
            // Choosing the current value again sends no request.
            if (chosen !== scope) onChange(chosen);
          }}
          options={[
            { value: 'off', label: 'Aus' },
            { value: 'read', label: 'Lesen', disabled: !isActive },
            { value: 'all', label: 'Alles', disabled: !isActive },
          ]}
        />
      </span>
    </li>
  );
}

/** The account, and the number of the app's tools or, with access, of those that the agent sees. */
function appText(connection: Connection, access: AppRowProps['access']): string {
  const { name, appName, oauth, status, toolCount } = connection;
  // With access, the number the agent sees; otherwise the app's total. For 12 tools of which 5 are
  // visible, the row counts 5 with a scope and 12 without. As the access is the daemon's state,
  // the number follows the answer, not the click.
  const tools = counted(access?.scope ? access.visible : toolCount, 'Werkzeug', 'Werkzeuge');
  const visible = access?.scope ? `${tools} sichtbar` : tools;
  // Parts that don't apply are false or undefined and drop out before joining, so no separator is
  // left over. If the name equals the app's name and there is no account, only the last part
  // remains.
  return [
    appName !== name && appName,
    oauth?.account,
    status === 'active' ? visible : 'nicht aktiv — erst testen',
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Offers a switch for each skill in the library. It works like the apps card: pending changes are
 * applied for drawing, and each switch adds a patch with its request to the shared queue.
 */
function SkillsCard({ agent, tools, changes, library }: CardProps & { library: Skill[] }) {
  const isOwner = useIsOwner();
  // Members may switch their own skills only; the owner may switch all of them.
  const me = useMyUserId();
  // The ids of the active skills, with pending changes included. A skill of the library that the
  // agent's state doesn't list counts as off.
  const active = new Set(
    changes
      .applyTo(tools)
      .skills.filter((skill) => skill.active)
      .map(({ skillId }) => skillId),
  );
  return (
    <SectionCard
      title="Skills"
      description={`Anleitungen, die ${theAgent(agent.name)} bei passenden Aufträgen selbst lädt.${
        isOwner ? '' : ' Eigene Skills kannst du zuordnen, teamweite verwaltet der Besitzer.'
      }`}
      action={
        <Button size="sm" onClick={() => navigate({ section: 'tools', id: 'skills' })}>
          Bibliothek
        </Button>
      }
    >
      {library.length === 0 ? (
        <DashedNote>Noch keine Skills in der Bibliothek.</DashedNote>
      ) : (
        <ul className="divide-y divide-line">
          {library.map((skill) => (
            <SkillRow
              key={skill.id}
              skill={skill}
              label={`${skill.name} für ${agent.name}`}
              checked={active.has(skill.id)}
              isLocked={!isOwner && skill.userId !== me}
              onChange={(on) =>
                changes.change(
                  (now) => ({
                    ...now,
                    skills: now.skills.map((other) =>
                      other.skillId === skill.id ? { ...other, active: on } : other,
                    ),
                  }),
                  () => api.agentSkill(agent.id, skill.id, on),
                )
              }
            />
          ))}
        </ul>
      )}
    </SectionCard>
  );
}

interface SkillRowProps {
  skill: Skill;
  /** The accessible name of the switch. */
  label: string;
  /**
   * Includes a change that is still waiting for its answer.
   */
  checked: boolean;
  /**
   * Disables the switch and adds a title that gives the reason.
   */
  isLocked: boolean;
  onChange: (on: boolean) => void;
}

/**
 * Shows one skill with its scope and its switch. A trust badge appears unless the skill is plain
 * Markdown, and a further line while it is switched on.
 */
function SkillRow({ skill, label, checked, isLocked, onChange }: SkillRowProps) {
  const { name, description, trust } = skill;
  const info = SKILL_TRUST_INFO[trust];
  // The reason for the lock is on the span around the switch, because a disabled control may not
  // react to the pointer.
  return (
    <li className="ui-row items-center gap-x-4 gap-y-1.5 py-3 last:pb-0">
      <div className="ui-row-text grid gap-0.5">
        <p className="flex min-w-0 flex-wrap items-center gap-1.5">
          <span className="line-clamp-2 min-w-0 font-medium wrap-anywhere">{name}</span>
          <SkillScopeBadge skill={skill} />
          {trust !== 'markdown_only' && (
            <ToneBadge tone={info.tone} title={info.title} showDot={false}>
              {info.label}
            </ToneBadge>
          )}
        </p>
        <p className="line-clamp-2 text-label text-text-3 wrap-anywhere">{description}</p>
        {checked && <p className="text-label text-text-3">{SKILL_PLACE}</p>}
      </div>
      <span title={isLocked ? 'Teamweite Skills ordnet der Besitzer zu' : undefined}>
        <Switch label={label} checked={checked} disabled={isLocked} onChange={onChange} />
      </span>
    </li>
  );
}
