import { cardKey, wish } from '../wishes/index.ts';
import { get } from './requests.ts';

export const missions = {
  missions: () => get('/api/missions'),
  /** `messageId` is the message with the mission's card. */
  stopMission: (id: string, messageId: string) =>
    wish(cardKey(messageId), 'Stopp')('/api/missions/:id/stop', { id }),
};
