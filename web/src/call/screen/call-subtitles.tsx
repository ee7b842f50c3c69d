/*
 * Shows the spoken lines of the call and, below them, the words still being recognised. Everything
 * comes in through props. The emphasis is on the newest text: the last line is larger than the
 * others, and as soon as there are partial words, all lines are muted in favour of them.
 */
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import type { TranscriptLine } from './call-state.ts';

export interface CallSubtitlesProps {
  agentName: string;
  /**
   * The order matters, because the last entry is drawn as the current one.
   */
  lines: readonly TranscriptLine[];
  /** The words recognised so far while the person is speaking. */
  partial: string;
}

/** The last words of both sides. The height is fixed, so that the figure above doesn't move; a long answer scrolls. */
export function CallSubtitles({ agentName, lines, partial }: CallSubtitlesProps) {
  // The reversed column makes the box start scrolled to its end and stay there as text grows,
  // without any script. The single inner grid is needed to keep the lines themselves in reading
  // order. The key of role and turn stays the same while a turn's text grows, so its paragraph is
  // updated in place.
  return (
    <div
      ref={focusableWhileScrolling}
      aria-live="polite"
      className="flex h-32 w-full mask-t-from-85% max-w-2xl flex-col-reverse overflow-y-auto overscroll-contain px-4 text-center short:h-14 short:min-w-0 short:flex-1"
    >
      <div className="grid gap-2">
        {lines.map(({ role, turn, text, isInterrupted }, index) => (
          <p
            key={`${role}-${turn}`}
            className={cx(
              'text-pretty wrap-anywhere transition-colors',
              index < lines.length - 1 ? 'text-ui' : 'text-read',
              (partial || index < lines.length - 1) && 'text-(--call-muted)',
            )}
          >
            <Speaker name={role === 'human' ? 'Du' : agentName} />
            {isInterrupted && <Badge className="mr-2 align-middle">unterbrochen</Badge>}
            <span>{text}</span>
          </p>
        ))}
        {partial && (
          <p className="text-read text-pretty wrap-anywhere">
            <Speaker name="Du" />
            {partial}
            <span
              aria-hidden
              className="ml-0.5 inline-block h-4 w-0.5 animate-pulse bg-current align-middle"
            />
          </p>
        )}
      </div>
    </div>
  );
}

function Speaker({ name }: { name: string }) {
  return <span className="mr-2 text-ui font-medium text-(--call-muted)">{name}</span>;
}
