/*
 * Sets the schedule on which an agent looks for work by itself, and lists its open commitments
 * with a button to cancel each. The schedule is a field of the agent and is edited through a form,
 * while the last run, the next run and the commitments are loaded separately from the heartbeat
 * API. Saving the schedule and cancelling a commitment both change that loaded data, so both
 * reload it after success.
 */
import { levelRights } from '@norv/shared/approvals/levels';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { formatDateTime } from '../../../client/format.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field } from '../../../ui/controls/field.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { useEdits } from '../../../widgets/forms/use-edits.ts';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { HEARTBEAT_CHOICES, heartbeatSchedule } from '../../profile.ts';
import { useSettingLock } from '../../use-setting-lock.ts';
import { SuggestionInput } from '../suggestion-input.tsx';

/** Setting for when the agent looks for work by itself, with its open commitments. */
export function HeartbeatCard({ agent }: { agent: Agent }) {
  const { id, name, level } = agent;
  // A text when the setting is locked, otherwise null. It's shown above the field, and the
  // fieldset around the field is then disabled.
  const lock = useSettingLock(agent, 'heartbeat');
  // A missing or empty heartbeat is treated as "off", so the form, the comparison for the save
  // button and the request work with one word for it.
  const heartbeat = agent.heartbeat || 'off';
  const form = useEdits({ schedule: heartbeat });
  // The rest object keeps reload and the state of the load together. LoadFailure receives it
  // whole, and the functions below call its reload.
  const { data: info, ...load } = useLoaded(`heartbeat ${id}`, () => api.heartbeat(id), heartbeat);
  // Separate from the form's saving state, so cancelling a commitment doesn't make the save button
  // busy.
  const cancelling = useActions();
  // Derived from the typed text on each render. This value is compared and sent, while the input
  // keeps what the person typed.
  const schedule = heartbeatSchedule(form.values.schedule);

  // Stores the schedule first and reloads afterwards, because the time of the next run depends on
  // the stored value.
  async function save(): Promise<void> {
    const isSaved = await form.save(async () => {
      const stored = await api.updateAgent(id, { heartbeat: schedule });
      // The form takes over what the server stored, with the same fallback as above. Without it an
      // empty answer would leave an empty field, although the agent's heartbeat reads "off".
      return { schedule: stored.heartbeat || 'off' };
    });
    // After a failed save there is no toast and no reload.
    if (!isSaved) return;
    toast.success('Herzschlag gespeichert');
    load.reload();
  }

  // The commitment's id also serves as the name of the action, which ties the state of
  // cancelling.button() to the row that was clicked. The list isn't edited here: the row
  // disappears when the reloaded data no longer contains it.
  async function cancel(commitmentId: string): Promise<void> {
    if (await cancelling.run(commitmentId, () => api.cancelCommitment(commitmentId))) load.reload();
  }

  // The hint depends on the level: L2 and L3 say that the agent may create tasks itself, other
  // levels that it only suggests them. The line with the last and next run follows the typed text,
  // so it disappears as soon as "off" is in the field, even before saving. A paused heartbeat
  // shows that it waits for an answer instead of a time.
  return (
    <SectionCard
      title="Im Hintergrund"
      description={`Herzschlag: ${theAgent(name, 'start')} schaut von selbst nach Arbeit.`}
      bodyClassName="grid gap-4"
      footer={
        <Button
          variant="primary"
          disabled={schedule === heartbeat}
          busy={form.isSaving}
          onClick={() => void save()}
        >
          Speichern
        </Button>
      }
    >
      {lock && <p className="text-pretty text-text-2">{lock}</p>}
      <fieldset disabled={lock !== null} className="contents">
        <Field
          label="Takt"
          hint={`${
            level === 'L2' || level === 'L3'
              ? `Stufe ${level}: darf beim Herzschlag selbst Aufträge anlegen, wenn sie klar in die Rolle fallen. ${levelRights(level)}`
              : `Stufe ${level}: schlägt beim Herzschlag nur vor, legt selbst keine Aufträge an (ab L2 schon).`
          } Ohne Anlass bleibt es still. Intervalle ruhen von 22 bis 7 Uhr.`}
        >
          <SuggestionInput
            mono
            placeholder="off"
            value={form.values.schedule}
            onChange={(text) => form.set('schedule', text)}
            suggestions={HEARTBEAT_CHOICES}
          />
        </Field>
      </fieldset>
      <LoadFailure {...load} />
      {info && form.values.schedule !== 'off' && (
        <p className="flex flex-wrap gap-x-4 gap-y-1 text-text-3">
          <span>zuletzt: {formatDateTime(info.last)}</span>
          <span>nächster: {info.paused ? 'pausiert, bis du antwortest' : formatDateTime(info.next)}</span>
        </p>
      )}
      {info && info.commitments.length > 0 && (
        <section>
          <h3 className="mb-1 font-medium">Offene Zusagen</h3>
          <ul className="divide-y divide-line">
            {info.commitments.map(({ id: commitmentId, text, trigger, due }) => (
              <li key={commitmentId} className="ui-row items-center gap-x-3 gap-y-1 py-2">
                <div className="ui-row-text">
                  <p title={text} className="truncate">
                    {text}
                  </p>
                  <p className="text-label text-text-3">
                    {trigger === 'time' ? formatDateTime(due) : 'nach Auftrag'}
                  </p>
                </div>
                <Button
                  size="sm"
                  {...cancelling.button(commitmentId)}
                  onClick={() => void cancel(commitmentId)}
                >
                  Absagen
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
    </SectionCard>
  );
}
