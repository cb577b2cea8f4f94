import type { ConfiguredAgent } from "../../../shared/agents.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";

/** What the configuration tab gives each of its cards. */
export interface CardPlace {
  readonly agent: ConfiguredAgent;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export const saveFailure = (failure: unknown): string =>
  `Could not save. ${ipcErrorMessage(failure, "Try again.")}`;
