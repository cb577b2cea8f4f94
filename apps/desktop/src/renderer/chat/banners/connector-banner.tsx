import { useNavigate } from "@tanstack/react-router";
import { useIsShown } from "../../asking/use-is-shown.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { firstBroken, useConnectors, useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { useSpoken } from "../../lib/say.ts";
import { Button } from "../../ui/button.tsx";
import { Notice } from "../../ui/notice.tsx";

/** Tells when one of the agent's outside tools can't work without the user. */
export function ConnectorBanner({ agentId }: { agentId: string }) {
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === agentId));
  const connectors = useConnectors();
  const broken = agent && firstBroken(agent, connectors);
  const navigate = useNavigate();
  const [isRepairing, run] = useUnderWay(`repair of ${broken?.name}`);
  const isShown = useIsShown();
  const needsSignIn = broken?.status === "needs_reauth";
  const trouble = needsSignIn ? "needs re-authorization" : "is offline";
  const sentence = broken ? `${broken.name} connector ${trouble}` : null;
  useSpoken(sentence);

  if (!broken) return null;
  const repair = async () => {
    const { reauthorizeConnector, reconnectConnector } = useConnectorsStore.getState();
    // After a failure the banner stays.
    const repaired = await (needsSignIn ? reauthorizeConnector : reconnectConnector)(
      broken.name,
    ).catch(() => null);
    if (repaired?.status === "awaiting_authorization" && isShown()) {
      navigate({ to: "/settings/connectors", state: { authorizeConnector: broken.name } });
    }
  };
  return (
    <Notice
      tone="warn"
      action={
        <Button size="small" busy={isRepairing} onClick={() => run(repair)}>
          {needsSignIn ? "Re-authorize" : "Reconnect"}
        </Button>
      }
    >
      {sentence}
    </Notice>
  );
}
