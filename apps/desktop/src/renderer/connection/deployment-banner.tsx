import { Server } from "lucide-react";
import { useEffect } from "react";
import { useWrite } from "../asking/use-write.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import {
  askLater,
  chooseDeployedHq,
  followDeployment,
  forgetDeployment,
  useDeployment,
} from "./deployment.ts";

/** Once an HQ is installed on a server, a user who has gone on working says when to change to it. */
export function DeploymentBanner({ onUsed }: { onUsed: () => Promise<void> }) {
  const deployment = useDeployment((store) => store.deployment);
  const { busy, failure, run } = useWrite(["The new HQ", "used"]);
  useEffect(() => {
    followDeployment().catch(() => {});
  }, []);
  if (deployment?.state === "interrupted") {
    const ok = (
      <Button size="small" onClick={forgetDeployment}>
        OK
      </Button>
    );
    return (
      <Banner icon={<Server />} action={ok}>
        Installing {deployment.name} on your server was interrupted. To finish, deploy it again in
        Settings &gt; General &gt; Change HQ.
      </Banner>
    );
  }
  if (deployment?.state !== "asking") return null;
  const choose = async () => {
    if (await chooseDeployedHq()) await onUsed();
  };
  return (
    <Banner
      icon={<Server />}
      action={
        <>
          <Button size="small" look="primary" busy={busy} onClick={() => run(choose)}>
            Use it
          </Button>
          <Button size="small" disabled={busy} onClick={askLater}>
            Later
          </Button>
        </>
      }
    >
      {deployment.name} is ready. Use it?{failure !== null && ` ${failure}`}
    </Banner>
  );
}
