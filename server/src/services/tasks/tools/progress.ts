/** The tools with which an agent reports its plan and its current activity. */

import { cut } from '@norv/shared/text';
import { schema } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { asText } from '#services/text.ts';
import type { RunContext } from '../state.ts';
import { emitStep, emitTask, masked } from '../status.ts';

/** A limit far above the one in the schema. The plan is part of every task event, so it must stay small. */
const PLAN_STEPS_MAX = 100;

/**
 * Each call replaces the whole plan with steps that are not done, so ticks from `report_step` are
 * lost when an agent sets its plan again.
 */
export function setPlanTool(engine: Pick<Engine, 'store' | 'emit' | 'tasks'>, run: RunContext): McpToolDef {
  return {
    name: 'set_plan',
    description:
      'Setzt deinen Plan für diesen Auftrag als Checkliste (2–6 kurze Schritte) — nur bei längeren Aufträgen, ab etwa vier Schritten. Der Nutzer sieht ihn in der Kontextleiste.',
    inputSchema: schema({ steps: { type: 'array', items: { type: 'string' }, minItems: 1, maxItems: 10 } }),
    handler: async ({ steps }) => {
      run.planned = true;
      // A single value becomes a plan of one step. The cut to PLAN_STEPS_MAX comes before empty
      // steps are dropped, so an empty one among the first 100 still uses up a place.
      const plan = (Array.isArray(steps) ? steps : [steps])
        .slice(0, PLAN_STEPS_MAX)
        .map((step) => ({ text: cut(masked(engine, run.taskId, asText(step)), 140), done: false }))
        .filter(({ text }) => text !== '');
      engine.store.writeTask(run.taskId, { plan });
      emitTask(engine, run.taskId);
      return 'Plan gespeichert.';
    },
  };
}

/**
 * Ticks steps by their position in the stored plan, and has no way to untick one.
 */
export function reportStepTool(
  engine: Pick<Engine, 'store' | 'emit' | 'tasks'>,
  { taskId }: RunContext,
): McpToolDef {
  return {
    name: 'report_step',
    description:
      'Meldet in einem Satz, woran du gerade arbeitest. Optional: Nummern (1-basiert) der Plan-Schritte, die jetzt erledigt sind.',
    inputSchema: schema({ text: { type: 'string' }, done: { type: 'array', items: { type: 'integer' } } }, [
      'text',
    ]),
    handler: async ({ text, done }) => {
      // Numbers sent as text count too. Anything else becomes NaN or a number without a step, and
      // ticks nothing.
      const numbers = new Set(Array.isArray(done) ? done.map((item) => Number(asText(item))) : []);
      // Without numbers the plan is undefined, not an empty list. With [1, 3], the first and third
      // steps become done, and the others keep their state.
      const plan =
        numbers.size === 0
          ? undefined
          : engine.store
              .taskPlan(taskId)
              .map((step, index) => ({ ...step, done: step.done || numbers.has(index + 1) }));
      engine.store.writeTask(taskId, { step: cut(masked(engine, taskId, asText(text)), 200), plan });
      emitStep(engine, taskId);
      return 'ok';
    },
  };
}
