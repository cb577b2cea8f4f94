import type { GatewayManagementClient } from "./gateway-management-client.ts";
import { toldFailure } from "./told-failure.ts";

/** Asks the active HQ; a failure reaches the page as one finished sentence. */
export type HqCall = <T>(run: (hq: GatewayManagementClient) => Promise<T>) => Promise<T>;

export const createHqCall =
  (client: () => Promise<GatewayManagementClient>): HqCall =>
  async (run) => {
    try {
      return await run(await client());
    } catch (error) {
      throw toldFailure(error);
    }
  };
