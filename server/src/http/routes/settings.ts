/*
 * Reads and changes settings, some per person and some set by the owner for everybody. A change
 * runs in a fixed order: check the right, save through a service, send an event to the open pages,
 * then answer with the new state. As saving comes before sending, a refused value sends no event.
 * Events with a userId concern that person's pages, and those without one are not tied to a single
 * person. The public links are the exception, as their handlers leave everything after the check
 * to publicLinks.
 */
import { fields } from '@norv/shared/json';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { readCeoApprovals, removeCeoGrant, updateCeoApprovals } from '#services/approval/ceo/index.ts';
import { readBudgetSettings, updateBudgetSettings } from '#services/budget/settings.ts';
import { updateCeoReads } from '#services/ceo/reading/permission.ts';
import { updateMacDownloads, updateMacFolder } from '#services/computers/mac-folders.ts';
import { readCardDisplay, updateCardDisplay } from '#services/people/card-display.ts';
import { readViewSettings, updateViewSettings } from '#services/people/view-settings.ts';
import { ownerOnly } from '../access/index.ts';
import { field, picked } from '../body.ts';
import type { Route } from '../router.ts';

/** Each person's settings, and the owner's settings for everybody. */
export function register(route: Route, engine: Engine): void {
  registerCardDisplay(route, engine);
  registerView(route, engine);
  registerCeoPowers(route, engine);
  registerCostLimit(route, engine);
  registerMacFolders(route, engine);
  registerPublicLinks(route, engine);
}

function registerCardDisplay(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/card-display', ({ user }) => readCardDisplay(store, user));

  route('PUT', '/api/card-display', ({ body, user }) => {
    const cardDisplay = updateCardDisplay(store, user, picked(body, 'default', 'agentId', 'density'));
    // The userId keeps this from the pages of other people, whose own display has not changed.
    engine.emit({ type: 'cardDisplay.updated', cardDisplay, userId: user });
    return cardDisplay;
  });
}

function registerView(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/view-settings', ({ user }) => readViewSettings(store, user));

  route('PUT', '/api/view-settings', ({ body, user }) => {
    const view = updateViewSettings(store, user, picked(body, 'tasks', 'costs'));
    // Sends the complete view as saved, not just the fields of the request, so a page can replace
    // what it has.
    engine.emit({ type: 'view.updated', view, userId: user });
    return view;
  });
}

/** A person's settings for the CEO: the approvals it may give, and the chats it may read. */
function registerCeoPowers(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/ceo-approvals', ({ user }) => readCeoApprovals(store, user));

  route('PUT', '/api/ceo-approvals', ({ body, user }) => {
    const ceoApprovals = updateCeoApprovals(store, user, picked(body, 'effects'));
    engine.emit({ type: 'ceoApprovals.updated', ceoApprovals, userId: user });
    return ceoApprovals;
  });

  route('DELETE', '/api/ceo-approvals/grants/:id', ({ params, user }) => {
    const ceoApprovals = removeCeoGrant(store, user, params.id);
    // Same event as for a change of the effects, because grants and effects are parts of the same
    // settings.
    engine.emit({ type: 'ceoApprovals.updated', ceoApprovals, userId: user });
    return ceoApprovals;
  });

  route('PUT', '/api/ceo-reads', ({ body, user }) => {
    const ceoReads = updateCeoReads(store, user, picked(body, 'agentId', 'on'));
    engine.emit({ type: 'ceoReads.updated', ceoReads, userId: user });
    return ceoReads;
  });
}

/**
 * The limit holds for everybody: any person may read it, but only the owner may change it. Its
 * events therefore carry no userId.
 */
