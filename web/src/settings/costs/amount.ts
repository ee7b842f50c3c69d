/** Longer texts are no amount that anybody types. */
const TEXT_MAX = 40;

/**
 * Reads an amount as Germans write it. The comma is the decimal sign, and points before groups of three digits separate
 * thousands: "1.000,50". Any other single point counts as a decimal sign too, as in "12.5". Returns null for other texts.
 */
export function parseAmount(text: string): number | null {
  const digits = text.replace(/[\s€]/g, '');
  if (digits.length > TEXT_MAX) return null;
  const hasThousands = /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/.test(digits);
  const plain = (hasThousands ? digits.replaceAll('.', '') : digits).replace(',', '.');
  return /^\d+\.?\d*$|^\.\d+$/.test(plain) ? Number(plain) : null;
}

/** "1000" or "12,50", as the field shows it for typing. */
export function amountText(amount: number): string {
  return amount.toLocaleString('de-DE', {
    useGrouping: false,
    minimumFractionDigits: Number.isInteger(amount) ? 0 : 2,
    maximumFractionDigits: 2,
  });
}
