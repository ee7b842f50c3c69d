import { fields } from '@norv/shared/json';
import { INSTRUCTIONS_MAX, MESSAGE_MAX } from '@norv/shared/limits';
import type { Engine } from '#engine/index.ts';
import { readCeoApprovals, removeCeoGrant, updateCeoApprovals } from '#services/approval/ceo/index.ts';
import { readBudgetSettings, updateBudgetSettings } from '#services/budget/settings.ts';
import { updateCeoReads } from '#services/ceo/reading/permission.ts';
import { updateMacDownloads, updateMacFolder } from '#services/computers/mac-folders.ts';
import { readCardDisplay, updateCardDisplay } from '#services/people/card-display.ts';
import { ownerOnly } from '../access.ts';
import { assertTextFits, field, list, picked, text } from '../body.ts';
import { queryOf } from '../request.ts';
import type { Route } from '../router.ts';

/** Creating agents from proposals, each person's settings, and the owner's settings for everybody. */
export function register(route: Route, engine: Engine): void {
  registerNewAgents(route, engine);
  registerCardDisplay(route, engine);
  registerCeoPowers(route, engine);
  registerCostLimit(route, engine);
  registerMacFolders(route, engine);
}

/** Creates the first agent from a sentence, and others from cards. */
function registerNewAgents(route: Route, engine: Engine): void {
  route('POST', '/api/onboarding', ({ body, user }) => {
    ownerOnly(user);
    return engine.onboarding(text(body, 'text', MESSAGE_MAX));
  });

  route('POST', '/api/messages/:id/accept', ({ params, body, user }) => {
    const changes = fields(field(body, 'changes'));
    assertProposalFits(changes);
    return engine.acceptProposal(params.id, changes, user);
  });

  route('POST', '/api/messages/:id/accept-team', ({ params, body, user }) => {
    const { proposals, departments } = fields(body);
    list(body, 'proposals')?.forEach(assertProposalFits);
    return engine.acceptTeam(params.id, { proposals, departments }, user);
  });

  route('POST', '/api/messages/:id/dismiss', ({ params }) => engine.dismissProposal(params.id));
}

/** Checks the lengths before any agent is created, so that a refused card stays open and changes nothing. */
function assertProposalFits(proposal: unknown): void {
  assertTextFits(proposal, 'description', INSTRUCTIONS_MAX);
  assertTextFits(proposal, 'firstMessage', MESSAGE_MAX);
}

function registerCardDisplay(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/card-display', ({ user }) => readCardDisplay(store, user));

  route('PUT', '/api/card-display', ({ body, user }) => {
    const cardDisplay = updateCardDisplay(store, user, picked(body, 'default', 'agentId', 'density'));
    engine.emit({ type: 'cardDisplay.updated', cardDisplay, userId: user });
    return cardDisplay;
  });
}

/** A person's settings for the CEO: the approvals it may give, and the chats it may read. */
function registerCeoPowers(route: Route, engine: Engine): void {
  const { store, trust } = engine;

  route('GET', '/api/ceo-approvals', ({ user }) => readCeoApprovals(store, user));

  route('PUT', '/api/ceo-approvals', ({ body, user }) => {
    const ceoApprovals = updateCeoApprovals(store, user, picked(body, 'effects'));
    engine.emit({ type: 'ceoApprovals.updated', ceoApprovals, userId: user });
    return ceoApprovals;
  });

  route('DELETE', '/api/ceo-approvals/grants/:id', ({ params, user }) => {
    const ceoApprovals = removeCeoGrant(store, user, params.id);
    engine.emit({ type: 'ceoApprovals.updated', ceoApprovals, userId: user });
    return ceoApprovals;
  });

  route('POST', '/api/messages/:id/trust', ({ params, body, user }) =>
    trust.decide(params.id, field(body, 'decision') === 'accept' ? 'accept' : 'dismiss', user),
  );

  route('PUT', '/api/ceo-reads', ({ body, user }) => {
    const ceoReads = updateCeoReads(store, user, picked(body, 'agentId', 'on'));
    engine.emit({ type: 'ceoReads.updated', ceoReads, userId: user });
    return ceoReads;
  });
}

function registerCostLimit(route: Route, engine: Engine): void {
  const { store } = engine;

  // Older phone apps still ask for the former limit per task.
  route('GET', '/api/task-budget', () => ({ enabled: false }));

  route('GET', '/api/budget-settings', () => readBudgetSettings(store));

  route('PUT', '/api/budget-settings', ({ body, user }) => {
    ownerOnly(user);
    const budgets = updateBudgetSettings(store, picked(body, 'enabled', 'monthlyEur'));
    engine.emit({ type: 'budgets.updated', budgets });
    // The settings show the current costs next to the limit.
    engine.emit({ type: 'costs.updated', costs: store.costs(null) });
    return budgets;
  });
}

/** The owner's folders on the daemon's own Mac that agents may read. */
function registerMacFolders(route: Route, engine: Engine): void {
  const { store } = engine;

  route('GET', '/api/mac-downloads', ({ req, user }) => {
    ownerOnly(user);
    return engine.macDownloadsStatus(queryOf(req).get('probe') === '1');
  });

  route('PUT', '/api/mac-downloads', async ({ body, user }) => {
    ownerOnly(user);
    updateMacDownloads(store, picked(body, 'enabled'));
    const macDownloads = await engine.macDownloadsStatus(true);
    engine.emit({ type: 'macDownloads.updated', macDownloads });
    engine.emit({ type: 'macFolders.updated', macFolders: engine.macFoldersNow() });
    return macDownloads;
  });

  route('GET', '/api/mac-folders', ({ req, user }) => {
    ownerOnly(user);
    return engine.macFoldersStatus(queryOf(req).get('probe') === '1');
  });

  route('PUT', '/api/mac-folders', async ({ body, user }) => {
    ownerOnly(user);
    updateMacFolder(store, picked(body, 'id', 'enabled'));
    const macFolders = await engine.macFoldersStatus(true);
    engine.emit({ type: 'macFolders.updated', macFolders });
    if (field(body, 'id') === 'downloads') {
      engine.emit({ type: 'macDownloads.updated', macDownloads: engine.macDownloadsNow() });
    }
    return macFolders;
  });
}
