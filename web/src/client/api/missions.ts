import type { MissionView } from '@norv/shared/records/mission';
import { get, post } from './untyped-requests.ts';

export const missions = {
  missions: () => get<MissionView[]>('/api/missions'),
  stopMission: (missionId: string) => post<MissionView>(`/api/missions/${missionId}/stop`),
};
