/** Formats an amount for the text field, such as "1000" or "12,50". */
export function amountText(amount: number): string {
  return amount.toLocaleString('de-DE', {
    useGrouping: false,
    minimumFractionDigits: Number.isInteger(amount) ? 0 : 2,
    maximumFractionDigits: 2,
  });
}
