/** The approvals that a person delegates to the CEO: all approvals with an effect, or grants for one mail domain or one tool. */

import { fields, textOf } from '@norv/shared/json';
import {
  CEO_APPROVAL_EFFECTS,
  type CeoApprovalEffect,
  type CeoApprovalsState,
  type CeoGrant,
  type Effect,
} from '@norv/shared/records/approval';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { id, now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { readPersonal, writePersonal } from '#services/people/personal-settings.ts';
import { displayText } from '../policy/text.ts';

const KEY = 'approvals:ceo';

/** Reads a person's setting. Nothing is delegated by default, and invalid entries are ignored. */
export function readCeoApprovals(store: Store, person = OWNER_ID): CeoApprovalsState {
  const { effects, grants } = readPersonal(store, KEY, person);
  return {
    effects: Array.isArray(effects) ? [...new Set(effects.filter(isCeoEffect))] : [],
    grants: Array.isArray(grants) ? grants.flatMap(readGrant) : [],
  };
}

/** Whether approvals with this effect can be delegated to the CEO at all. */
export function isCeoEffect(effect: unknown): effect is CeoApprovalEffect {
  return CEO_APPROVAL_EFFECTS.some((known) => known === effect);
}

function readGrant(stored: unknown): CeoGrant[] {
  const grant = fields(stored);
  const { id: grantId, effect, agentId, created } = grant;
  const target = cleanTarget(grant.target);
  if (typeof grantId !== 'string' || !isCeoEffect(effect) || target === '') return [];
  return [
    {
      id: grantId,
      effect,
      target,
      ...(typeof agentId === 'string' && agentId && { agentId }),
      created: textOf(created),
    },
  ];
}

/** Normalises a grant's target. Callers must reject an empty result, because it would match everything. */
function cleanTarget(target: unknown): string {
  return typeof target === 'string' ? target.trim().toLowerCase() : '';
}

/** Sets the effects that the CEO decides. The grants stay unchanged. */
export function updateCeoApprovals(
  store: Store,
  person: string,
  { effects }: { effects?: unknown },
): CeoApprovalsState {
  if (!Array.isArray(effects)) throw new HttpError(400, 'effects muss eine Liste sein');
  const unknown = effects.findIndex((effect) => !isCeoEffect(effect));
  if (unknown >= 0) {
    const value = cut(displayText(effects[unknown]), 40);
    throw new HttpError(
      400,
      `Der CEO entscheidet nur ${CEO_APPROVAL_EFFECTS.join(', ')} — nicht „${value}“.`,
    );
  }
  const state = { ...readCeoApprovals(store, person), effects: [...new Set(effects.filter(isCeoEffect))] };
  save(store, person, state, 'settings', null, { effects: state.effects });
  return state;
}

/** Adds a grant, or returns the existing one if it is the same. */
export function addCeoGrant(
  store: Store,
  person: string,
  { effect, target: wanted, agentId }: { effect: Effect; target: string; agentId?: string },
): CeoGrant {
  const target = cleanTarget(wanted);
  if (!isCeoEffect(effect) || target === '') {
    throw new HttpError(400, 'Eine Vollmacht braucht Wirkung und Ziel.');
  }
  const state = readCeoApprovals(store, person);
  const same = state.grants.find(
    (grant) =>
      grant.effect === effect && grant.target === target && (grant.agentId ?? '') === (agentId ?? ''),
  );
  if (same) return same;
  const grant: CeoGrant = { id: id('cgr'), effect, target, ...(agentId && { agentId }), created: now() };
  save(store, person, { ...state, grants: [...state.grants, grant] }, 'grant', grant.id, {
    effect,
    target,
    agentId: agentId || null,
  });
  return grant;
}

export function removeCeoGrant(store: Store, person: string, grantId: string): CeoApprovalsState {
  const state = readCeoApprovals(store, person);
  const grants = state.grants.filter((grant) => grant.id !== grantId);
  if (grants.length === state.grants.length) throw new HttpError(404, 'Vollmacht nicht gefunden');
  const rest = { ...state, grants };
  save(store, person, rest, 'grant_removed', grantId, {});
  return rest;
}

function save(
  store: Store,
  userId: string,
  state: CeoApprovalsState,
  action: 'settings' | 'grant' | 'grant_removed',
  object: string | null,
  data: object,
): void {
  store.transaction(() => {
    writePersonal(store, KEY, userId, state);
    store.audit('human', `approvals.ceo.${action}`, object, { userId, ...data });
  });
}
