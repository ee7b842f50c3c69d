import type { RecalledMemory } from '@norv/shared/records/memory';
import { Suspense } from 'react';
import { lazyView } from '../../shell/lazy-view.tsx';

const RecalledMemories = lazyView(
  async () => (await import('../../work/memory/recalled-memories.tsx')).RecalledMemories,
);

/**
 * The memories that were used for an answer. While the view's code is loading, an empty line of the same height takes
 * its place.
 */
export function Recalled({ list }: { list: readonly RecalledMemory[] }) {
  if (list.length === 0) return null;
  return (
    <Suspense fallback={<div className="h-6" />}>
      <RecalledMemories list={list} />
    </Suspense>
  );
}
