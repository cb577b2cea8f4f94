import { type CloudRequest, type Handler, json, type Routes, refuse } from "./server.ts";
import type { Store, User } from "./store.ts";
import type { Switches } from "./switches.ts";

const keptBatches = 200;

export interface UsageBatch {
  readonly email: string;
  readonly platform: unknown;
  readonly channel: unknown;
  readonly app_version: unknown;
  readonly events: readonly {
    readonly event: string;
    readonly timestamp: string;
    readonly properties?: Readonly<Record<string, unknown>>;
  }[];
}

export interface Usage {
  /** Oldest first. */
  batches: UsageBatch[];
  flags: Readonly<Record<string, unknown>>;
}

/**
 * Usage events, feature flags and the account's preference. Events are kept whatever the preference
 * says, so that a client that doesn't heed it is found out.
 */
export function usageDataRoutes(deps: {
  readonly store: Store;
  readonly switches: Switches;
  readonly forUser: (work: (user: User, request: CloudRequest) => object) => Handler;
}): Routes {
  const { forUser } = deps;
  const usage = usageIn(deps.store);
  const failWhenSwitched = () => {
    if (deps.switches.usagePreferenceFails) throw refuse(503, "unavailable");
  };

  return {
    "POST /v1/events": forUser(({ email }, { fields }) => {
      const { platform, channel, app_version, events } = fields;
      if (!Array.isArray(events)) throw refuse(400, "invalid_request");
      const batch = { email, platform, channel, app_version, events };
      usage.batches = [...usage.batches, batch].slice(-keptBatches);
      return {};
    }),
    "GET /v1/flags": forUser(() => ({ flags: usage.flags })),
    "GET /v1/analytics": forUser((user) => {
      failWhenSwitched();
      return { enabled: user.usageData, available: true };
    }),
    "PUT /v1/analytics": forUser((user, request) => {
      failWhenSwitched();
      user.usageData = request.fields.enabled === true;
      return { enabled: user.usageData };
    }),
  };
}

export function usageOperatorRoutes(store: Store): Routes {
  const usage = usageIn(store);
  return {
    "GET /operator/usage": () => json(usage),
    "PUT /operator/flags": ({ fields }) => {
      usage.flags = fields;
      return json(usage.flags);
    },
  };
}

function usageIn({ state }: Store): Usage {
  state.usage ??= { batches: [], flags: {} };
  return state.usage;
}
