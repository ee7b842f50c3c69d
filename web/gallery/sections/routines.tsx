import { RoutineEventLog } from '../../src/cards/routines/event-log.tsx';
import { RoutineWebhookPanel } from '../../src/cards/routines/webhook-panel.tsx';
import { Sample, Samples } from '../sample.tsx';
import { routines } from '../samples/routines.ts';
import { Cards } from './cards.tsx';

/** Samples for routines. The webhook's address and calls come from the connected daemon, if there is one. */
export function Routines() {
  return (
    <>
      <Cards samples={routines} />
      <Samples>
        <Sample name="Adresse eines Webhooks" wide>
          <RoutineWebhookPanel routineId="rtn_github" />
        </Sample>
        <Sample name="Letzte Aufrufe" wide>
          <RoutineEventLog routineId="rtn_github" snapshot="" />
        </Sample>
      </Samples>
    </>
  );
}
