/*
 * Turns typed text into a search of the skill directory and lets the person import single hits.
 * The text is trimmed, held back by a debounce and then used as the key of a load, whose answer
 * goes through `Hits` into one `Hit` per result. A finished import is remembered in `added`, so
 * its row reads as owned before any new search, and `onAdded` tells the parent. Two sources thus
 * decide whether a hit counts as owned: the directory answer first, then `added`.
 */
import type { SkillsShHit } from '@norv/shared/records/skills';
import { SKILLS_SH_DEFAULT, SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import { type ReactNode, useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useDebounced } from '../../client/use-debounced.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { ExternalLinkIcon, PlusIcon, SearchIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { isSafeLink } from '../../widgets/links.ts';
import { ErrorNote, LoadingSkeleton } from '../../widgets/page.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { DashedNote, ToolsSection } from '../../widgets/records/tools.tsx';

/**
 * Counted after trimming, so "a " has length 1 and leaves the introductory text in place.
 */
const SHORTEST_QUERY = 2;
const TYPING_PAUSE_MS = 400;
/**
 * Limits only what is rendered. An answer with 15 hits shows the first 12 in the order of the
 * answer.
 */
const MOST_HITS = 12;

export interface SkillDirectorySearchProps {
  /** Called with the id of the new skill in the library. */
  onAdded: (skillId: string) => void;
}

/** Searches the public skill directory and adds results to the library. All texts in the results are untrusted. */
export function SkillDirectorySearch({ onAdded }: SkillDirectorySearchProps) {
  const [text, setText] = useState('');
  /** The library's ids of the skills that were added since the last answer, by their id in the directory. */
  const [added, setAdded] = useState<ReadonlyMap<string, string>>(new Map());
  const actions = useActions();
  const query = text.trim();
  const isSearching = query.length >= SHORTEST_QUERY;
  // While the query is too short the value is null instead of a short text. `isSearching` changes
  // with the keystroke but `searched` follows later, so for a moment `Hits` can be on screen while
  // `searched` is still null or an earlier query.
  const searched = useDebounced<string | null>(isSearching ? query : null, TYPING_PAUSE_MS, null);
  const { data: hits, error } = useLoaded(searched, () => api.searchSkills(searched ?? ''));

  // A new answer shows which skills are in the library now. The person may have removed an added one meanwhile.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each answer replaces what was added before it
  useEffect(() => setAdded(new Map()), [hits]);

  // The hit's id is the key of the action, and the row asks for `actions.button` with the same id.
  // Both must match, or the busy state would not reach the button that was pressed.
  const add = (hit: SkillsShHit) =>
    actions.run(hit.id, async () => {
      // The import answers with a list, of which only the first skill is used. With an empty list
      // `skill` is undefined: the toast falls back to the hit's name, the hit is still marked as
      // added, and `onAdded` is not called because there is no id to open.
      const [skill] = await api.skillsShImport(hit.id);
      toast.success(`${skill?.name ?? hit.name} hinzugefügt — schalte ihn im Agenten-Profil frei.`);
      // Copies the map, because React skips the render when the state keeps the same reference.
      // The updater form keeps both entries when two imports end close together. 'ok' is no real
      // id: it only has to be truthy, since `Hit` just tests `skillId`.
      setAdded((before) => new Map(before).set(hit.id, skill?.id ?? 'ok'));
      if (skill) onAdded(skill.id);
    });

  return (
    <ToolsSection
      title={
        <span className="flex items-center gap-2">
          <SearchIcon aria-hidden className="flex-none text-text-3" />
          Auf {SKILLS_SH_NAME} finden
        </span>
      }
      trailing={
        <SearchInput
          size="sm"
          label={`Auf ${SKILLS_SH_NAME} suchen`}
          placeholder="z. B. image, pdf, seo…"
          value={text}
          onChange={setText}
          className="w-64 max-sm:w-full"
        />
      }
    >
      {isSearching ? (
        <Hits
          query={searched ?? ''}
          hits={hits}
          error={error}
          row={(hit) => (
            <Hit
              key={hit.id}
              hit={{ ...hit, skillId: hit.skillId ?? added.get(hit.id) ?? null }}
              button={actions.button(hit.id)}
              onAdd={() => void add(hit)}
            />
          )}
        />
      ) : (
        <p className="max-w-2xl text-ui text-pretty text-text-3">
          Offenes Verzeichnis mit Skills aus öffentlichen GitHub-Repos. Übernommen wird der aktuelle Commit —
          Updates holst du bewusst. Einen Link von{' '}
          <a
            href={SKILLS_SH_DEFAULT}
            target="_blank"
            rel="noreferrer"
            className="underline underline-offset-2"
          >
            {SKILLS_SH_NAME}
          </a>{' '}
          kannst du auch unter „Aus Git“ einfügen.
        </p>
      )}
    </ToolsSection>
  );
}

interface HitsProps {
  /**
   * The debounced query, not the text in the field. Only the note for an empty result shows it.
   */
  query: string;
  /** Undefined while loading. */
  hits: readonly SkillsShHit[] | undefined;
  error: string | null;
  /**
   * Must set the `key` of the element itself, because `Hits` passes this function straight to
   * `map`.
   */
  row: (hit: SkillsShHit) => ReactNode;
}

function Hits({ query, hits, error, row }: HitsProps) {
  // After a reconnect the search is repeated. If that fails, the earlier hits stay.
  if (!hits) return error ? <ErrorNote text={error} /> : <LoadingSkeleton />;
  // An empty list is a finished search without results, unlike undefined, which stands for no
  // answer yet.
  if (hits.length === 0) {
    return (
      <DashedNote>
        Nichts auf {SKILLS_SH_NAME} zu „{query}“.
      </DashedNote>
    );
  }
  return <ul className="grid gap-2">{hits.slice(0, MOST_HITS).map(row)}</ul>;
}

interface HitProps {
  hit: SkillsShHit;
  /**
   * Spread onto the button first. `skillId` is applied after it and can only switch `disabled` on,
   * so an owned skill can't be imported again from its row.
   */
  button: { busy: boolean; disabled: boolean };
  onAdd: () => void;
}

/**
 * A set `skillId` changes three things together: the badge appears, the button is disabled and its
 * text becomes "Da". The link comes from the directory, so it is left out unless `isSafeLink`
 * accepts it.
 */
function Hit({ hit, button, onAdd }: HitProps) {
  const { name, source, installs, skillId, link } = hit;
  const linkTitle = `Auf ${SKILLS_SH_NAME} ansehen`;
  return (
    <li className="ui-row items-center gap-x-3 gap-y-2 rounded-card border border-line bg-raised p-3">
      <div className="ui-row-text grid gap-0.5">
        <p className="flex min-w-0 items-center gap-1.5">
          <span className="truncate text-head font-medium" title={name}>
            {name}
          </span>
          {skillId && <ToneBadge tone="done">in der Bibliothek</ToneBadge>}
        </p>
        <p className="text-label text-text-3 wrap-anywhere">
          <span className="font-mono">{source}</span> · {installCountText(installs)} Installationen
        </p>
      </div>
      <div className="flex flex-none items-center gap-1">
        {isSafeLink(link) && (
          <Button asChild size="sm" variant="ghost">
            <a href={link} target="_blank" rel="noreferrer" aria-label={linkTitle} title={linkTitle}>
              <ExternalLinkIcon aria-hidden />
            </a>
          </Button>
        )}
        <Button size="sm" {...button} {...(skillId && { disabled: true })} onClick={onAdd}>
          {!skillId && !button.busy && <PlusIcon aria-hidden />}
          {skillId ? 'Da' : 'Hinzufügen'}
        </Button>
      </div>
    </li>
  );
}

/** Formats a number of installations, such as "999", "1,2 k" or "12 k". */
function installCountText(count: number): string {
  if (count < 1000) return String(count);
  // One decimal below 10,000 and none from there on: 1234 gives "1.2" and then "1,2 k", 12,345
  // gives "12 k". There is no larger unit, so a million reads "1000 k". Replacing the first point
  // is enough, because `toFixed` adds no thousands separators here.
  return `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace('.', ',')} k`;
}
