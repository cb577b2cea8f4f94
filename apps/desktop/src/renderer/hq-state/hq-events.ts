import { isRecord, parseJson } from "../../shared/records.ts";
import { api } from "../lib/api.ts";

/**
 * Calls `onChange` for these events of the HQ, with what the event tells. An event is lost while
 * the stream is closed, so it is also called, with null, whenever the stream has opened.
 */
export function onHqChange(
  types: readonly string[],
  onChange: (told: Readonly<Record<string, unknown>> | null) => void,
): () => void {
  const stopEvents = api.onGatewayEvent((type, data) => {
    if (!types.includes(type)) return;
    const told = parseJson(data);
    onChange(isRecord(told) ? told : {});
  });
  const stopOpenings = api.onGatewayEventsOpened(() => onChange(null));
  return () => {
    stopEvents();
    stopOpenings();
  };
}
