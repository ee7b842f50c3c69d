/** Cards with which an agent asks for a level, an app or a folder on its person's own computer. */

import { accessNeed, invalidDir } from '@norv/shared/computer-use/access';
import {
  AUTONOMY_LABEL,
  type ComputerUseAutonomy,
  type ComputerUseLevel,
  type ComputerUseSettings,
  SELECTABLE_LEVELS,
} from '@norv/shared/computer-use/settings';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import { COMPUTER_USE_PREFIX } from '#services/approval/policy/computer-use.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { needText } from '#services/computer-use/need-text.ts';
import type { RunContext, TaskAccess } from '../state.ts';
import type { AccessAnswer, AccessNeed } from '../types.ts';

/** The prefix of an access card's grant key. `<kind>:<value>` follows. */
const ACCESS_KEY = 'access|';

export function isAccessKey(key: string | undefined): boolean {
  return key?.startsWith(ACCESS_KEY) ?? false;
}

/**
 * Asks the person for access to a level, an app or a folder on their own computer, unless the agent already has it.
 * `tool` is the name of the computer-use tool without its prefix.
 */
export async function accessRequest(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  run: RunContext,
  need: AccessNeed,
  tool: string,
  signal: AbortSignal,
): Promise<AccessAnswer> {
  const agent = store.agent(run.agentId);
  if (!agent || (need.kind === 'dir' && invalidDir(need.value))) return false;
  const access = tasks.computerAccess(agent, run.taskId);
  const input = { level: {}, app: { app: need.value }, dir: { cwd: need.value } }[need.kind];
  // Scripts also work in folders, but only the arguments of the shell tool can be checked for a folder.
  if (!accessNeed(need.kind === 'dir' ? 'shell' : tool, input, access)) return true;

  const result = await tasks.check(run, COMPUTER_USE_PREFIX + tool, {}, signal, {
    classification: accessCard(agent.name, need, tool, access.autonomy),
    rule: 'default',
    fresh: true,
  });
  if (result.behavior === 'allow') return true;
  return result.instead ? { instead: result.message } : false;
}

/**
 * Applies an approved access card. Call outside any transaction, because `always` may write and commit the agent's
 * file.
 */
export function applyAccess(
  engine: Pick<Engine, 'store' | 'tasks' | 'setComputerUse'>,
  agent: Agent,
  taskId: string | null,
  key: string,
  scope: 'task' | 'always',
): void {
  const { store, tasks } = engine;
  const need = needOfKey(key);
  if (!need) return;
  if (scope === 'always') {
    const person = store.taskOwner(taskId);
    const note = `${agent.name}: ${needText(need)} freigegeben (Anfrage-Karte)`;
    engine.setComputerUse(agent.id, person, settingsChange(store.computerUseFor(agent, person), need), note);
  } else if (taskId) {
    const isOff = store.computerUseFor(agent, store.taskOwner(taskId)).level === 'off';
    const known = tasks.state.taskAccess.get(taskId);
    const extra: TaskAccess =
      known && (known.whileOff || !isOff) ? known : { apps: new Set(), dirs: new Set(), whileOff: isOff };
    if (need.kind === 'level') extra.level = higherLevel(extra.level ?? 'off', need.value);
    else extra[need.kind === 'app' ? 'apps' : 'dirs'].add(need.value);
    tasks.state.taskAccess.set(taskId, extra);
  }
}

function needOfKey(key: string): AccessNeed | null {
  const [, kind, value = ''] = /^access\|(level|app|dir):(.+)$/s.exec(key) ?? [];
  if (kind === 'app' || kind === 'dir') return { kind, value };
  const level = SELECTABLE_LEVELS.find((known) => known === value);
  return level ? { kind: 'level', value: level } : null;
}

function settingsChange(
  { level, apps, dirs }: ComputerUseSettings,
  need: AccessNeed,
): Record<string, unknown> {
  switch (need.kind) {
    case 'level':
      return { computerUse: higherLevel(level, need.value) };
    case 'app':
      return { computerUseApps: [...new Set([...apps, need.value])] };
    case 'dir':
      return { computerUseDirs: [...new Set([...dirs, need.value])] };
  }
}

/**
 * Returns the higher of the two levels. A card may be approved days later and must not lower a level raised meanwhile.
 */
function higherLevel(current: ComputerUseLevel, wanted: string): ComputerUseLevel {
  return SELECTABLE_LEVELS.findLast((level) => level === current || level === wanted) ?? current;
}

function accessCard(
  name: string,
  need: AccessNeed,
  tool: string,
  autonomy: ComputerUseAutonomy,
): Classification {
  const what = needText(need);
  const titles = {
    level: `${theAgent(name, 'start')} braucht ${what}`,
    app: `${theAgent(name, 'start')} möchte ${what} bedienen`,
    dir: `${theAgent(name, 'start')} möchte in ${need.value} arbeiten`,
  };
  const text = `Für: ${tool}. ${consequence(name, autonomy)} „Für diese Hintergrundarbeit“ gilt bis zu ihrem Ende, „Immer“ trägt es im Profil unter „Mein Rechner“ ein.`;
  return {
    effect: 'internal',
    title: titles[need.kind],
    risk: `Gibt ${theAgent(name, 'dative')} Zugriff auf ${need.kind === 'dir' ? `den Ordner ${need.value}` : what}.`,
    preview: { kind: 'text', text },
    alwaysAsk: `${theAgent(name, 'start')} fragt nach Zugriff auf deinem Rechner.`,
    grant: { key: `${ACCESS_KEY}${need.kind}:${need.value}`, label: what, scopes: ['task', 'always'] },
  };
}

/** The sentence about the actions that need no further card once access is granted. */
function consequence(name: string, autonomy: ComputerUseAutonomy): string {
  const lead = `${theAgent(name, 'start')} ist „${AUTONOMY_LABEL[autonomy]}“: danach laufen`;
  switch (autonomy) {
    case 'careful':
      return `Danach bedient ${theAgent(name)} die freigegebenen Apps (klicken, tippen, Knöpfe) ohne Karte; Shell, Skripte, Terminal sowie Senden, Löschen, Kaufen fragen weiter einzeln.`;
    case 'independent':
      return `${lead} Shell (in der Sandbox) und Zwischenablage ohne weitere Rückfrage; Senden, Löschen, Kaufen, Skripte und Terminal fragen weiter.`;
    case 'autopilot':
      return `${lead} Shell (in der Sandbox) und Zwischenablage ohne weitere Rückfrage; Löschen, Kaufen, Skripte und Terminal fragen weiter.`;
  }
}
