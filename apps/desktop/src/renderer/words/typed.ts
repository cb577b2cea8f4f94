/**
 * Digits, commas and colons as programs write them. Input methods type wide ones, and Arabic and
 * Persian keyboards their own.
 */
export const plainDigits = (text: string): string =>
  text
    .normalize("NFKC")
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf))
    .replace(/[٫،、]/g, ",");

/**
 * The number that was typed, with either decimal separator; NaN for anything else. A field of the
 * browser's own for numbers drops a comma where the system's language has a point, and counts up and
 * down under a wheel that is to scroll the page.
 */
export function typedNumber(text: string): number {
  const typed = plainDigits(text);
  return /^\s*\d+(?:[.,]\d{1,2})?\s*$/.test(typed) ? Number(typed.replace(",", ".")) : Number.NaN;
}

/** "20:30" for "20:30", "2030", "20.30" and "8:30 pm"; empty for what isn't a time. */
export function typedTime(text: string): string {
  const [, hours, minutes = "00", half] =
    /^\s*(\d{1,2})(?:\s*[:.,h]?\s*(\d{2}))?\s*(am|pm)?\s*$/i.exec(plainDigits(text)) ?? [];
  const typed = Number(hours);
  const isHour = half ? typed >= 1 && typed <= 12 : typed <= 23;
  if (!isHour || Number(minutes) > 59) return "";
  const hour = half ? (typed % 12) + (/pm/i.test(half) ? 12 : 0) : typed;
  return `${String(hour).padStart(2, "0")}:${minutes}`;
}
