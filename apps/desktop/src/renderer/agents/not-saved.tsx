import { useHasDraft } from "../drafts/drafts.ts";
import { Badge } from "../ui/badge.tsx";

/** Stands where a closed form is opened, as long as something typed there waits in it. */
export const NotSaved = ({ agentId, field }: { agentId: string; field: string }) =>
  useHasDraft(`agent:${agentId}`, field) && <Badge tone="warn">Not saved</Badge>;
