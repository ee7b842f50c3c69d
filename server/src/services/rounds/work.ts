/** Work rounds: a round with a goal, whose lead goes on while nobody writes. */

import { truncate } from '@norv/shared/text';
import { inertLine } from '#prompts/result-block.ts';
import type { RoundsEngine } from './types.ts';

/** Why it is the lead's turn when nobody else is planned. */
export function driveReason({ store }: Pick<RoundsEngine, 'store'>, chatId: string): string {
  const goal = inertLine(truncate(store.groupWork(chatId).goal ?? '', 200));
  return `Arbeitsrunde mit dem Ziel „${goal}“ — keiner ist gerade dran. Ist das Ziel erreicht, schließ die Runde mit \`close_round\` ab. Sonst bring den nächsten Schritt in Gang: Kollegen per @ ansprechen, mit \`request_task\` um einen Auftrag bitten oder selbst einen anlegen.`;
}
