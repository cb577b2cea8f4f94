import { useWrite } from "../asking/use-write.ts";
import { useAgentsStore, useDisabledAgent } from "../hq-state/agents-store.ts";
import { Button } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";
import { Notice } from "../ui/notice.tsx";

/** Stands where somebody would wait in vain for an agent that is off. */
export function DisabledAgentNotice({ agentId }: { agentId: string }) {
  const agent = useDisabledAgent(agentId);
  const { busy, failure, run } = useWrite(["The agent", "enabled"]);
  if (!agent) return null;
  const enable = () => run(() => useAgentsStore.getState().enableAgent(agentId));
  return (
    <>
      <Notice
        tone="warn"
        role="status"
        action={
          <Button size="small" busy={busy} onClick={enable}>
            Enable
          </Button>
        }
      >
        {agent.name} is disabled. Enable it to continue.
      </Notice>
      <FailureLine>{failure}</FailureLine>
    </>
  );
}
