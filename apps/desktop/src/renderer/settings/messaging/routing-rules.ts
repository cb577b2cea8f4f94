import type {
  MessagingAdapter,
  RoutingCondition,
  RoutingRule,
} from "../../../shared/integrations.ts";
import { commaList } from "../../words/comma-list.ts";

export const IDS_PLACEHOLDER = "123456789, 987654321";

/** Telegram knows people and groups by their numbers: a name, such as "@mira", would fit nobody. */
export function idFault(adapter: MessagingAdapter, ids: string): string | null {
  const odd = commaList(ids).find((id) => !/^-?\d+$/.test(id));
  return adapter === "telegram" && odd !== undefined
    ? `"${odd}" is not a Telegram ID. An ID is a number, such as 123456789.`
    : null;
}

export const buildCondition = (type: RoutingCondition["type"], ids = ""): RoutingCondition =>
  type === "default" ? { type } : { type, ids: commaList(ids) };

/** The one rule with which a wizard starts its channel. */
export const firstRule = (condition: RoutingCondition, agentId: string): RoutingRule => ({
  condition,
  agentId,
  allowList: [],
  denyList: [],
});

export function conditionLine(condition: RoutingCondition): string {
  switch (condition.type) {
    case "default":
      return "Everyone (default)";
    case "sender":
      return `Specific senders: ${condition.ids.join(", ")}`;
    case "group":
      return `Groups: ${condition.ids.join(", ")}`;
    // A newer HQ may know further ones, whatever they hold.
    default:
      return "Custom condition";
  }
}
