import { isRecord } from "../../shared/records.ts";

/** Less may be between the clocks of the service's computers. */
const CLOCKS_DIFFER_MS = 1000;

/**
 * Each answer tells the authentication SDK who is signed in. One that was overtaken on its way knows
 * nothing of a sign-in that came after it, and would end that. Call this before the SDK's provider is
 * mounted.
 */
export function ignoreLateSdkAnswers(): void {
  let newest = 0;
  Object.assign(window, {
    __internal_onAfterResponse: async (_request: unknown, { payload }: { payload: unknown }) => {
      // A refusal tells it in its details.
      const places = isRecord(payload) ? [payload, payload.meta].filter(isRecord) : [];
      for (const place of places) {
        const updatedAt = isRecord(place.client) ? Number(place.client.updated_at) : 0;
        if (updatedAt < newest - CLOCKS_DIFFER_MS) delete place.client;
        else newest = Math.max(newest, updatedAt);
      }
    },
  });
}
