import type { RoutingRule } from "../../../../desktop/src/shared/integrations.ts";
import { isRecord } from "../../../../desktop/src/shared/records.ts";
import { Failure } from "../../failure.ts";
import { oneOf, text } from "../../routes/fields.ts";

type Body = Readonly<Record<string, unknown>>;

/** A rule may name an agent that is gone: the user sees it and decides. */
export function readRouting({ routing }: Body): RoutingRule[] {
  if (!Array.isArray(routing)) throw new Failure("validation_failed", '"routing" is a list.');
  return routing.map((rule: unknown) => {
    if (!isRecord(rule) || !isRecord(rule.condition)) {
      throw new Failure("validation_failed", 'Every rule has a "condition".');
    }
    const type = oneOf(rule.condition, "type", ["sender", "group", "default"]);
    return {
      condition: type === "default" ? { type } : { type, ids: readIds(rule.condition, "ids") },
      agentId: text(rule, "agentId"),
      allowList: readIds(rule, "allowList"),
      denyList: readIds(rule, "denyList"),
    };
  });
}

export function readIds(body: Body, name: string): string[] {
  const ids = body[name];
  if (Array.isArray(ids) && ids.every((id) => typeof id === "string")) return ids;
  throw new Failure("validation_failed", `"${name}" is a list of texts.`);
}
