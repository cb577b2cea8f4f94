import {
  createHashHistory,
  createRootRoute,
  createRoute,
  createRouter,
  lazyRouteComponent,
  Outlet,
  redirect,
} from "@tanstack/react-router";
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

const root = createRootRoute({ component: RootLayout, notFoundComponent: NotFound });
const underRoot = { getParentRoute: () => root };

const agents = createRoute({ ...underRoot, path: "/agents", component: Outlet });
const underAgents = { getParentRoute: () => agents };

const settings = createRoute({
  ...underRoot,
  path: "/settings",
  component: lazyRouteComponent(
    () => import("../../settings/settings-layout.tsx"),
    "SettingsLayout",
  ),
});
const underSettings = { getParentRoute: () => settings };

const routeTree = root.addChildren([
  createRoute({ ...underRoot, path: "/", beforeLoad: toChat }),
  createRoute({
    ...underRoot,
    path: "/account",
    component: lazyRouteComponent(() => import("../../account/account-route.tsx"), "AccountRoute"),
  }),
  agents.addChildren([
    createRoute({
      ...underAgents,
      path: "/",
      component: lazyRouteComponent(() => import("../../agents/list/agents.tsx"), "Agents"),
    }),
    createRoute({
      ...underAgents,
      path: "$id",
      validateSearch: checkAgentDetailSearch,
      component: lazyRouteComponent(
        () => import("../../agents/page/agent-detail.tsx"),
        "AgentDetail",
      ),
    }),
  ]),
  createRoute({ ...underRoot, path: "/chat", validateSearch: checkChatSearch, component: Chat }),
  createRoute({
    ...underRoot,
    path: "/deploy",
    component: lazyRouteComponent(() => import("../../deploy/deploy-wizard.tsx"), "DeployWizard"),
  }),
  createRoute({
    ...underRoot,
    path: "/needs-you",
    component: lazyRouteComponent(
      () => import("../../agents/inbox/needs-you-page.tsx"),
      "NeedsYouPage",
    ),
  }),
  createRoute({
    ...underRoot,
    path: "/office",
    component: lazyRouteComponent(() => import("../../office/office-page.tsx"), "OfficePage"),
  }),
  settings.addChildren([
    createRoute({
      ...underSettings,
      path: "/",
      component: lazyRouteComponent(
        () => import("../../settings/general/general-settings.tsx"),
        "GeneralSettings",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "agent-defaults",
      component: lazyRouteComponent(
        () => import("../../settings/defaults/agent-defaults-settings.tsx"),
        "AgentDefaultsSettings",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "ai-providers",
      component: lazyRouteComponent(
        () => import("../../settings/providers/ai-providers.tsx"),
        "AiProviders",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "browser",
      component: lazyRouteComponent(
        () => import("../../settings/browser/browser-settings-page.tsx"),
        "BrowserSettingsPage",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "chat",
      component: lazyRouteComponent(
        () => import("../../settings/chat/chat-settings.tsx"),
        "ChatSettings",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "connectors",
      component: lazyRouteComponent(
        () => import("../../settings/connectors/connectors-page.tsx"),
        "ConnectorsPage",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "devices",
      component: lazyRouteComponent(
        () => import("../../settings/devices/device-settings.tsx"),
        "DeviceSettings",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "plugins",
      component: lazyRouteComponent(
        () => import("../../settings/plugins/plugins-screen.tsx"),
        "PluginsScreen",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "messaging-apps/",
      component: lazyRouteComponent(
        () => import("../../settings/messaging/messaging-apps.tsx"),
        "MessagingApps",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "messaging-apps/$id",
      component: lazyRouteComponent(
        () => import("../../settings/messaging/detail/messaging-app-detail.tsx"),
        "MessagingAppDetail",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "messaging-apps/new-telegram",
      component: lazyRouteComponent(
        () => import("../../settings/messaging/wizards/new-telegram-wizard.tsx"),
        "NewTelegramWizard",
      ),
    }),
    createRoute({
      ...underSettings,
      path: "messaging-apps/new-whatsapp",
      component: lazyRouteComponent(
        () => import("../../settings/messaging/wizards/new-whatsapp-wizard.tsx"),
        "NewWhatsAppWizard",
      ),
    }),
  ]),
  createRoute({
    ...underRoot,
    path: "/under-the-hood",
    component: lazyRouteComponent(
      () => import("../../settings/under-the-hood/under-the-hood.tsx"),
      "UnderTheHood",
    ),
  }),
]);
