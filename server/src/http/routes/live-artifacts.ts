/*
 * Binds the HTTP routes of live artifacts to the services that do the work. `register` passes the
 * route function and the engine to six helpers, and their handlers turn path, query and body into
 * plain values with the readers from `../body.ts` before calling a service. Changes to push rules,
 * and most changes to the webhook and the links, drop the result of the change and answer with the
 * state read again afterwards, so the write has to come first. Nothing is kept here between
 * requests; the shared state sits behind `engine`.
 */
import { fields } from '@norv/shared/json';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { HttpError } from '#base/http-error.ts';
import { mustBeRecent, readMessageId, repeatedMessage } from '#engine/chats/intake.ts';
import type { Engine } from '#engine/index.ts';
import { instruct, startAction } from '#services/live/actions.ts';
import { userWrite } from '#services/live/datasets/write.ts';
import { decideKept, keptDatasets } from '#services/live/held/kept.ts';
import { createPush, pushStatesFor, removePush, updatePush } from '#services/live/rules/push.ts';
import { createRule, updateRule } from '#services/live/rules/triggers.ts';
import { configureHook, removeHook, rotateHook } from '#services/live/share/hook.ts';
import { createLink, revokeLink, shareDatasets } from '#services/live/share/links.ts';
import { approveSource } from '#services/live/sources/approve.ts';
import { goOnWithoutLostSources } from '#services/live/sources/lost.ts';
import { allSummaries } from '#services/live/summary.ts';
import { setInstructions, setLive, setPinned } from '#services/live/switch.ts';
import { setTriggerPaused } from '#services/live/triggers/approval.ts';
import { removeTrigger } from '#services/live/triggers/remove.ts';
import {
  field,
  isTrue,
  list,
  nullableText,
  optionalText,
  SHORTENED,
  text,
  textList,
  textOrNull,
  wholeNumber,
} from '../body.ts';
import type { HttpContext } from '../context.ts';
import { artifactShareInfo, shareAddress } from '../public/share.ts';
import { artifactHookInfo } from '../public/webhooks.ts';
import type { Route } from '../router.ts';
import { wishAge } from '../wishes.ts';

/**
 * Applies only to the instructions stored with a page. The text of a single instruct request is
 * read with MESSAGE_MAX instead.
 */
const PAGE_INSTRUCTIONS = { cutTo: 4000 };

/** Live artifacts: their datasets, members, triggers and rules, and the access from outside. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  registerLive(route, engine);
  registerData(route, engine);
  registerTriggers(route, engine);
  registerPushRules(route, engine);
  registerWebhook(route, engine, http);
  registerLinks(route, engine, http);
}

/**
 * Covers the artifact as a whole: its switches, its current state, and two ways to set something
 * going, a free text through `instruct` and a named action through `startAction`.
 */
function registerLive(route: Route, engine: Engine): void {
  const { store, live } = engine;

  // Below `/api/artifacts/`, the last part would be taken for the id of an artifact.
  route('GET', '/api/live-artifacts', ({ user }) =>
    allSummaries(live).filter(({ artifactId }) => store.seesArtifact(artifactId, user)),
  );

  // `isTrue` accepts only a real boolean, so `{ "live": "true" }` counts as false and switches the
  // artifact off.
  route('PUT', '/api/artifacts/:id/live', ({ params, body }) =>
    setLive(live, params.id, isTrue(body, 'live')),
  );

  route('PUT', '/api/artifacts/:id/pin', ({ params, body }) =>
    setPinned(live, params.id, isTrue(body, 'pinned')),
  );

  // The artifact is resolved once, and all four parts are read from that one record: datasets and
  // activities by its id, members and triggers from the record itself.
  route('GET', '/api/artifacts/:id/live', ({ params }) => {
    const artifact = live.artifact(params.id);
    return {
      datasets: live.datasets(artifact.id),
      activities: live.currentActivity(artifact.id),
      members: live.members(artifact),
      triggers: live.triggerStates(artifact),
    };
  });

  // Asks with the id from the resolved record rather than with the path parameter, so the artifact
  // has to be found before the nonce is looked at.
  route('GET', '/api/artifacts/:id/bridge', ({ params, query }) => {
    const { id } = live.artifact(params.id);
    return { sealed: live.deliveredSealed(id, query.get('nonce') ?? '') };
  });

  route('PUT', '/api/artifacts/:id/instructions', ({ params, body }) =>
    setInstructions(live, params.id, text(body, 'text', PAGE_INSTRUCTIONS)),
  );

  // The order of the steps matters for retries. A message that was already handled is answered
  // with the earlier result before its age or text is read, so a client that repeats a request
  // after a long break still gets its answer instead of being refused as too late.
  route('POST', '/api/artifacts/:id/instruct', ({ params, body, user }) => {
    const messageId = readMessageId(field(body, 'messageId'));
    // The page may have another maintainer by now, whose chat does not contain the message.
    const earlier = repeatedMessage(engine, messageId, store.message(messageId ?? '')?.chatId ?? '', user);
    if (earlier) return earlier;
    const ageMs = wishAge(body);
    // Its result is not used, so it can stop the request only by throwing, and that has to happen
    // before `instruct` sets anything going.
    mustBeRecent(ageMs);
    const written = text(body, 'text', MESSAGE_MAX);
    return instruct(live, params.id, written, textOrNull(body, 'agentId'), user, { messageId, ageMs });
  });

  // Missing arguments and null both reach the action as null, while `false`, `0` and an empty
  // string pass unchanged, because `??` replaces only null and undefined.
  route('POST', '/api/artifacts/:id/actions/:name', ({ params, body }) =>
    startAction(live, params.id, params.name, field(body, 'args') ?? null, {
      version: wholeNumber(body, 'version'),
      confirmed: isTrue(body, 'confirmed'),
    }),
  );
}

