import type { BridgeApi } from "../../shared/bridge-api.ts";
import { api as page } from "./api.ts";

/** For the start of the page, which still asks for it. */
export const api = (): BridgeApi => page;
