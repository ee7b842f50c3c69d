/** Maximum length of the text. Nobody types longer amounts. */
const TEXT_MAX = 40;

/**
 * Parses an amount in German notation, such as "1.000,50": with a decimal comma, and points before groups of three
 * digits. Any other single point counts as a decimal point, as in "12.5". Returns null for other texts.
 */
export function parseAmount(text: string): number | null {
  const digits = text.replace(/[\s€]/g, '');
  if (digits.length > TEXT_MAX) return null;
  const hasThousands = /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/.test(digits);
  const plain = (hasThousands ? digits.replaceAll('.', '') : digits).replace(',', '.');
  return /^\d+\.?\d*$|^\.\d+$/.test(plain) ? Number(plain) : null;
}

/** Formats an amount for the text field, such as "1000" or "12,50". */
export function amountText(amount: number): string {
  return amount.toLocaleString('de-DE', {
    useGrouping: false,
    minimumFractionDigits: Number.isInteger(amount) ? 0 : 2,
    maximumFractionDigits: 2,
  });
}
