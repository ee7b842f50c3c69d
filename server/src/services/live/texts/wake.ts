/**
 * Returns the prompt of a wake-up for a live artifact. `occasion` contains the reason, with text from outside already
 * marked as data.
 */
export function wakeText(occasion: string, context: string): string {
  return `<wake_up kind="artifact">
${occasion}
Kümmere dich darum mit \`artifact_data\` bzw. \`artifact\`, soweit es zu deiner Rolle passt. Was du am Artefakt änderst, sieht der Nutzer sofort, falls er es offen hat.
Musst du ihm etwas sagen, schreib einen kurzen Satz; sonst antworte exakt: STILL
</wake_up>

${context}`;
}
