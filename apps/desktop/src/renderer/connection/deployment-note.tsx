import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { useWrite } from "../asking/use-write.ts";
import { Button } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";
import { Notice } from "../ui/notice.tsx";
import { chooseDeployedHq, useDeployment } from "./deployment.ts";

/** How far the HQ on the user's server is, where another HQ can be chosen. */
export function DeploymentNote(props: { onConnected: (status: GatewayConnectionStatus) => void }) {
  const deployment = useDeployment((store) => store.deployment);
  const { busy, failure, run } = useWrite(["The new HQ", "used"]);
  if (!deployment || deployment.state === "interrupted") return null;
  const { name, state } = deployment;
  if (state === "running") {
    return (
      <Notice role="status">
        Installing {name} on your server. This takes a few minutes. You can keep working.
      </Notice>
    );
  }
  const choose = async () => {
    const status = await chooseDeployedHq();
    if (status) props.onConnected(status);
  };
  return (
    <>
      <Notice
        role="status"
        action={
          <Button size="small" busy={busy} onClick={() => run(choose)}>
            Use it
          </Button>
        }
      >
        {name} is ready.
      </Notice>
      <FailureLine>{failure}</FailureLine>
    </>
  );
}
