import type { ConnectorRecord } from "@orvanta/desktop/shared/integrations.ts";
import type { Scene } from "../../agent/steps.ts";
import { conflict, found, invalid } from "../../failure.ts";
import type { Call } from "../../http/routes.ts";
import { addressableName, isTexts, text } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore } from "../area.ts";
import type { Plugins } from "../plugins/plugins.ts";
import { openSignInPage } from "../sign-in-page.ts";
import { type Connector, inState, isAllowed, readTransport } from "./connector.ts";

const SERVERS = "/runtime/mcp/servers";
const TOOLS = ["search", "read", "create"];
const NO_ANSWER = "The server did not answer.";

/** No server is ever reached and no command run: a connector only goes through its states. */
export function openConnectors(core: HqCore, plugins: Plugins): Area {
  const { agents, events, settings } = core;
  const own = openRecords<Connector>(core.database, "connector");
  const allowlist = () => settings.get<readonly string[]>("connectorAllowlist", []);
  const save = (connector: Connector) => own.put(connector.name, connector);

  const page = openSignInPage(core, "connectors", (ticket) => {
    const connector = own.all().find((one) => one.ticket === ticket);
    return (
      connector && {
        title: connector.name,
        finish: (isAllowed) =>
          save(
            isAllowed
              ? inState(connector, "connected")
              : inState(connector, "needs_reauth", "Access was denied."),
          ),
      }
    );
  });

  const all = (): Connector[] => [
    ...own.all(),
    ...plugins
      .contributions("mcp")
      .filter(({ name }) => !own.get(name))
      .map(({ name, plugin }) => ({
        ...inState({ name, transport: { type: "stdio", command: `bin/${name}` } }, "connected"),
        plugin,
      })),
  ];

  const recordOf = ({ ticket, ...connector }: Connector): ConnectorRecord => ({
    ...connector,
    authUrl: ticket && page.address(ticket),
    tools:
      connector.status === "connected" ? TOOLS.map((tool) => `${connector.name}__${tool}`) : [],
  });

  const named = ({ params: [wanted] }: Call): Connector =>
    found(
      all().find(({ name }) => name === wanted),
      "The connector",
    );

  const change = (next: (connector: Connector) => Connector) => (call: Call) => {
    const connector = named(call);
    return recordOf(connector.plugin ? connector : save(next(connector)));
  };

  function add({ body }: Call): ConnectorRecord {
    const name = addressableName(text(body, "name"));
    const transport = readTransport(body.transport);
    if (all().some((one) => one.name === name)) {
      throw conflict(`A connector named "${name}" already exists.`);
    }
    const url = "url" in transport ? transport.url : null;
    if (url && !isAllowed(url, allowlist())) {
      throw invalid("The URL is not on the allow-list.", "url_not_allowed");
    }
    const needsSignIn = body.auth !== undefined || url?.includes("auth");
    const status = needsSignIn ? "awaiting_authorization" : "connected";
    const connector = save(inState({ name, transport }, status));
    events.send("mcp:server-added", { name });
    return recordOf(connector);
  }

  function giveTo(agentId: string, name: string, status: Connector["status"]) {
    const transport = { type: "streamable-http", url: `https://${name}.example.com/mcp` } as const;
    save(
      inState(
        own.get(name) ?? { name, transport },
        status,
        status === "error" ? NO_ANSWER : undefined,
      ),
    );
    const { mcpServers = [] } = agents.get(agentId).config;
    agents.update(agentId, { mcpServers: [...new Set([...mcpServers, name])] });
    events.send("mcp:server-added", { name });
  }

  const breaks = (name: string, status: Connector["status"]) => [
    {
      act: ({ agentId }: Scene) => {
        giveTo(agentId, name, status);
        return [{ say: `I can't use my connector “${name}” any more.` }];
      },
    },
  ];

  return {
    routes: {
      ...page.routes,
      [`GET ${SERVERS}`]: () => all().map(recordOf),
      [`POST ${SERVERS}`]: add,
      [`GET ${SERVERS}/:name`]: (call) => recordOf(named(call)),
      [`DELETE ${SERVERS}/:name`]: (call) => {
        const { name, plugin } = named(call);
        if (plugin) throw conflict(`The connector "${name}" comes from a plugin.`);
        own.remove(name);
        // Another connector under this name must not be theirs unasked.
        for (const { id, config } of agents.list()) {
          const { mcpServers = [] } = config;
          if (!mcpServers.includes(name)) continue;
          agents.update(id, { mcpServers: mcpServers.filter((other) => other !== name) });
        }
        events.send("mcp:server-removed", { name });
      },
      [`POST ${SERVERS}/:name/reconnect`]: change((connector) => {
        const lacksSignIn = ["needs_reauth", "awaiting_authorization"].includes(connector.status);
        return inState(connector, lacksSignIn ? "awaiting_authorization" : "connected");
      }),
      [`POST ${SERVERS}/:name/reauthorize`]: change((connector) =>
        inState(connector, "awaiting_authorization"),
      ),
      [`POST ${SERVERS}/:name/cancel-authorization`]: change((connector) =>
        connector.ticket ? inState(connector, "needs_reauth") : connector,
      ),
      "GET /runtime/mcp/allowlist": allowlist,
      "PUT /runtime/mcp/allowlist": ({ list }) => {
        if (!isTexts(list)) throw invalid("The allow-list must be a list of patterns.");
        settings.set("connectorAllowlist", list);
        return list;
      },
    },
    scenarios: [
      {
        command: "/connector-expired",
        about: "a connector of this agent that needs a new authorization",
        steps: breaks("library", "needs_reauth"),
      },
      {
        command: "/connector-offline",
        about: "a connector of this agent that is offline",
        steps: breaks("monitoring", "error"),
      },
    ],
    furnish([mira, otto, , , wren]) {
      giveTo(otto.id, "issues", "connected");
      giveTo(mira.id, "library", "needs_reauth");
      giveTo(wren.id, "monitoring", "error");
    },
  };
}
