import type { CardOf } from '@norv/shared/records/cards';
import { navigate } from '../../client/router.ts';
import type { MissionMarker } from '../../client/rules/decisions.ts';
import { CircleHelpIcon, ClockAlertIcon, EuroIcon, type Icon } from '../../ui/icons.ts';
import { showMessage } from '../show-message.ts';

type MissionCheck = CardOf<'mission-check'>;

/** The outcomes of a mission's question whether to continue. */
export const CHECKPOINT_RESULT_LABELS: Record<Exclude<MissionCheck['status'], 'open'>, string> = {
  continued: 'weiter',
  changed: 'geändert',
  stopped: 'beendet',
  outdated: 'erledigt',
};

export const CHECKPOINT_ICONS: Record<MissionCheck['kind'], Icon> = {
  checkpoint: CircleHelpIcon,
  stuck: CircleHelpIcon,
  budget: EuroIcon,
  deadline: ClockAlertIcon,
};

/** Opens what a step of a mission is waiting for: its task or, without one, the card in this chat. */
export function openMissionMarker({ taskId, messageId }: Pick<MissionMarker, 'taskId' | 'messageId'>): void {
  if (taskId) {
    navigate({ section: 'tasks', id: taskId });
    return;
  }
  if (messageId) showMessage(messageId);
}
