import type { RoutingRule } from "@orvanta/desktop/shared/integrations.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { invalid } from "../../failure.ts";
import { type Body, oneOf, text, texts } from "../../routes/fields.ts";

/** A rule may name an agent that is gone: the user sees it and decides. */
export function readRouting({ routing }: Body): RoutingRule[] {
  if (!Array.isArray(routing)) throw invalid('"routing" is a list.');
  return routing.map((rule: unknown) => {
    if (!isRecord(rule) || !isRecord(rule.condition)) {
      throw invalid('Every rule has a "condition".');
    }
    const type = oneOf(rule.condition, "type", ["sender", "group", "default"]);
    return {
      condition: type === "default" ? { type } : { type, ids: texts(rule.condition, "ids") },
      agentId: text(rule, "agentId"),
      allowList: texts(rule, "allowList"),
      denyList: texts(rule, "denyList"),
    };
  });
}
