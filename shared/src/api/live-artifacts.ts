import type { Artifact, ArtifactHookInfo, ArtifactMember, ArtifactShareInfo } from '../records/artifact.ts';
import type {
  LiveActivity,
  LiveDataset,
  LiveKeptDataset,
  LivePushRuleSpec,
  LivePushRuleState,
  LiveRuleSpec,
  LiveSummary,
  LiveTriggerState,
} from '../records/live.ts';
import type { Message } from '../records/message.ts';
import type { WishMark } from '../wishes.ts';
import type { Done } from './answers.ts';

/** Live artifacts: their datasets, triggers and rules, and the access from outside. */
export interface LiveArtifactRoutes {
  'GET /api/live-artifacts': { answer: LiveSummary[] };
  'PUT /api/artifacts/:id/live': { body: { live: boolean }; answer: Artifact };
  'PUT /api/artifacts/:id/pin': { body: { pinned: boolean }; answer: Artifact };
  'GET /api/artifacts/:id/live': { answer: LiveDetails };
  /** Tells whether the page that was delivered with this nonce is sealed, so that it may receive app data. */
  'GET /api/artifacts/:id/bridge': { query: { nonce: string }; answer: { sealed: boolean } };

  /** Stores the person's permanent instructions. An empty text removes them. */
  'PUT /api/artifacts/:id/instructions': { body: { text: string }; answer: Artifact };
  /**
   * Sends an instruction to an agent or, without one, to the maintainer. The answer is the stored message. A repeated
   * request has the same `messageId` and sends nothing twice.
   */
  'POST /api/artifacts/:id/instruct': {
    body: { text: string; agentId?: string; messageId?: string };
    answer: Message;
  };
  'POST /api/artifacts/:id/actions/:name': { body: ActionCall; answer: ActionResult };

  'GET /api/artifacts/:id/data/:name': { answer: LiveDataset };
  'PUT /api/artifacts/:id/data/:name': { body: DatasetWrite; answer: LiveDataset };
  /** Queries the app now. The answer is null if the dataset was removed during the query. */
  'POST /api/artifacts/:id/sources/:name/refresh': { answer: LiveDataset | null };
  /** Approves an app source, but only the version with the fingerprint `hash`, and queries the app. */
  'POST /api/artifacts/:id/sources/:name/approve': { body: { hash: string }; answer: LiveDataset | null };
  /** Removes the app sources that can't be confirmed any more. The answer has the names of their datasets. */
  'DELETE /api/artifacts/:id/lost-sources': { answer: { datasets: string[] } };

  /** Lists the entries that the page does not show. `undecided` limits the list to those that wait for a decision. */
  'GET /api/artifacts/:id/kept': { query: { undecided?: boolean }; answer: LiveKeptDataset[] };
  /** Puts such entries into a dataset of the page, or deletes them. The answer lists the entries that are left. */
  'POST /api/artifacts/:id/kept/:name': { body: KeptDecision; answer: LiveKeptDataset[] };

  'POST /api/artifacts/:id/triggers': { body: TriggerRule; answer: LiveTriggerState[] };
  /** Replaces a person's rule. The triggers of the schema can't be changed. */
  'PATCH /api/artifacts/:id/triggers/:name': { body: TriggerRule; answer: LiveTriggerState[] };
  /** Pauses or resumes a trigger. Resuming approves exactly the version with the fingerprint `rule`. */
  'PUT /api/artifacts/:id/triggers/:name': {
    body: { paused: boolean; rule?: string };
    answer: LiveTriggerState[];
  };
  'DELETE /api/artifacts/:id/triggers/:name': { answer: LiveTriggerState[] };

  'GET /api/artifacts/:id/push-rules': { answer: LivePushRuleState[] };
  'POST /api/artifacts/:id/push-rules': { body: PushRule; answer: LivePushRuleState[] };
  /** Replaces the rule. From then on, the person who sent the request gets its notifications. */
  'PATCH /api/artifacts/:id/push-rules/:name': { body: PushRule; answer: LivePushRuleState[] };
  'DELETE /api/artifacts/:id/push-rules/:name': { answer: LivePushRuleState[] };

  /** The webhook that writes to a dataset, or null if there is none. */
  'GET /api/artifacts/:id/hook': { answer: ArtifactHookInfo | null };
  /** Creates the webhook, or changes where it writes. */
  'PUT /api/artifacts/:id/hook': { body: HookTarget; answer: ArtifactHookInfo | null };
  /** Creates a new token, which invalidates the old address immediately. */
  'POST /api/artifacts/:id/hook/rotate': { answer: ArtifactHookInfo | null };
  'DELETE /api/artifacts/:id/hook': { answer: Done };

  /** The read-only links for people without an account. */
  'GET /api/artifacts/:id/links': { answer: ArtifactShareInfo };
  /** Without `datasets`, the link gives out the datasets that the page shows. */
  'POST /api/artifacts/:id/links': {
    body: { name: string; datasets?: readonly string[] };
    answer: ArtifactShareInfo;
  };
  /** Lets a link also show datasets that were added or changed after its creation. */
  'PATCH /api/artifacts/:id/links/:linkId': {
    body: { addDatasets: string[] };
    answer: ArtifactShareInfo;
  };
  'DELETE /api/artifacts/:id/links/:linkId': { answer: ArtifactShareInfo };
}

/** The data that is shown beside the page of a live artifact. */
interface LiveDetails {
  datasets: LiveDataset[];
  activities: LiveActivity[];
  members: ArtifactMember[];
  triggers: LiveTriggerState[];
}

/** An action that the artifact's page has started. */
interface ActionCall {
  /** Any JSON value. */
  args: unknown;
  /** The version of the page. */
  version: number;
  /** Whether the person has confirmed the action. */
  confirmed: boolean;
  wish?: WishMark;
}

/** `confirm` means that the action has not started, because the person has to confirm it first. */
export type ActionResult = { ok: true } | { ok: false; confirm: { agentId: string; label: string } };

/**
 * A value written by the person or by the artifact's page. `rev` and `version` are the ones on which the change is
 * based.
 */
export interface DatasetWrite {
  /** Any JSON value. */
  value: unknown;
  origin?: 'user' | 'page';
  rev?: number;
  version?: number;
  /** Whether the change follows a real click or key press in the page. */
  gesture?: boolean;
}

/**
 * A person's decision about entries that the page does not show. `into` is a dataset of the page; null deletes the
 * entries. `updated` is the time of the value that the person has read.
 */
export interface KeptDecision {
  into: string | null;
  updated: string;
}

/** A person's rule that wakes an agent. */
export type TriggerRule = Pick<LiveRuleSpec, 'label' | 'when' | 'agent' | 'instruction'>;

/** A person's rule that notifies them. */
export type PushRule = Pick<LivePushRuleSpec, 'label' | 'when'>;

/** The dataset to which a webhook writes. */
export type HookTarget = Pick<ArtifactHookInfo, 'dataset' | 'mode'>;
