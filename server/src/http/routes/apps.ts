/*
 * Translates HTTP requests about apps into calls of the app services: listing and connecting apps,
 * signing in to their providers, and managing what is connected. The handlers hold little logic.
 * They take single fields out of an unchecked body, pass on the person who asks, and return what
 * the service gives. Access is decided in one of two ways: either the handler calls mustManage
 * before anything else, or it hands the person to a service that checks. A new route needs one of
 * the two, above all if its service function takes no person.
 */
import type { Engine } from '#engine/index.ts';
import { withLoginChanges } from '#services/announce.ts';
import { detectSignIn } from '#services/apps/connections/detect.ts';
import { changeEnv, claudeEntries, envOf } from '#services/apps/connections/local.ts';
import { connectionViewFor, listConnectionTools } from '#services/apps/connections/records.ts';
import { removeConnection } from '#services/apps/connections/removal.ts';
import { oauthDeviceCheck, oauthStart, signOutOauth } from '#services/apps/connections/sign-in.ts';
import { readMcpConfig } from '#services/apps/import/read.ts';
import type { NewConnection } from '#services/apps/index.ts';
import { redirectUriOf } from '#services/apps/oauth/index.ts';
import { syncAppRequests } from '#services/apps/requests/decide.ts';
import { changeTool } from '#services/apps/tools/change.ts';
import { checkConnection } from '#services/apps/tools/check.ts';
import { announceAppData } from '#services/live/sources/fetch.ts';
import { ownerOnly } from '../access/index.ts';
import { field, isTrue, objectOrNull, picked, text, textOrNull } from '../body.ts';
import type { Route } from '../router.ts';

/**
 * Applies to both routes that accept a pasted configuration. A longer text is refused with 413
 * before anything tries to parse it.
 */
const PASTED_CONFIG = { max: 100_000, status: 413, message: 'Zu lang.' };

/** Apps, which agents use on behalf of people. */
export function register(route: Route, engine: Engine): void {
  registerApps(route, engine);
  registerSignIns(route, engine);
  registerConnections(route, engine);
}

/** The catalogue of apps, and connecting a new one. */
function registerApps(route: Route, engine: Engine): void {
  const { apps, registry } = engine;

  // Each connection goes through a view made for this person, so the raw records never leave the
  // server here.
  route('GET', '/api/apps', ({ user }) => ({
    catalog: apps.catalog(user),
    connections: apps.connections(user).map((connection) => connectionViewFor(connection, user)),
  }));

  route('POST', '/api/apps/connections', ({ body, user }) => apps.create(newConnection(body), user));

  // The reader gets only the text, neither the apps nor the person, so the answer depends on
  // nothing but what was pasted.
  route('POST', '/api/apps/read-config', ({ body }) => ({
    templates: readMcpConfig(text(body, 'text', PASTED_CONFIG)),
  }));

  // Reads the tool servers from the settings of the owner's own desktop app, which the body contains.
  route('POST', '/api/apps/import/claude', ({ body, user }) => {
    // Has to stay first, so that other people are refused before their text is read.
    ownerOnly(user);
    return { entries: claudeEntries(apps, text(body, 'text', PASTED_CONFIG), field(body, 'resolved'), user) };
  });

  // The search also gets the person's own catalogue and connections, so two people can get
  // different answers to the same words. A missing q counts as an empty search.
  route('GET', '/api/apps/registry', ({ query, user }) =>
    registry.search(query.get('q') ?? '', {
      catalog: apps.catalog(user),
      connections: apps.connections(user),
    }),
  );

  route('POST', '/api/apps/detect', ({ body, user }) =>
    detectSignIn(apps, text(body, 'url'), undefined, user),
  );
}

/** Signing in to the provider of a connected app. */
function registerSignIns(route: Route, engine: Engine): void {
  const { apps } = engine;

  route('GET', '/api/apps/oauth/redirect', ({ query }) => ({
    redirectUri: redirectUriOf(query.get('base') ?? ''),
  }));

  route('POST', '/api/apps/connections/:id/oauth/start', ({ params, body, user }) => {
    // The checks in this function throw, so nothing after them runs for a person who may not
    // manage the connection.
    apps.mustManage(params.id, user);
    const options = { desktop: isTrue(body, 'desktop'), person: user };
    return oauthStart(apps, params.id, text(body, 'base'), options);
  });

  route('POST', '/api/apps/connections/:id/oauth/device', ({ params, user }) => {
    // The next call gets only the ID and can't know who asks. Without this line, anyone who knows
    // the ID could continue the sign-in. The same holds for signing out below.
    apps.mustManage(params.id, user);
    return oauthDeviceCheck(apps, params.id);
  });

  route('DELETE', '/api/apps/connections/:id/oauth', ({ params, user }) => {
    apps.mustManage(params.id, user);
    return signOutOauth(apps, params.id);
  });

  route('PUT', '/api/apps/connections/:id/oauth/client', ({ params, body, user }) => {
    apps.mustManage(params.id, user);
    // The whole body is the client here, while a new connection carries it in a field of its own.
    // Both go through the same helper and so end in the same shape.
    return apps.setOauthClient(params.id, oauthClient(body), user);
  });
}

