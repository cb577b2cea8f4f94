import { useWrite } from "../asking/use-write.ts";
import { useAgentsStore, useDisabledAgent } from "../hq-state/agents-store.ts";
import { useSpoken } from "../lib/say.ts";
import { Button } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";
import { Notice } from "../ui/notice.tsx";

/** Stands where somebody would wait in vain for an agent that is off. */
export function DisabledAgentNotice({ agentId }: { agentId: string }) {
  const agent = useDisabledAgent(agentId);
  const { busy, failure, run } = useWrite(["The agent", "enabled"]);
  const sentence = agent ? `${agent.name} is disabled. Enable it to continue.` : null;
  useSpoken(sentence);
  if (!sentence) return null;
  const enable = () => run(() => useAgentsStore.getState().enableAgent(agentId));
  return (
    <>
      <Notice
        tone="warn"
        action={
          <Button size="small" busy={busy} onClick={enable}>
            Enable
          </Button>
        }
      >
        {sentence}
      </Notice>
      <FailureLine>{failure}</FailureLine>
    </>
  );
}
