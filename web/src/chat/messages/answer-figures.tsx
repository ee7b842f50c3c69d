/*
 * Lists what is known about an answer as pairs of label and value, and warns when a long prompt
 * hardly used the cache. A hook builds the rows and leaves out those without a value. The same
 * cache test colours the row and shows the warning, so the two agree when both appear.
 */
import { HARNESSES } from '@norv/shared/harness';
import type { Message } from '@norv/shared/records/message';
import type { ReactNode } from 'react';
import { formatClock, formatEuro, formatTokens } from '../../client/format.ts';
import { useCostsVisible } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CopyIcon } from '../../ui/icons.ts';

export interface AnswerFiguresProps {
  message: Message;
  /**
   * Without it, the button for copying the text is left out.
   */
  onCopy?: (() => void) | undefined;
}

/** The content of an answer's details: its time, harness, costs and tokens. */
export function AnswerFigures({ message, onCopy }: AnswerFiguresProps) {
  const rows = useDetails(message);
  return (
    <>
      <h3 className="mb-2 font-medium">Details zu dieser Antwort</h3>
      <dl className="grid grid-cols-[1fr_auto] gap-x-4 gap-y-1">
        {rows.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-text-3">{label}</dt>
            <dd className="text-right tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      {missedCache(message) && (
        <p className="mt-2 text-label text-pretty text-text-3">
          Der Cache hat kaum getroffen — der Anfang des Prompts hat sich geändert oder die letzte Nachricht
          ist zu lange her.
        </p>
      )}
      {onCopy && (
        <Button size="sm" className="mt-3" onClick={onCopy}>
          <CopyIcon aria-hidden />
          Text kopieren
        </Button>
      )}
    </>
  );
}

/**
 * The labels also serve as React keys, so each must occur only once.
 */
function useDetails(message: Message): [string, ReactNode][] {
  const { created, harness, costEur, tokens, cacheRead, cacheWrite } = message;
  const costs = useCostsVisible();
  const rows: [string, ReactNode][] = [['Zeit', formatClock(created)]];
  // The daemon may be newer than this page and use a harness that the page doesn't know.
  if (harness && Object.hasOwn(HARNESSES, harness))
    rows.push(['KI-Programm', `über ${HARNESSES[harness].name}`]);
  // The setting for visible costs hides this row alone. The cache rows below ask only whether a
  // cost is known. A cost of 0 is still listed.
  if (costs && costEur !== null) rows.push(['Kosten (API-Gegenwert)', formatEuro(costEur)]);
  if (tokens !== null) rows.push(['Tokens', formatTokens(tokens)]);
  if (costEur !== null && cacheRead !== undefined) {
    const tone = missedCache(message) ? 'text-waiting' : undefined;
    rows.push([
      'Aus dem Cache',
      <span key="" className={tone}>
        {formatTokens(cacheRead)}
      </span>,
    ]);
  }
  if (costEur !== null && cacheWrite !== undefined) rows.push(['Neu in den Cache', formatTokens(cacheWrite)]);
  return rows;
}

/** Whether most of a long conversation was not read from the provider's cache, which makes the answer expensive. */
function missedCache({ tokens, cacheRead }: Message): boolean {
  // Of 10,000 tokens, 1,999 from the cache count as a miss and 2,000 don't. Up to 8,000 tokens
  // nothing counts, and neither does an answer with unknown tokens or no cache figure.
  return cacheRead !== undefined && (tokens ?? 0) > 8000 && cacheRead < (tokens ?? 0) / 5;
}
