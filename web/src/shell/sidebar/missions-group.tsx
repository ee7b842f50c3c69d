/*
 * Shows the open missions with their progress and keeps them current while the sidebar is mounted.
 * useMissions holds the list in local state, fills it with a request on each connect and merges
 * server events into it. SidebarMissions then filters, sorts and cuts that list on every render,
 * so the order inside the state doesn't matter.
 */
import type { MissionView } from '@norv/shared/records/mission';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { newestFirst } from '../../client/lookup.ts';
import { isMissionOpen } from '../../client/rules/decisions.ts';
import { useAppStore } from '../../client/store.ts';
import { StatusDot } from '../../ui/display/badge.tsx';
import { TargetIcon } from '../../ui/icons.ts';
import { SidebarGroup } from '../../ui/layout/sidebar.tsx';
import { showMessage } from '../../widgets/show-message.ts';
import { SidebarLink } from './link.tsx';

/**
 * The cut comes after filtering and sorting, so the most recently updated open missions remain.
 */
const LISTED = 5;

/** The missions that are in progress. */
export function SidebarMissions() {
  // filter returns a new array, so sort doesn't reorder the array that is held as state.
  const open = useMissions()
    .filter(isMissionOpen)
    .sort((a, b) => newestFirst(a.updated, b.updated))
    .slice(0, LISTED);
  if (open.length === 0) return null;
  return (
    <SidebarGroup label="Vorhaben">
      {open.map((mission) => (
        <MissionRow key={mission.id} mission={mission} />
      ))}
    </SidebarGroup>
  );
}

function MissionRow({ mission }: { mission: MissionView }) {
  const { chatId, messageId, goal } = mission;
  const { done, total } = missionProgress(mission);
  // A waiting mission gets a still dot and an addition to its title; the others get a pulsing dot.
  const waits = mission.status === 'waiting';
  return (
    <SidebarLink
      to={{ section: 'chats', id: chatId }}
      onOpen={() => messageId && showMessage({ id: messageId, chatId })}
      label={goal}
      title={`${goal} — ${done} von ${total} Schritten${waits ? ', wartet auf dich' : ''}`}
      icon={<TargetIcon aria-hidden />}
      trailing={
        <>
          <span className="tabular-nums">
            {done}/{total}
          </span>
          <StatusDot tone={waits ? 'waiting' : 'working'} pulse={!waits} />
        </>
      }
    />
  );
}

/** The number of finished steps and of all steps. Replaced steps don't count. */
export function missionProgress({ steps }: Pick<MissionView, 'steps'>): { done: number; total: number } {
  // Dropped steps leave both numbers. With two done, one dropped and two other steps the result is
  // 2 of 4; with only dropped steps it is 0 of 0.
  const counted = steps.filter(({ status }) => status !== 'dropped');
  return { done: counted.filter(({ status }) => status === 'done').length, total: counted.length };
}

/** All missions. Loaded again after each reconnect and updated by events. */
function useMissions(): readonly MissionView[] {
  const [missions, setMissions] = useState<readonly MissionView[]>([]);
  const connected = useAppStore((state) => state.connected);
  useEffect(() => {
    // While disconnected the last known missions stay on display. The effect runs again once the
    // connection is back.
    if (!connected) return;
    // Cleared on cleanup, so that a response arriving after a disconnect or unmount can't
    // overwrite newer state.
    let current = true;
    // Events that arrive while the list is loading are newer than the list.
    const heard = new Map<string, MissionView>();
    // Subscribed before the request starts, so no update can slip through between the two.
    const stop = onServerEvent((event) => {
      if (event.type !== 'mission.updated') return;
      heard.set(event.mission.id, event.mission);
      setMissions((list) => [event.mission, ...list.filter(({ id }) => id !== event.mission.id)]);
    });
    // A failed request leaves the list as it is, and events still add to it. On success, missions
    // heard meanwhile win: a list of A and B with an event for B gives the B of the event, then A
    // of the list.
    api
      .missions()
      .then((list) => {
        if (!current) return;
        setMissions([...heard.values(), ...list.filter(({ id }) => !heard.has(id))]);
      })
      .catch(() => {});
    return () => {
      current = false;
      stop();
    };
  }, [connected]);
  return missions;
}
