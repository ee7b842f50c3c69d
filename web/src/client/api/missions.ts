import { get, post } from './requests.ts';

export const missions = {
  missions: () => get('/api/missions'),
  stopMission: (id: string) => post('/api/missions/:id/stop', { id }),
};
