import { type Readable, readersOf, readersText } from '@norv/shared/team/readers';
import { useIsMultiUser, useMyUserId } from '../../client/selectors.ts';
import { EyeIcon, PencilIcon } from '../../ui/icons.ts';
import { HintLine } from '../card-parts.tsx';
import { usePeople } from './people.tsx';

/** Says who can read a thing, before the person creates or shares it. Shows nothing to a person without a team. */
export function ReadersLine({ of: thing }: { of: Readable }) {
  const text = useReadersText(thing);
  if (!text) return null;
  return <HintLine icon={<EyeIcon aria-hidden />}>{text}</HintLine>;
}

/** Says that agents change a person's own folder for the whole team, before it becomes a project. */
export function OwnFolderLine() {
  if (!useIsMultiUser()) return null;
  return (
    <HintLine icon={<PencilIcon aria-hidden />} warn>
      Auch für die anderen ändern und löschen Agenten Dateien in diesem Ordner.
    </HintLine>
  );
}

function useReadersText(thing: Readable): string | null {
  const me = useMyUserId();
  const team = usePeople();
  return readersText(readersOf(thing), me, team);
}
