/*
 * Serves live artifacts: their datasets, sources, triggers, push rules, hooks and share links, and
 * the input that people enter in live pages. Most members are plain requests. Input from a page
 * takes a longer path: `sendInput` first checks that the daemon answers and only then sends, and
 * `artifactAction` adds a time limit and `sendOnce` around it. Callers can tell from a `NeverSent`
 * error that the input never left.
 */
import type { Method } from '@norv/shared/api/index';
import type {
  ActionResult,
  DatasetWrite,
  HookTarget,
  KeptDecision,
  PushRule,
  TriggerRule,
} from '@norv/shared/api/live-artifacts';
import { buildPath } from '@norv/shared/api/path';
import type { Agent } from '@norv/shared/records/agent';
import type { LiveDataset } from '@norv/shared/records/live';
import { apiRequest, askDaemon, NeverSent, NO_ANSWER } from '../http.ts';
import { wish } from '../wishes/index.ts';
import { randomId } from '../wishes/kept.ts';
import { get, patch, post, put, remove } from './requests.ts';
import { sendOnce } from './send-once.ts';

/** The time for a request of a live page. The page gives up a little later, and the person may repeat their input. */
export const PAGE_REQUEST_MS = 25_000;

/**
 * Sends what a person has entered in a live page, but only after the daemon has answered a harmless question. Otherwise
 * a connection that stands still could deliver the input after the page has called it lost, beside its repetition.
 */
async function sendInput<T>(method: Method, path: string, body: object, signal: AbortSignal): Promise<T> {
  // Any failure of the question, an abort included, becomes `NeverSent`, because at this point the
  // input has not gone out.
  await askDaemon(signal).catch(() => {
    throw new NeverSent();
  });
  // From here on a failure no longer proves that the daemon missed the input, so its error passes
  // through unchanged. The same signal covers the question and this request.
  return apiRequest<T>(method, path, body, signal);
}

