import { type Readable, readersOf, readersText } from '@norv/shared/team/readers';
import { useMyUserId } from '../../client/selectors.ts';
import { EyeIcon } from '../../ui/icons.ts';
import { HintLine } from '../card-parts.tsx';
import { usePeople } from './people.tsx';

/** Says who can read a thing, before the person creates or shares it. Shows nothing to a person without a team. */
export function ReadersLine({ of: thing }: { of: Readable }) {
  const text = useReadersText(thing);
  if (!text) return null;
  return <HintLine icon={<EyeIcon aria-hidden />}>{text}</HintLine>;
}

function useReadersText(thing: Readable): string | null {
  const me = useMyUserId();
  const team = usePeople();
  return readersText(readersOf(thing), me, team);
}
