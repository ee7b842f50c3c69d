import type { LiveDataset } from '@norv/shared/records/live';
import { APP_HIDDEN } from '../app-value.ts';
import { isWithheld } from '../datasets.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';

/** Stands in prompts for a value that nobody gets now. Without it, a filled list would read as an empty one. */
const APP_WITHHELD = '(verborgen, bis alle Quellen der Seite bestätigt sind und laufen)';

/** Null if the agent may read the dataset now, else the text that stands in place of its value. */
export function hiddenText(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  agentId: string | null,
): string | null {
  if (!live.appReadable(artifact, name, agentId)) return APP_HIDDEN;
  return isWithheld(live, artifact, name) ? APP_WITHHELD : null;
}

/** A dataset's value for a prompt. One that was never written is shown as it is, because it hides nothing. */
export function valueText(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { name, rev, value }: LiveDataset,
  agentId: string | null,
  toText: (value: unknown) => string,
): string {
  const hidden = hiddenText(live, artifact, name, agentId);
  const isEmpty = rev === 0 && hidden !== APP_HIDDEN;
  return hidden === null || isEmpty ? toText(value) : hidden;
}
