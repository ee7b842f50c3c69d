/*
 * Lists the skills of the library as clickable rows and reports the id of the clicked one. The
 * skills come from the parent, while the names of the agents that use them are looked up in the
 * app store. `SkillRow` gets these names ready to show and keeps no state of its own.
 */
import type { Skill } from '@norv/shared/records/skills';
import { byId } from '../../client/lookup.ts';
import { useAppStore } from '../../client/store.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import {
  DashedNote,
  SKILL_SOURCE_TYPE_LABELS,
  SKILL_TRUST_INFO,
  SkillScopeBadge,
} from '../../widgets/records/tools.tsx';
import { shortCommit } from './commit.ts';

export interface SkillLibraryProps {
  skills: readonly Skill[];
  onOpen: (skillId: string) => void;
}

export function SkillLibrary({ skills, onOpen }: SkillLibraryProps) {
  // Undefined while the store has no `app`. An agent id without a match becomes an empty array,
  // which `flatMap` removes, so a row names only agents that were found: two ids with one match
  // give one name.
  const agents = useAppStore(({ app }) => app?.agents);
  if (skills.length === 0) return <DashedNote>Noch keine Skills.</DashedNote>;
  return (
    <ul className="grid gap-2">
      {skills.map((skill) => (
        <li key={skill.id} className="[content-visibility:auto] [contain-intrinsic-block-size:auto_5rem]">
          <SkillRow
            skill={skill}
            agentNames={skill.agents.flatMap((agentId) => byId(agents, agentId)?.name ?? [])}
            onClick={() => onOpen(skill.id)}
          />
        </li>
      ))}
    </ul>
  );
}

interface SkillRowProps {
  skill: Skill;
  /**
   * Holds resolved names only. When it is empty, the line "genutzt von" is left out, even if the
   * skill lists agent ids.
   */
  agentNames: readonly string[];
  onClick: () => void;
}

/**
 * The whole row is one button, so its content is built from spans: HTML allows no block elements
 * such as `div` or `p` inside a button.
 */
function SkillRow({ skill, agentNames, onClick }: SkillRowProps) {
  const { name, description, sourceType, sourceRef, updateCommit, trust, revision, locallyModified } = skill;
  // Label, tone and tooltip come from one table, so a new trust value needs an entry there.
  // Without one, this destructuring would throw.
  const { label, tone, title } = SKILL_TRUST_INFO[trust];
  return (
    <button
      type="button"
      onClick={onClick}
      className="grid w-full gap-1 rounded-card border border-line bg-raised p-3 text-left outline-none hover:border-line-strong hover:bg-quiet focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
    >
      <span className="flex min-w-0 flex-wrap items-center gap-1.5">
        <span className="line-clamp-2 min-w-0 text-head font-medium wrap-anywhere">{name}</span>
        <SkillScopeBadge skill={skill} />
        <Badge>
          {SKILL_SOURCE_TYPE_LABELS[sourceType]}
          {sourceRef && <span className="font-mono">· {shortCommit(sourceRef)}</span>}
        </Badge>
        {updateCommit && (
          <ToneBadge tone="waiting" title={`Neuer Commit ${shortCommit(updateCommit)}`}>
            Update
          </ToneBadge>
        )}
        <ToneBadge tone={tone} title={title} showDot={false}>
          {label}
        </ToneBadge>
        <span className="text-label text-text-3">
          Rev. {revision}
          {locallyModified && ' · angepasst'}
        </span>
      </span>
      <span className="line-clamp-3 text-ui text-pretty text-text-2 wrap-anywhere">{description}</span>
      {agentNames.length > 0 && (
        <span className="truncate text-label text-text-3">genutzt von {agentNames.join(', ')}</span>
      )}
    </button>
  );
}
