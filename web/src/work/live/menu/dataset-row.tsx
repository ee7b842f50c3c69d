/*
 * Shows one dataset as a line in the menu, with a status dot, its name, and who wrote it last and
 * when. DatasetRow looks up the spec in the artifact's schema, lets writerOf turn the store's
 * state into a display name, and hands the text to DatasetLine, which holds only the layout. Notes
 * about a full list or older entries appear below that line.
 */
import type { LiveDataset, LiveDatasetSpec, LiveFreshness } from '@norv/shared/records/live';
import { isUserId } from '@norv/shared/team/people';
import { counted } from '@norv/shared/text';
import type { ReactNode } from 'react';
import { formatRelative } from '../../../client/format.ts';
import { isMultiPersonChat } from '../../../client/rules/chats.ts';
import { speakerLabel } from '../../../client/rules/rounds.ts';
import { selectAgent, selectChat, selectMyUserId } from '../../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../../client/store.ts';
import { StatusDot, type StatusDotProps } from '../../../ui/display/badge.tsx';
import { FRESHNESS_LABELS, FRESHNESS_TONES } from '../../../widgets/records/live.ts';
import { datasetSpec } from '../freshness.ts';
import { useLiveScope } from '../scope.ts';

export interface DatasetRowProps {
  dataset: LiveDataset;
  freshness: LiveFreshness;
  now: number;
}

/** A dataset that is written by agents, people or the daemon itself, with its last author and time. */
export function DatasetRow({ dataset, freshness, now }: DatasetRowProps) {
  const { artifact } = useLiveScope();
  const { name, updated, filling, older } = dataset;
  const spec = datasetSpec(artifact.schema, name);
  const writer = useAppStore((state) => writerOf(state, dataset, spec, artifact.chatId));
  return (
    <>
      <DatasetLine tone={FRESHNESS_TONES[freshness]} title={FRESHNESS_LABELS[freshness]} name={name}>
        {writer && `${writer} · `}
        {updated ? formatRelative(updated, now) : FRESHNESS_LABELS[freshness]}
      </DatasetLine>
      {(filling || older) && (
        <p className="pl-4 text-label text-pretty text-waiting">
          {filling && `Voll oder fast voll (${filling}). Lass Erledigtes in eine andere Liste verschieben. `}
          {older &&
            `${counted(older, 'älterer Eintrag steht', 'ältere Einträge stehen')} nur unter „Aufbewahrt“, bis wieder Platz ist, und die Seite zählt sie nicht mit.`}
        </p>
      )}
    </>
  );
}

/**
 * Names the last writer, or returns undefined if no name is known; the row then leaves out the
 * separator together with the name. The order of the checks matters: an owner or source in the
 * spec decides before the recorded origin and actor are looked at.
 */
function writerOf(
  state: ClientState,
  { origin, actor }: LiveDataset,
  spec: LiveDatasetSpec | undefined,
  chatId: string,
): string | undefined {
  // An owner that is not among the agents in the store shows as "?", not as a missing name.
  if (spec?.owner) return selectAgent(state, spec.owner)?.name ?? '?';
  if (spec?.source) return 'Norvd';
  if (origin === 'user' || origin === 'page') {
    const chat = selectChat(state, chatId);
    // This comes before the checks on the chat, so the person's own changes read "du" in a group,
    // too.
    if (actor === selectMyUserId(state)) return 'du';
    // The page may have belonged to somebody who has left.
    if (actor && isUserId(actor)) return chat?.group ? speakerLabel(chat, actor) : 'von Hand';
    // A page that may have written by itself names no person.
    return chat && isMultiPersonChat(chat) ? 'von Hand' : 'du';
  }
  // Any origin left here except the webhook is looked up as an agent, and an unknown agent gives
  // undefined.
  return origin === 'webhook' ? 'Webhook' : selectAgent(state, actor)?.name;
}

export interface DatasetLineProps extends Pick<StatusDotProps, 'tone' | 'title'> {
  name: string;
  /** Shown at the right end of the line, after the state. */
  action?: ReactNode;
  children: ReactNode;
}

export function DatasetLine({ tone, title, name, action, children }: DatasetLineProps) {
  return (
    <div className="ui-row min-h-6 items-center gap-x-2 text-ui">
      <StatusDot tone={tone} title={title} className="flex-none" />
      <span className="ui-row-text truncate font-medium" title={name}>
        {name}
      </span>
      <span className="max-w-[60%] flex-none truncate text-label text-text-3">{children}</span>
      {action}
    </div>
  );
}
