/*
 * Reduces the events for data that is loaded apart from the snapshot, such as screenshots,
 * artifacts and routines, and counts up version numbers for git, memory and devices.
 * `applyServerEvent` passes on the events it has no case for, and the patch returned here becomes
 * its result. Screenshot lists and live summaries change only once they are loaded, so an event
 * can't make a partial list look complete.
 */
import type { ServerEvent } from '@norv/shared/events';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveSummary } from '@norv/shared/records/live';
import type { Screen } from '@norv/shared/records/task';
import type { ById, ClientState, Patch } from '../store.ts';
import { upsert, withoutKey } from './immutable.ts';

/** The number of screenshots that are kept per task or agent. Long work on a computer creates thousands. */
const MAX_SCREENS = 300;

/** The task or agent that screenshots belong to. */
export type ScreensTarget = { taskId: string } | { agentId: string };

/**
 * Sets the keys of agents apart from those of tasks, which are the bare id. This holds as long as
 * no task id starts with this prefix.
 */
const OF_AGENT = 'agent:';

/** Returns the key of a target's list in `screens` of the store. */
export function screensKey(target: ScreensTarget): string {
  return 'taskId' in target ? target.taskId : OF_AGENT + target.agentId;
}

/**
 * Reverses `screensKey`: `agent:agt_1` gives the agent `agt_1`, and `tsk_1` gives the task
 * `tsk_1`.
 */
export function screensTarget(key: string): ScreensTarget {
  return key.startsWith(OF_AGENT) ? { agentId: key.slice(OF_AGENT.length) } : { taskId: key };
}

/** Applies events to the parts of the store that don't come with the snapshot. */
export function applyOnDemandEvent(state: ClientState, event: ServerEvent): Patch | undefined {
  switch (event.type) {
    case 'screen.new':
      return { screens: withScreen(state.screens, event.screen) };
    case 'artifact.updated': {
      const { artifact } = event;
      return {
        artifacts: { ...state.artifacts, [artifact.id]: artifact },
        liveArtifacts: updateLiveSummary(state.liveArtifacts, artifact),
      };
    }
    case 'artifact.removed': {
      const { artifactId } = event;
      // The viewer closes only if it shows this very artifact. Otherwise the patch carries the
      // same viewer object on.
      const { viewer } = state;
      return {
        deletedArtifacts: { ...state.deletedArtifacts, [artifactId]: true },
        liveArtifacts: state.liveArtifacts && withoutKey(state.liveArtifacts, artifactId),
        viewer: viewer?.type === 'artifact' && viewer.id === artifactId ? null : viewer,
      };
    }
    case 'artifact.summary':
      return withSummary(state, event.summary);
    case 'artifact.data':
      // The summary is optional here. Without one the patch is empty, which still counts as
      // handled, unlike `undefined`.
      return event.summary ? withSummary(state, event.summary) : {};
    case 'routine.updated':
      return { routines: { ...state.routines, [event.routine.id]: event.routine } };
    case 'project.mirror':
      return { mirrors: { ...state.mirrors, [event.projectId]: event.mirror } };
    case 'project.git': {
      // A project without a counter starts at 0, so its first event gives 1. Only the change of
      // the number matters to whoever compares it.
      const version = (state.gitVersions[event.projectId] ?? 0) + 1;
      return { gitVersions: { ...state.gitVersions, [event.projectId]: version } };
    }
    case 'memory.updated':
      return { memoryVersion: state.memoryVersion + 1 };
    case 'devices.updated':
    case 'nodes.updated':
    case 'devices.request':
      // The three events share one counter, so a change can't be traced back to one of them.
      return { devicesVersion: state.devicesVersion + 1 };
    default:
      return undefined;
  }
}

/** Returns the summaries of live artifacts after one artifact has changed. */
function updateLiveSummary(
  summaries: ById<LiveSummary> | null,
  artifact: Artifact,
): ById<LiveSummary> | null {
  // Null means that the summaries aren't loaded. Starting a map here would leave one that holds
  // only this artifact.
  if (!summaries) return null;
  // An artifact that is no longer live loses its summary.
  if (!artifact.live) return withoutKey(summaries, artifact.id);
  // An artifact that has just become live starts as empty. For a known one, freshness and times
  // are kept, and only the fields that the artifact itself defines are overwritten below.
  const known = summaries[artifact.id] ?? {
    artifactId: artifact.id,
    freshness: 'empty',
    updated: null,
    staleAt: null,
  };
  return {
    ...summaries,
    [artifact.id]: {
      ...known,
      chatId: artifact.chatId,
      title: artifact.title,
      agentId: artifact.maintainerId || artifact.agentId,
      pinned: artifact.pinned === true,
    },
  };
}

function withSummary({ liveArtifacts }: ClientState, summary: LiveSummary): Patch {
  return liveArtifacts ? { liveArtifacts: { ...liveArtifacts, [summary.artifactId]: summary } } : {};
}

/** Adds a screenshot to the lists that have been loaded. */
function withScreen(screens: ById<readonly Screen[]>, screen: Screen): ById<readonly Screen[]> {
  // A screenshot belongs to its agent and, if it has a task, to that task too, so up to two lists
  // grow.
  const keys = [screensKey({ agentId: screen.agentId })];
  if (screen.taskId) keys.push(screensKey({ taskId: screen.taskId }));
  const grown = keys.flatMap((key) => {
    const list = screens[key];
    // The oldest entries fall out at the front: with 300 in the list, a new one makes 301 and the
    // first is cut off. A screenshot that arrives twice replaces itself.
    return list ? [[key, upsert(list, screen).slice(-MAX_SCREENS)]] : [];
  });
  return grown.length > 0 ? { ...screens, ...Object.fromEntries(grown) } : screens;
}
