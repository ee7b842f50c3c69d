/*
 * Shows the pickers for an agent's harness and voice, each fed with a sample agent as a prop.
 */
import { AgentHarnessPicker } from '../../src/widgets/harness/agent-harness-picker.tsx';
import { AgentVoicePicker } from '../../src/widgets/voices/agent-voice-picker.tsx';
import { Sample, Samples } from '../sample.tsx';
import { lukas, researcher } from '../samples/workforce.ts';

/** The controls for harness and voice in an agent's profile. */
export function AgentSettings() {
  // The second picker gets a copy with another `harness`, so the shared `researcher` that other
  // samples use stays unchanged.
  return (
    <Samples>
      <Sample name="Harness, bereit" wide>
        <AgentHarnessPicker agent={lukas} />
      </Sample>
      <Sample name="Harness, nicht angemeldet" wide>
        <AgentHarnessPicker agent={{ ...researcher, harness: 'codex' }} />
      </Sample>
      <Sample name="Stimme" wide>
        <AgentVoicePicker agent={lukas} />
      </Sample>
    </Samples>
  );
}
