/** The dialog that `openNewRound` opens; stands once in the page. */
export function NewRoundDialogHost(): null {
  return null;
}
