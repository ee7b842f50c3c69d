import type { ApprovalLogFilter } from '@norv/shared/api/rules';
import type { ApprovalLogRow } from '@norv/shared/records/rules';
import { useEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { toastError } from '../../widgets/toast-error.ts';

const APPROVAL_LOG_PAGE_SIZE = 50;

interface Log {
  rows: readonly ApprovalLogRow[];
  /** Number of received rows including duplicates, which is the offset of the next page. */
  received: number;
  total: number;
  state: 'loading' | 'ready' | 'error';
}

const EMPTY: Log = { rows: [], received: 0, total: 0, state: 'loading' };

export interface ApprovalLog extends Omit<Log, 'received'> {
  /** Number of rows that are not loaded yet. */
  remaining: number;
  loadMore(): void;
}

/**
 * Loads the decided approvals that match a filter, page by page. After a change of the filter the old rows stay until
 * the new ones have arrived. Answers for earlier filters are ignored.
 */
export function useApprovalLog(filter: ApprovalLogFilter): ApprovalLog {
  const [log, setLog] = useState(EMPTY);
  const key = JSON.stringify(filter);
  /** Increased with each change of the filter, to recognise outdated answers. */
  const generation = useRef(0);

  async function load(offset: number): Promise<void> {
    setLog((old) => ({ ...old, state: 'loading' }));
    const begun = generation.current;
    const isCurrent = () => generation.current === begun;
    try {
      const page = await api.approvalLog({ ...filter, limit: APPROVAL_LOG_PAGE_SIZE, offset });
      if (!isCurrent()) return;
      setLog(({ rows }) => ({
        rows: offset === 0 ? page.rows : withoutRepeats([...rows, ...page.rows]),
        received: offset + page.rows.length,
        total: page.total,
        state: 'ready',
      }));
    } catch (error) {
      if (!isCurrent()) return;
      toastError(error);
      // After an error on the first page, remove the rows of the previous filter, which would look like results.
      setLog((old) => ({ ...(offset === 0 ? EMPTY : old), state: 'error' }));
    }
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another filter begins again
  useEffect(() => {
    void load(0);
    return () => {
      generation.current += 1;
    };
  }, [key]);

  return {
    ...log,
    remaining: Math.max(0, log.total - log.received),
    loadMore: () => {
      if (log.state !== 'loading') void load(log.received);
    },
  };
}

/**
 * Removes duplicates. Approvals that are decided between two requests shift the others, so a page can begin with
 * known rows.
 */
function withoutRepeats(rows: readonly ApprovalLogRow[]): ApprovalLogRow[] {
  return [...new Map(rows.map((row) => [row.id, row])).values()];
}