/** The connected apps. Routes without a check of their own rely on the service's check of the connection's owner. */
function registerConnections(route: Route, engine: Engine): void {
  const { apps } = engine;

  // The order of the two fields matters. Only connectionFor gets the person, so its refusal has to
  // come before the tools are read by ID alone.
  route('GET', '/api/apps/connections/:id', ({ params, user }) => ({
    connection: connectionViewFor(apps.connectionFor(params.id, user), user),
    tools: listConnectionTools(apps, params.id),
  }));

  route('PATCH', '/api/apps/connections/:id', ({ params, body, user }) => {
    apps.mustManage(params.id, user);
    // Only these four fields can be changed here. Anything else in the body is dropped without an
    // error.
    return apps.change(params.id, picked(body, 'name', 'status', 'options', 'secrets'), user);
  });

  route('DELETE', '/api/apps/connections/:id', ({ params, user }) => {
    apps.mustManage(params.id, user);
    // The removal takes no person either, so it relies on the check in the line above.
    withLoginChanges(engine, () => removeConnection(apps, params.id));
    return { ok: true };
  });

  route('GET', '/api/apps/connections/:id/env', ({ params, user }) => ({
    env: envOf(apps, params.id, user),
  }));

  route('PUT', '/api/apps/connections/:id/env', ({ params, body, user }) => ({
    env: changeEnv(apps, params.id, field(body, 'env'), user),
  }));

  route('POST', '/api/apps/connections/:id/check', async ({ params, user }) => {
    apps.mustManage(params.id, user);
    // The check is awaited before the tools are listed, so the list already reflects what the
    // check has stored. Being spread first, the result of the check can't replace this list.
    return { ...(await checkConnection(apps, params.id)), tools: listConnectionTools(apps, params.id) };
  });

  route('PUT', '/api/apps/connections/:id/shared', ({ params, body, user }) => {
    // There is no mustManage here, because setShared gets the person itself. If it refuses, the
    // two steps after it don't run either.
    const connection = withLoginChanges(engine, () =>
      apps.setShared(params.id, isTrue(body, 'shared'), user),
    );
    // Sharing can settle open requests of agents that already have this connection, so their cards
    // are updated before the route answers.
    syncAppRequests(engine, params.id);
    announceAppData(engine.live);
    return connection;
  });

  // The ID is that of a tool, not of a connection, so mustManage can't be used with it. The
  // service gets the person instead.
  route('PATCH', '/api/apps/tools/:id', ({ params, body, user }) =>
    changeTool(apps, params.id, picked(body, 'rule', 'effect', 'status'), user),
  );
}

/**
 * Brings an unchecked body into the shape that the service expects. Fields typed as unknown are
 * passed on as they came, so their validation is still up to the service.
 */
function newConnection(body: unknown): NewConnection {
  // Anything but an object becomes null, and the && below keeps that null. The text 'abc'
  // therefore gives no client at all, not a client with empty fields.
  const client = objectOrNull(body, 'oauthClient');
  // Only the exact text 'oauth' selects that sign-in. 'OAuth', true or a missing field all give
  // 'token'.
  return {
    appId: textOrNull(body, 'appId'),
    name: field(body, 'name'),
    url: field(body, 'url'),
    options: field(body, 'options'),
    secrets: field(body, 'secrets'),
    authHeader: field(body, 'authHeader'),
    auth: field(body, 'auth') === 'oauth' ? 'oauth' : 'token',
    oauthClient: client && oauthClient(client),
    command: objectOrNull(body, 'command'),
  };
}

/**
 * Missing fields become null, so both keys are present in the result: { clientId: 'abc' } gives {
 * clientId: 'abc', clientSecret: null }. The types of the values are not checked here.
 */
function oauthClient(given: unknown): { clientId: unknown; clientSecret: unknown } {
  return { clientId: field(given, 'clientId') ?? null, clientSecret: field(given, 'clientSecret') ?? null };
}
