import {
  type ChannelRecord,
  MESSAGING_ADAPTERS,
  type RoutingRule,
} from "@orvanta/desktop/shared/integrations.ts";
import { conflict, found, notFound } from "../../failure.ts";
import { addressableName, oneOf, text, texts } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore } from "../area.ts";
import { readRouting } from "./routing.ts";

interface Channel {
  readonly record: ChannelRecord;
  /** Listed, not found by their beginning: "channel:a:" also begins those of the channel "a:b". */
  readonly credentials: readonly string[];
}

/** The channels are kept and changed, but no messaging app is reached. */
export function openChannels({ database, credentials }: HqCore): Area {
  const channels = openRecords<Channel>(database, "channel");

  const get = (name: string): Channel => found(channels.get(name), "The channel");

  function register(fields: Omit<ChannelRecord, "registeredAt">, pairingId?: string) {
    const { name } = fields;
    if (channels.get(name)) throw conflict(`The channel "${name}" already exists.`);
    const record = { ...fields, registeredAt: new Date().toISOString() };
    const own = pairingId ? takeOverPairing(pairingId, name) : [`channel:${name}:token`];
    return channels.put(name, { record, credentials: own }).record;
  }

  function takeOverPairing(pairingId: string, channel: string): string[] {
    const prefix = `whatsapp-auth:${pairingId}:`;
    const stored = credentials.names().filter((name) => name.startsWith(prefix));
    if (stored.length === 0) throw notFound("The WhatsApp pairing");
    return stored.map((name) => {
      const moved = `channel:${channel}:whatsapp-auth:${name.slice(prefix.length)}`;
      credentials.rename(name, moved);
      return moved;
    });
  }

  return {
    routes: {
      "GET /channels": () => channels.all().map(({ record }) => record),
      "GET /channels/:name": ({ params: [name] }) => get(name).record,
      "POST /channels": ({ body }) => {
        const fields = {
          name: addressableName(text(body, "name")),
          adapter: oneOf(body, "adapter", MESSAGING_ADAPTERS),
          globalDenyList: texts(body, "globalDenyList"),
          routing: readRouting(body),
        };
        const pairingId = "whatsappPairingId" in body ? text(body, "whatsappPairingId") : undefined;
        return database.transaction(() => register(fields, pairingId));
      },
      "PUT /channels/:name": ({ params: [name], body }) => {
        const channel = get(name);
        const record = {
          ...channel.record,
          ...("globalDenyList" in body && { globalDenyList: texts(body, "globalDenyList") }),
          ...("routing" in body && { routing: readRouting(body) }),
        };
        return channels.put(name, { ...channel, record }).record;
      },
      "DELETE /channels/:name": ({ params: [name] }) =>
        database.transaction(() => {
          for (const credential of get(name).credentials) credentials.remove(credential);
          channels.remove(name);
        }),
    },

    furnish([mira, otto, juno, , wren]) {
      const samples: Omit<ChannelRecord, "registeredAt">[] = [
        {
          name: "Crew bot",
          adapter: "telegram",
          globalDenyList: ["555000111"],
          routing: [
            rule({ type: "sender", ids: ["123456789"] }, mira.id),
            { ...rule({ type: "group", ids: ["-100200300"] }, otto.id), denyList: ["444555666"] },
            rule({ type: "group", ids: ["-100400500"] }, wren.id),
          ],
        },
        {
          name: "Front desk",
          adapter: "whatsapp",
          globalDenyList: [],
          routing: [rule({ type: "default" }, juno.id)],
        },
      ];
      for (const sample of samples) if (!channels.get(sample.name)) register(sample);
    },
  };
}

function rule(condition: RoutingRule["condition"], agentId: string): RoutingRule {
  return { condition, agentId, allowList: [], denyList: [] };
}
