/** Runs the small model jobs that review results and replan missions. */

import { errorText } from '@norv/shared/errors';
import type { Fields } from '@norv/shared/json';
import type { Mission } from '@norv/shared/records/mission';
import { maskTexts } from '#base/masking.ts';
import { retryUntilStored } from '#db/outage.ts';
import { answerOf } from '#services/harness/order/helper-run.ts';
import { addExtraCost } from './rows.ts';
import type { MissionsEngine } from './state.ts';

interface CheapRun {
  prompt: string;
  system: string;
  jsonSchema: Record<string, unknown>;
  maxBudgetUsd: number;
}

/** Runs a helper run and adds its costs to the mission. Returns the answer, or null if there is no readable one. */
export async function cheapRun(
  { store, daemonOptions, harnessOrder }: Pick<MissionsEngine, 'store' | 'daemonOptions' | 'harnessOrder'>,
  { id, chatId }: Pick<Mission, 'id' | 'chatId'>,
  run: CheapRun,
): Promise<Fields | null> {
  try {
    const result = await harnessOrder.helperRun({ chatId, kind: 'short', tier: 'small', ...run });
    const usd = result.end?.usage?.usd ?? 0;
    if (usd > 0) await retryUntilStored(() => addExtraCost(store, id, usd * daemonOptions.usdEur));
    const mask = (text: string) => store.mask(store.redactSignature(text), store.maskUser({ chatId }));
    const answer = answerOf(result);
    return answer && (maskTexts(answer, mask) as Fields);
  } catch (error) {
    console.warn(`[norvd] Vorhaben: Modell-Lauf fehlgeschlagen: ${errorText(error)}`);
    return null;
  }
}