function registerCostLimit(route: Route, engine: Engine): void {
  const { store } = engine;

  // Older phone apps still ask for the former limit per task.
  route('GET', '/api/task-budget', () => ({ enabled: false }));

  // Refuses whatever the body says. The status 410 and the text tell users of older apps that the
  // setting has moved, where a 404 would look like a fault.
  route('PUT', '/api/task-budget', () => {
    throw new HttpError(
      410,
      'Gibt es nicht mehr — die Kostengrenze stellst du unter Einstellungen › Kosten ein',
    );
  });

  route('GET', '/api/budget-settings', () => readBudgetSettings(store));

  route('PUT', '/api/budget-settings', ({ body, user }) => {
    ownerOnly(user);
    // Throws if the values are not valid, for example an amount of 0. Then neither event is sent
    // and nothing is retried.
    const budgets = updateBudgetSettings(store, picked(body, 'enabled', 'monthlyEur'));
    engine.emit({ type: 'budgets.updated', budgets });
    // The settings show the current costs next to the limit.
    engine.emit({ type: 'costs.updated', costs: store.costs(null) });
    // Has to come after saving, so that whatever is waiting is tried again under the new limit,
    // not the old one.
    engine.waiting.retryNow();
    return budgets;
  });
}

/** The owner's folders on the daemon's own Mac that agents may read. */
function registerMacFolders(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/mac-downloads', ({ query, user }) => {
    ownerOnly(user);
    // Only the exact value '1' asks for a probe; a missing parameter or 'true' does not.
    return engine.macDownloadsStatus(query.get('probe') === '1');
  });

  route('PUT', '/api/mac-downloads', async ({ body, user }) => {
    ownerOnly(user);
    // Save first, then ask for the status with a probe, so that the answer and both events show
    // the new setting.
    updateMacDownloads(store, picked(body, 'enabled'));
    const macDownloads = await engine.macDownloadsStatus(true);
    engine.emit({ type: 'macDownloads.updated', macDownloads });
    // Downloads is also one of the Mac folders, so pages that use the current format must hear of
    // this change too. The state is taken without a second probe, as one has just run.
    engine.emit({ type: 'macFolders.updated', macFolders: engine.macFoldersNow() });
    return macDownloads;
  });

  route('GET', '/api/mac-folders', ({ query, user }) => {
    ownerOnly(user);
    return engine.macFoldersStatus(query.get('probe') === '1');
  });

  route('PUT', '/api/mac-folders', async ({ body, user }) => {
    ownerOnly(user);
    updateMacFolder(store, picked(body, 'id', 'enabled'));
    const macFolders = await engine.macFoldersStatus(true);
    engine.emit({ type: 'macFolders.updated', macFolders });
    // Pages with the older format know the downloads folder alone. Switching 'documents' sends
    // just macFolders.updated, while switching 'downloads' sends both events.
    if (field(body, 'id') === 'downloads') {
      engine.emit({ type: 'macDownloads.updated', macDownloads: engine.macDownloadsNow() });
    }
    return macFolders;
  });
}

/** Links with which a person can open a file from the internet for some minutes. */
function registerPublicLinks(route: Route, engine: Engine): void {
  const { publicLinks } = engine;

  // Everybody may ask for the status, but the service is told whether the owner is asking and can
  // fit its answer to that. The routes below, which change or try something, are for the owner
  // alone.
  route('GET', '/api/public-links', ({ user }) => publicLinks.status(isOwner(user)));

  route('PUT', '/api/public-links', ({ body, user }) => {
    ownerOnly(user);
    // Hands on the fields of the body without choosing among them, unlike the other settings here,
    // so it is up to publicLinks.update which ones count.
    return publicLinks.update(fields(body));
  });

  route('PUT', '/api/public-links/enabled', ({ body, user }) => {
    ownerOnly(user);
    return publicLinks.setEnabled(field(body, 'enabled'));
  });

  route('POST', '/api/public-links/test', ({ user }) => {
    ownerOnly(user);
    return publicLinks.test();
  });

  route('POST', '/api/public-links/purge', ({ user }) => {
    ownerOnly(user);
    return publicLinks.purge();
  });

  route('POST', '/api/public-links/discard-stale', ({ user }) => {
    ownerOnly(user);
    return publicLinks.discardStale();
  });
}
