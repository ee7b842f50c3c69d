/**
 * Whether an activity does not continue the agent's name. Most do ("Ada liest Dateien"); a reason for waiting, such as
 * "Claude ist überlastet, neuer Versuch in 40 s", is a sentence of its own.
 */
export function isOwnSentence(activity: string): boolean {
  return /^\p{Lu}/u.test(activity);
}
