import { createHash } from "node:crypto";
import { accountServiceRoutes } from "./account-service/index.ts";
import { controlPlaneRoutes } from "./control-plane.ts";
import { operatorRoutes } from "./operator.ts";
import { pageRoutes } from "./pages/page.ts";
import { createPhoneOffers } from "./phone/offers.ts";
import { phoneRoutes } from "./phone/phone.ts";
import { providerSignInRoutes } from "./provider-sign-ins.ts";
import { printable, type Routes, serve } from "./server.ts";
import { createSessionTokens } from "./session-token.ts";
import { openStore } from "./store.ts";
import { allWell, type Switches } from "./switches.ts";
import { telegramRoutes } from "./telegram.ts";
import { updateFeedRoutes } from "./update-feed.ts";
import { usageOperatorRoutes } from "./usage-data.ts";
import { whatsAppRoutes } from "./whatsapp.ts";

export interface CloudOptions {
  /** 0 picks a free port. */
  readonly accountPort: number;
  readonly controlPlanePort: number;
  readonly dataFolder: string;
  readonly switches?: Partial<Switches>;
  readonly now?: () => number;
  readonly onMail?: (email: string, code: string) => void;
}

export interface Cloud {
  readonly accountUrl: string;
  readonly controlPlaneUrl: string;
  /** Where people do by hand what a mailbox, a phone and an operator would; tests do it below. */
  readonly operatorUrl: string;
  /** Makes the application use these services. */
  readonly applicationEnv: Readonly<Record<string, string>>;
  close(): Promise<void>;
}

export async function startCloud(options: CloudOptions): Promise<Cloud> {
  const { now = Date.now, onMail = () => {} } = options;
  const store = openStore(options.dataFolder);
  const tokens = createSessionTokens(store.state.signingKey, now);
  const switches: Switches = { ...allWell, ...options.switches };
  const offers = createPhoneOffers({ store, switches, now });
  const mail = (email: string, code: string) => onMail(printable(email), code);
  const key = createHash("sha256").update(store.state.signingKey).digest("hex").slice(0, 24);
  const onSwitched = () => {
    if (!switches.accountServiceSilent) account.dropHeldRequests();
    if (!switches.controlPlaneSilent) controlPlane.dropHeldRequests();
  };

  const account = await serve({
    port: options.accountPort,
    routes: behindKey(key, {
      ...accountServiceRoutes({ store, tokens, now, onMail: mail }, switches),
      ...providerSignInRoutes(),
      ...telegramRoutes,
      ...whatsAppRoutes(now),
      ...phoneRoutes({ store, offers, now }),
      ...updateFeedRoutes(),
      ...usageOperatorRoutes(store),
      ...operatorRoutes({ store, switches, now, onSwitched }),
      ...pageRoutes,
    }),
    isSilent: (path) => switches.accountServiceSilent && path.startsWith("/v1/"),
    isUnreachable: (path) => switches.accountServiceUnreachable && path.startsWith("/v1/"),
    afterRequest: store.save,
  });
  const controlPlane = await serve({
    port: options.controlPlanePort,
    routes: { ...controlPlaneRoutes({ store, tokens, switches, now }), ...offers.routes },
    isSilent: () => switches.controlPlaneSilent,
    afterRequest: store.save,
  });

  return {
    accountUrl: account.url,
    controlPlaneUrl: controlPlane.url,
    operatorUrl: `${account.url}/${key}/`,
    applicationEnv: {
      ZELK_CLERK_FRONTEND_API: account.url,
      ZELK_CONTROL_PLANE_URL: controlPlane.url,
      ORVANTA_CLAUDE_SIGN_IN_URL: `${account.url}/claude`,
      ORVANTA_CLAUDE_PLATFORM_URL: `${account.url}/claude`,
      ORVANTA_CLAUDE_CLIENT_ID: "orvanta",
      ORVANTA_CODEX_URL: `${account.url}/codex`,
      ORVANTA_CODEX_CLIENT_ID: "orvanta",
      ORVANTA_OPENROUTER_URL: `${account.url}/openrouter`,
      ORVANTA_TELEGRAM_API_URL: `${account.url}/telegram`,
      ORVANTA_WHATSAPP_URL: `${account.url}/whatsapp`,
    },
    close: async () => {
      await Promise.all([account.close(), controlPlane.close()]);
    },
  };
}

/**
 * The operator reads mailed codes and approves new HQs. Any account of this computer can ask here, and
 * any web page can send a form: only who knows the key finds the way.
 */
const behindKey = (key: string, routes: Routes): Routes =>
  Object.fromEntries(
    Object.entries(routes).map(([name, handler]) => [
      name.replace(/ \/(?=$|phone$|operator)/, ` /${key}/`),
      handler,
    ]),
  );
