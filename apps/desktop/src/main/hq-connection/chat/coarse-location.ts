import type { ClientLocation } from "../../../shared/chat-commands.ts";
import { refreshTimeZone } from "../../../shared/time-zone.ts";

/** Where the user roughly is, from the system's settings; nothing is looked up or measured. */
export function readCoarseLocation(system: {
  getLocale(): string;
  getLocaleCountryCode(): string;
}): ClientLocation | undefined {
  try {
    refreshTimeZone(process.env);
    const { timeZone: timezone } = new Intl.DateTimeFormat().resolvedOptions();
    const locale = system.getLocale();
    const region = system.getLocaleCountryCode();
    if (!timezone || !locale) return undefined;
    return {
      timezone,
      utcOffsetMinutes: 0 - new Date().getTimezoneOffset(),
      locale,
      ...(region.length === 2 ? { region } : {}),
    };
  } catch {
    return undefined;
  }
}
