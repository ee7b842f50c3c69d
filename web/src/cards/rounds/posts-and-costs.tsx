import { formatEuro } from '../../client/format.ts';
import { CostsOnly } from '../../widgets/page.tsx';

/** Number of posts and costs, such as "8 Beiträge · 0,42 €". */
export function PostsAndCosts({ posts, costEur }: { posts: number; costEur: number }) {
  return (
    <>
      {posts} {posts === 1 ? 'Beitrag' : 'Beiträge'}
      <CostsOnly> · {formatEuro(costEur)}</CostsOnly>
    </>
  );
}