function registerData(route: Route, engine: Engine): void {
  const { live } = engine;

  route('GET', '/api/artifacts/:id/data/:name', ({ params }) => live.dataset(params.id, params.name));

  // `by` is taken from the request's user and not from the body. `origin` has two outcomes:
  // exactly 'page' stays 'page', and everything else, a missing field included, becomes 'user'. A
  // missing `value` is written as null, while `0` and `false` are kept.
  route('PUT', '/api/artifacts/:id/data/:name', ({ params, body, user }) =>
    userWrite(live, params.id, params.name, field(body, 'value') ?? null, {
      origin: field(body, 'origin') === 'page' ? 'page' : 'user',
      by: user,
      rev: wholeNumber(body, 'rev'),
      version: wholeNumber(body, 'version'),
      gesture: isTrue(body, 'gesture'),
    }),
  );

  route('POST', '/api/artifacts/:id/sources/:name/refresh', ({ params, user }) =>
    live.refreshSource(params.id, params.name, user),
  );

  route('POST', '/api/artifacts/:id/sources/:name/approve', ({ params, body, user }) =>
    approveSource(live, params.id, params.name, text(body, 'hash'), user),
  );

  route('DELETE', '/api/artifacts/:id/lost-sources', ({ params, user }) => ({
    datasets: goOnWithoutLostSources(live, live.artifact(params.id), user),
  }));

  // Only `undecided=1` sets the option; `undecided=true` reads as false. The artifact is resolved
  // first because `keptDatasets` takes the record, not the id.
  route('GET', '/api/artifacts/:id/kept', ({ params, query, user }) =>
    keptDatasets(live, live.artifact(params.id), {
      undecided: query.get('undecided') === '1',
      reader: user,
    }),
  );

  // Three cases of `into` must stay apart: `{ "into": "notes" }` passes the name on, `{ "into":
  // null }` passes null on, and `{}` ends with 400 before `decideKept` runs.
  route('POST', '/api/artifacts/:id/kept/:name', ({ params, body, user }) => {
    // Null deletes the data, so a missing field must not count as null.
    const into = nullableText(body, 'into');
    if (into === undefined) throw new HttpError(400, 'Wohin damit? into fehlt.');
    return decideKept(live, params.id, params.name, { into, updated: text(body, 'updated') }, user);
  });
}

/** Triggers in the artifact's schema, and people's rules, both of which wake agents. */
function registerTriggers(route: Route, engine: Engine): void {
  // Creating and changing go through `rules`, pausing and removing through `live`, although all
  // four share the same paths.
  const { live, rules } = engine;

  route('POST', '/api/artifacts/:id/triggers', ({ params, body, user }) =>
    createRule(rules, params.id, fields(body), user),
  );

  route('PATCH', '/api/artifacts/:id/triggers/:name', ({ params, body, user }) =>
    updateRule(rules, params.id, params.name, fields(body), user),
  );

  // Shares its path with PATCH but touches only the pause: `{ "paused": true }` pauses the
  // trigger, and `{ "paused": false }` lets it run again. The other fields of a rule are changed
  // through PATCH.
  route('PUT', '/api/artifacts/:id/triggers/:name', ({ params, body }) =>
    setTriggerPaused(live, params.id, params.name, isTrue(body, 'paused'), optionalText(body, 'rule')),
  );

  route('DELETE', '/api/artifacts/:id/triggers/:name', ({ params }) =>
    removeTrigger(live, params.id, params.name),
  );
}

