import type { Agent } from '@norv/shared/records/agent';
import { OtherEditorsLine } from './other-editors.tsx';

/** Says what to consider before giving an agent access to the person's own computer. */
export function BeforeOwnComputer({ agent }: { agent: Pick<Agent, 'id' | 'name'> }) {
  return (
    <>
      <OtherEditorsLine agent={agent} />
      <p className="text-ui text-pretty text-text-2">
        Sobald ein Agent etwas auf deinem Rechner darf, kannst du Norvd in deinen Browsern nur noch lesen,
        auch am Handy. Ändern geht dann in der Norvd-App. Zurücknehmen kannst du es überall: im Profil des
        Agenten bei „Mein Rechner“ mit „Aus“.
      </p>
    </>
  );
}
