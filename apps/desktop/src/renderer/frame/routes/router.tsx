import {
  createHashHistory,
  createRootRoute,
  createRoute,
  createRouter,
  lazyRouteComponent,
  Outlet,
  redirect,
} from "@tanstack/react-router";
import type { ReactNode } from "react";
import { Chat } from "../../chat/chat.tsx";
import { RootLayout } from "../root-layout.tsx";
import { NotFound } from "./not-found.tsx";
import { RouteError } from "./route-error.tsx";
import { checkAgentDetailSearch, checkChatSearch } from "./route-search.ts";

export type AppRouter = ReturnType<typeof createAppRouter>;

declare module "@tanstack/react-router" {
  interface Register {
    router: AppRouter;
  }
  interface HistoryState {
    /** The connector whose sign-in the page of connectors is to show at once. */
    authorizeConnector?: string;
  }
}

/** The page comes from a private scheme, so every navigation stays in the address's fragment. */
export function createAppRouter(history = createHashHistory()) {
  return createRouter({ routeTree, history, defaultErrorComponent: RouteError });
}

const toChat = () => {
  throw redirect({ to: "/chat", search: { agentId: "" } });
};

type Load = () => Promise<() => ReactNode>;

/** A screen whose code is loaded when it is first opened. */
const late = (load: Load) => lazyRouteComponent(async () => ({ default: await load() }));

const root = createRootRoute({ component: RootLayout, notFoundComponent: NotFound });
const underRoot = { getParentRoute: () => root };
const page = <const Path extends string>(path: Path, load: Load) =>
  createRoute({ ...underRoot, path, component: late(load) });

// Made within the tree, one of these would lose its type, and links to no screen would pass.
const start = createRoute({ ...underRoot, path: "/", beforeLoad: toChat });
const chat = createRoute({
  ...underRoot,
  path: "/chat",
  validateSearch: checkChatSearch,
  component: Chat,
});

const agents = createRoute({ ...underRoot, path: "/agents", component: Outlet });
const underAgents = { getParentRoute: () => agents };
const agentList = createRoute({
  ...underAgents,
  path: "/",
  component: late(async () => (await import("../../agents/list/agents.tsx")).Agents),
});
const agentDetail = createRoute({
  ...underAgents,
  path: "$id",
  validateSearch: checkAgentDetailSearch,
  component: late(async () => (await import("../../agents/page/agent-detail.tsx")).AgentDetail),
});

const settings = page(
  "/settings",
  async () => (await import("../../settings/settings-layout.tsx")).SettingsLayout,
);
const settingsPage = <const Path extends string>(path: Path, load: Load) =>
  createRoute({ getParentRoute: () => settings, path, component: late(load) });

const routeTree = root.addChildren([
  start,
  chat,
  page("/account", async () => (await import("../../account/account-route.tsx")).AccountRoute),
  agents.addChildren([agentList, agentDetail]),
  page("/deploy", async () => (await import("../../deploy/deploy-wizard.tsx")).DeployWizard),
  page(
    "/needs-you",
    async () => (await import("../../agents/inbox/needs-you-page.tsx")).NeedsYouPage,
  ),
  page("/office", async () => (await import("../../office/office-page.tsx")).OfficePage),
  settings.addChildren([
    settingsPage(
      "/",
      async () => (await import("../../settings/general/general-settings.tsx")).GeneralSettings,
    ),
    settingsPage(
      "agent-defaults",
      async () =>
        (await import("../../settings/defaults/agent-defaults-settings.tsx")).AgentDefaultsSettings,
    ),
    settingsPage(
      "ai-providers",
      async () => (await import("../../settings/providers/ai-providers.tsx")).AiProviders,
    ),
    settingsPage(
      "browser",
      async () =>
        (await import("../../settings/browser/browser-settings-page.tsx")).BrowserSettingsPage,
    ),
    settingsPage(
      "chat",
      async () => (await import("../../settings/chat/chat-settings.tsx")).ChatSettings,
    ),
    settingsPage(
      "connectors",
      async () => (await import("../../settings/connectors/connectors-page.tsx")).ConnectorsPage,
    ),
    settingsPage(
      "devices",
      async () => (await import("../../settings/devices/device-settings.tsx")).DeviceSettings,
    ),
    settingsPage(
      "plugins",
      async () => (await import("../../settings/plugins/plugins-screen.tsx")).PluginsScreen,
    ),
    settingsPage(
      "messaging-apps/",
      async () => (await import("../../settings/messaging/messaging-apps.tsx")).MessagingApps,
    ),
    settingsPage(
      "messaging-apps/$id",
      async () =>
        (await import("../../settings/messaging/detail/messaging-app-detail.tsx"))
          .MessagingAppDetail,
    ),
    settingsPage(
      "messaging-apps/new-telegram",
      async () =>
        (await import("../../settings/messaging/wizards/new-telegram-wizard.tsx"))
          .NewTelegramWizard,
    ),
    settingsPage(
      "messaging-apps/new-whatsapp",
      async () =>
        (await import("../../settings/messaging/wizards/new-whatsapp-wizard.tsx"))
          .NewWhatsAppWizard,
    ),
  ]),
  page(
    "/under-the-hood",
    async () => (await import("../../settings/under-the-hood/under-the-hood.tsx")).UnderTheHood,
  ),
]);
