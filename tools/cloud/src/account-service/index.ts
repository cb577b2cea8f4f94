import type { Routes } from "../server.ts";
import type { Switches } from "../switches.ts";
import { type AccountsDeps, createAccounts } from "./accounts.ts";
import { createBrowserSignIns } from "./browser-sign-in.ts";
import { sessionRoutes } from "./sessions.ts";
import { signInRoutes } from "./sign-in.ts";
import { signUpRoutes } from "./sign-up.ts";

/** The part of the hosted account service that the authentication SDK calls. */
export function accountServiceRoutes(deps: AccountsDeps, switches: Switches): Routes {
  const accounts = createAccounts(deps);
  const browserSignIns = createBrowserSignIns(deps.now);
  return {
    ...sessionRoutes(accounts),
    ...signInRoutes(accounts, browserSignIns, switches),
    ...signUpRoutes(accounts, switches),
    ...browserSignIns.routes,
  };
}
