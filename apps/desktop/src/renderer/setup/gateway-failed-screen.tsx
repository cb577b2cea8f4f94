import { Pencil, RotateCw, Server } from "lucide-react";
import { useEffect, useState } from "react";
import type { FailureKind } from "../../shared/failure-kinds.ts";
import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { AccountFrame } from "../account/sign-in/account-frame.tsx";
import { type Failure, failureOf } from "../asking/ipc-error.ts";
import { QuitButton } from "../connection/waiting.tsx";
import { followGatewayStatus } from "../hq-state/use-gateway-status.ts";
import { api } from "../lib/api.ts";
import { Button } from "../ui/button.tsx";
import { ScreenHeading } from "../ui/screen.tsx";
import { Alert } from "./alert.tsx";
import { ConnectionScreen } from "./connection-screen.tsx";
import { HqStartFailure } from "./hq-start-failure.tsx";

interface GatewayFailedScreenProps {
  error?: string;
  kind?: FailureKind | undefined;
  /** Known at once, while an HQ elsewhere may take its time to say how it is. */
  isRemote?: boolean;
  /** Finds out what comes next. An HQ that runs may still need its set-up. */
  onRecovered: () => Promise<void>;
}

/** Fills the window while there is no HQ to work with. */
export function GatewayFailedScreen(props: GatewayFailedScreenProps) {
  const { error: startError, kind, onRecovered } = props;
  /** Null where nobody answers: then there are no services behind the wizard either. */
  const [connection, setConnection] = useState<GatewayConnectionStatus | null>();
  const [running, setRunning] = useState<"retry" | "use-local" | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  const [editing, setEditing] = useState<"no" | "yes" | "cancelled">("no");
  const isRemote = connection ? connection.profile.mode !== "local" : props.isRemote;
  const refusal = connection && refusalOf(connection);

  useEffect(() => {
    api.gatewayConnectionGet().then(setConnection, () => setConnection(null));
  }, []);

  // Once the HQ is back the application goes on by itself, but not while the user edits the connection.
  useEffect(() => {
    if (editing === "yes") return;
    return followGatewayStatus((status) => {
      if (status === "healthy") onRecovered();
    });
  }, [editing, onRecovered]);

  /** The screen stays as it is until the application takes its place. */
  const recover = async (way: "retry" | "use-local", run: () => Promise<unknown>) => {
    setRunning(way);
    setFailure(null);
    try {
      await run();
      await onRecovered();
    } catch (error) {
      setFailure(failureOf(error));
    }
    setRunning(null);
  };

  const reachRemoteHq = async () => {
    const status = await api.gatewayConnectionGet();
    setConnection(status);
    if (status.health !== "healthy")
      throw new Error(refusalOf(status) ?? "HQ is still unreachable");
  };
  const retry = () => recover("retry", isRemote ? reachRemoteHq : () => api.setupEnsureGateway());

  if (editing === "yes") {
    return (
      <ConnectionScreen
        onConnected={(status) => {
          setConnection(status);
          onRecovered().then(() => setEditing("no"));
        }}
        onCancel={() => setEditing("cancelled")}
      />
    );
  }

  return (
    // No other screen follows here, so it stands right in the middle.
    <main className="flex h-full overflow-y-auto p-8 *:min-h-0!">
      {isRemote ? (
        <AccountFrame>
          <ScreenHeading title="Saved HQ is not reachable">
            {startError ?? "A saved HQ is not reachable. Choose another HQ connection to continue."}
          </ScreenHeading>
          <Alert>{failure?.sentence ?? (refusal === startError ? null : refusal)}</Alert>
          <div className="flex flex-col gap-2">
            <Button
              look="primary"
              size="large"
              disabled={running !== null}
              busy={running === "retry"}
              onClick={retry}
            >
              {running !== "retry" && <RotateCw />}
              Retry
            </Button>
            <Button
              size="large"
              disabled={running !== null}
              autoFocus={editing === "cancelled"}
              onClick={() => setEditing("yes")}
            >
              <Pencil />
              Edit HQ connection
            </Button>
            <Button
              size="large"
              disabled={running !== null}
              busy={running === "use-local"}
              onClick={() => recover("use-local", () => api.gatewayConnectionUseLocal())}
            >
              {running !== "use-local" && <Server />}
              Use this computer
            </Button>
            <QuitButton />
          </div>
        </AccountFrame>
      ) : (
        <HqStartFailure
          failure={failure ?? { sentence: startError ?? "Unknown reason.", kind }}
          retrying={running === "retry"}
          onRetry={retry}
          onEditConnection={connection === null ? undefined : () => setEditing("yes")}
        />
      )}
    </main>
  );
}

/** What an HQ that was reached, or could be, wants first: no further try helps. */
const refusalOf = ({ issue }: GatewayConnectionStatus): string | undefined =>
  issue?.retryable ? undefined : issue?.message;