export const liveArtifacts = {
  liveArtifacts: () => get('/api/live-artifacts'),
  setArtifactLive: (id: string, live: boolean) => put('/api/artifacts/:id/live', { id }, { live }),
  pinArtifact: (id: string, pinned: boolean) => put('/api/artifacts/:id/pin', { id }, { pinned }),
  live: (id: string) => get('/api/artifacts/:id/live', { id }),
  // Unwraps the answer, so callers get the `sealed` value itself.
  bridgeSealed: async (id: string, nonce: string) =>
    (await get('/api/artifacts/:id/bridge', { id, nonce })).sealed,
  createTrigger: (id: string, trigger: TriggerRule) => post('/api/artifacts/:id/triggers', { id }, trigger),
  updateTrigger: (id: string, name: string, trigger: TriggerRule) =>
    patch('/api/artifacts/:id/triggers/:name', { id, name }, trigger),
  pauseTrigger: (id: string, name: string, paused: boolean, rule?: string) =>
    put('/api/artifacts/:id/triggers/:name', { id, name }, { paused, rule }),
  deleteTrigger: (id: string, name: string) => remove('/api/artifacts/:id/triggers/:name', { id, name }),
  artifactHook: (id: string) => get('/api/artifacts/:id/hook', { id }),
  setArtifactHook: (id: string, target: HookTarget) => put('/api/artifacts/:id/hook', { id }, target),
  rotateArtifactHook: (id: string) => post('/api/artifacts/:id/hook/rotate', { id }),
  deleteArtifactHook: (id: string) => remove('/api/artifacts/:id/hook', { id }),
  pushRules: (id: string) => get('/api/artifacts/:id/push-rules', { id }),
  createPushRule: (id: string, rule: PushRule) => post('/api/artifacts/:id/push-rules', { id }, rule),
  updatePushRule: (id: string, name: string, rule: PushRule) =>
    patch('/api/artifacts/:id/push-rules/:name', { id, name }, rule),
  deletePushRule: (id: string, name: string) => remove('/api/artifacts/:id/push-rules/:name', { id, name }),
  artifactLinks: (id: string) => get('/api/artifacts/:id/links', { id }),
  // The link starts with the datasets named here; `shareArtifactLinkDatasets` adds further ones
  // later, and `revokeArtifactLink` ends it.
  createArtifactLink: (id: string, name: string, datasets: readonly string[]) =>
    post('/api/artifacts/:id/links', { id }, { name, datasets }),
  revokeArtifactLink: (id: string, linkId: string) =>
    remove('/api/artifacts/:id/links/:linkId', { id, linkId }),
  shareArtifactLinkDatasets: (id: string, linkId: string, addDatasets: string[]) =>
    patch('/api/artifacts/:id/links/:linkId', { id, linkId }, { addDatasets }),
  // Goes through `apiRequest` because the read can be aborted. Reading changes nothing, so it
  // needs no question beforehand.
  dataset: (id: string, name: string, signal?: AbortSignal) =>
    apiRequest<LiveDataset>(
      'GET',
      buildPath('/api/artifacts/:id/data/:name', { id, name }),
      undefined,
      signal,
    ),
  // A write counts as the person's input, so it takes the path through `sendInput`, and the signal
  // is required here.
  writeDataset: (id: string, name: string, write: DatasetWrite, signal: AbortSignal) =>
    sendInput<LiveDataset>('PUT', buildPath('/api/artifacts/:id/data/:name', { id, name }), write, signal),
  refreshSource: (id: string, name: string) => post('/api/artifacts/:id/sources/:name/refresh', { id, name }),
  // Sends the hash along with the approval, so the request says which state of the source the
  // person approved.
  approveSource: (id: string, name: string, hash: string) =>
    post('/api/artifacts/:id/sources/:name/approve', { id, name }, { hash }),
  removeLostSources: (id: string) => remove('/api/artifacts/:id/lost-sources', { id }),
  // The query is spread beside the id, so with the empty default no filter is sent.
  keptDatasets: (id: string, query: { undecided?: boolean } = {}) =>
    get('/api/artifacts/:id/kept', { id, ...query }),
  decideKept: (id: string, name: string, decision: KeptDecision) =>
    post('/api/artifacts/:id/kept/:name', { id, name }, decision),
  /**
   * Sends an instruction to an agent or, without one, to the maintainer. A text that can't be sent returns to the page's
   * field, and still names its agent there. Another instruction must wait for the answer.
   */
  instructArtifact: (id: string, text: string, agent?: Pick<Agent, 'id' | 'name'>) =>
    wish(id, 'Nachricht')(
      '/api/artifacts/:id/instruct',
      { id },
      { text: agent ? `@${agent.name} ${text}` : text, agentId: agent?.id, messageId: `msg_${randomId()}` },
    ),
  // The list is the key by which `sendOnce` recognises a repetition: artifact, action, arguments
  // and confirmation. A confirmed call therefore differs from the unconfirmed one before it, while
  // `version` is not part of the key. The arguments are compared as JSON text, so the order of
  // their properties matters.
  artifactAction: (id: string, name: string, args: unknown, version: number, confirmed = false) =>
    sendOnce([id, name, JSON.stringify(args), String(confirmed)], async (wishId) => {
      // The id comes from `sendOnce` and travels in the body, where the daemon can recognise the
      // wish by it.
      const wish = { id: wishId, until: Number.MAX_SAFE_INTEGER, age: 0 };
      const path = buildPath('/api/artifacts/:id/actions/:name', { id, name });
      // The 25 seconds cover both steps of `sendInput`: if the question takes 10, the action has
      // 15 left.
      const signal = AbortSignal.timeout(PAGE_REQUEST_MS);
      try {
        // The `await` is needed: a promise returned without it would reject outside this `try`,
        // and the `catch` would not see it.
        return await sendInput<ActionResult>('POST', path, { args, version, confirmed, wish }, signal);
      } catch (error) {
        // Once the time is up, the `NO_ANSWER` message replaces whatever error came, even a
        // `NeverSent` from the question. An earlier refusal or `NeverSent` reaches the caller
        // unchanged.
        throw signal.aborted ? new Error(NO_ANSWER) : error;
      }
    }),
  setArtifactInstructions: (id: string, text: string) =>
    put('/api/artifacts/:id/instructions', { id }, { text }),
};
