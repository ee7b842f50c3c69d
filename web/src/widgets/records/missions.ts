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

/** Opens what a step of a mission is waiting for: its task or, without one, the card in the mission's chat. */
export function openMissionMarker(chatId: string, { taskId, messageId }: MissionMarker): void {
  if (taskId) {
    navigate({ section: 'tasks', id: taskId });
    return;
  }
  showMessage({ id: messageId, chatId });
}