/** Rules that send notifications to the person who created them. */
function registerPushRules(route: Route, engine: Engine): void {
  const { rules } = engine;

  route('GET', '/api/artifacts/:id/push-rules', ({ params, user }) => pushStatesFor(rules, params.id, user));

  // Like the other two changes below, it answers with the same list that GET returns for this
  // user. Reading the list before the change would send back the old state, so the two lines
  // cannot be swapped.
  route('POST', '/api/artifacts/:id/push-rules', ({ params, body, user }) => {
    createPush(rules, params.id, fields(body), user);
    return pushStatesFor(rules, params.id, user);
  });

  route('PATCH', '/api/artifacts/:id/push-rules/:name', ({ params, body, user }) => {
    updatePush(rules, params.id, params.name, fields(body), user);
    return pushStatesFor(rules, params.id, user);
  });

  route('DELETE', '/api/artifacts/:id/push-rules/:name', ({ params, user }) => {
    removePush(rules, params.id, params.name, user);
    return pushStatesFor(rules, params.id, user);
  });
}

/** The webhook through which outside services write to a dataset. */
function registerWebhook(route: Route, engine: Engine, http: HttpContext): void {
  const { share } = engine;

  route('GET', '/api/artifacts/:id/hook', ({ params, req }) => artifactHookInfo(http, params.id, req));

  // Only the exact word 'append' selects appending. A missing or misspelt mode becomes 'set'
  // without an error, so `{ "mode": "add" }` configures 'set'.
  route('PUT', '/api/artifacts/:id/hook', ({ params, body, req, user }) => {
    const mode = field(body, 'mode') === 'append' ? 'append' : 'set';
    configureHook(share, params.id, { dataset: text(body, 'dataset'), mode }, user);
    return artifactHookInfo(http, params.id, req);
  });

  // The info is read after the rotation, so the answer describes the hook as it is from now on.
  route('POST', '/api/artifacts/:id/hook/rotate', ({ params, req, user }) => {
    rotateHook(share, params.id, user);
    return artifactHookInfo(http, params.id, req);
  });

  // Unlike the other two changes to the hook, this one answers with a plain confirmation instead
  // of the hook's info.
  route('DELETE', '/api/artifacts/:id/hook', ({ params, user }) => {
    removeHook(share, params.id, user);
    return { ok: true };
  });
}

/** Read-only links for people without an account. */
function registerLinks(route: Route, engine: Engine, http: HttpContext): void {
  const { share } = engine;

  route('GET', '/api/artifacts/:id/links', ({ params, req }) => artifactShareInfo(http, params.id, req));

  route('POST', '/api/artifacts/:id/links', ({ params, body, req, user }) => {
    // Checked before the body is read, so the answer is 409 whatever name or datasets were sent.
    // The reach is worked out from the request itself, so the same body can succeed when it
    // arrives another way.
    if (shareAddress(req).reach === 'unavailable') {
      throw new HttpError(
        409,
        'Nur-lesen-Links gehen nicht, solange Norvd unsichtbar ist — niemand erreichte die Adresse.',
      );
    }
    createLink(share, params.id, text(body, 'name', SHORTENED), user, textList(body, 'datasets'));
    return artifactShareInfo(http, params.id, req);
  });

  // Adds datasets to an existing link. A missing list counts as empty, entries that are not
  // strings are dropped without an error, and the Set removes duplicates while keeping the first
  // order: `["a", 3, "a", "b"]` becomes `["a", "b"]`.
  route('PATCH', '/api/artifacts/:id/links/:linkId', ({ params, body, req, user }) => {
    const names = (list(body, 'addDatasets') ?? []).filter((name) => typeof name === 'string');
    shareDatasets(share, params.id, params.linkId, [...new Set(names)], user);
    return artifactShareInfo(http, params.id, req);
  });

  // The links are read again only after the revocation, so the answer no longer describes the
  // state before it.
  route('DELETE', '/api/artifacts/:id/links/:linkId', ({ params, req, user }) => {
    revokeLink(share, params.id, params.linkId, user);
    return artifactShareInfo(http, params.id, req);
  });
}
