import { use } from 'react';
import { useSlow } from '../client/use-slow.ts';
import { useWish } from '../client/wishes/index.ts';
import { cx } from '../ui/cx.ts';
import { CardContext } from './use-decision.ts';

/** Says what has become of the person's decision on the card while it hasn't arrived, or why it has failed. */
export function WishNote({ className }: { className: string }) {
  const wish = useWish(use(CardContext).about);
  const isSlow = useSlow(wish?.state === 'sending');
  if (!wish || (wish.state === 'sending' && !isSlow)) return null;
  const isFailed = wish.state === 'failed';
  return (
    <p
      role={isFailed ? 'alert' : 'status'}
      className={cx(className, 'text-label text-pretty', isFailed ? 'text-blocked' : 'text-text-2')}
    >
      {isFailed
        ? wish.error
        : wish.state === 'sending'
          ? `${wish.name} wird gesendet …`
          : waitingText(wish.name)}
    </p>
  );
}

function waitingText(name: string): string {
  return `Keine Antwort von norvd. Deine ${name} wird wiederholt, bis sie ankommt. Umentscheiden geht nur bis dahin.`;
}
