import { FolderOpen, RefreshCw } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useRead } from "../../asking/use-read.ts";
import { useWrite } from "../../asking/use-write.ts";
import { whileSeen } from "../../asking/while-seen.ts";
import { useIsRemoteHq } from "../../hq-state/use-hq-capability.ts";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Page } from "../../ui/page.tsx";
import { Tabs } from "../../ui/tabs.tsx";
import { fileAddress } from "./file-address.ts";
import { ModelsDebugPanel } from "./models-debug-panel.tsx";

type Tab = "gateway" | "km" | "models";

const TAIL_LINES = 1000;
const REFRESH_MS = 3000;

const readHqLog = () => api.logsRead("gateway", TAIL_LINES);
const readDesktopLog = () => api.logsRead("km", TAIL_LINES);

/** The ends of both logs, and where the HQ's list of models came from. */
export function UnderTheHood() {
  const [activeTab, setActiveTab] = useState<Tab>("gateway");
  // The log of one elsewhere lies there.
  const isElsewhere = useIsRemoteHq();
  const [autoRefresh, setAutoRefresh] = useState(true);
  const logs = { gateway: useRead(readHqLog), km: useRead(readDesktopLog) };
  const paths = useRead(api.logsPaths).value;
  const snapshot = useRead(api.modelsDebug);
  const opening = useWrite(["The log", "opened"]);

  const reloadShown = activeTab === "models" ? null : logs[activeTab].reload;
  useEffect(() => {
    if (!autoRefresh || !reloadShown) return;
    return whileSeen(reloadShown, REFRESH_MS);
  }, [autoRefresh, reloadShown]);

  const actions = (
    <>
      <div className="mr-2">
        <Checkbox checked={autoRefresh} onChange={setAutoRefresh}>
          Auto-refresh
        </Checkbox>
      </div>
      <Button onClick={() => Promise.all([logs.gateway.reload(), logs.km.reload()])}>
        <RefreshCw />
        Refresh
      </Button>
      <Button
        onClick={() =>
          opening.run(async () => {
            const { dataDir } = await api.logsPaths();
            await api.openExternal(fileAddress(dataDir, "logs"));
          })
        }
      >
        <FolderOpen />
        Open Logs Folder
      </Button>
    </>
  );

  return (
    <Page title="Under the Hood" width="full" fills={activeTab !== "models"} actions={actions}>
      <FailureLine>{opening.failure}</FailureLine>
      <Tabs
        label="Diagnostics"
        tabs={[
          { key: "gateway", label: isElsewhere ? "This computer's HQ" : "HQ" },
          { key: "km", label: "Desktop" },
          { key: "models", label: "Models" },
        ]}
        active={activeTab}
        onChange={setActiveTab}
        className="min-h-0 flex-1"
      >
        {activeTab === "models" ? (
          <ModelsDebugPanel {...snapshot} />
        ) : (
          <LogView
            key={activeTab}
            text={logs[activeTab].value}
            failure={logs[activeTab].failure}
            path={paths?.[activeTab]}
          />
        )}
      </Tabs>
    </Page>
  );
}

interface LogViewProps {
  text: string | undefined;
  failure: string | null;
  path: string | undefined;
}

function LogView({ text, failure, path }: LogViewProps) {
  const view = useRef<HTMLPreElement>(null);
  // The path's line takes some of the view's height when it comes.
  // biome-ignore lint/correctness/useExhaustiveDependencies: both move the end of the view
  useLayoutEffect(() => {
    view.current?.scrollTo({ top: view.current.scrollHeight });
  }, [text, path]);

  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2">
      <pre
        ref={view}
        role="log"
        aria-label="Log"
        aria-live="off"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        className="wrap-anywhere min-h-0 flex-1 overflow-y-auto whitespace-pre-wrap rounded-card border border-line bg-panel p-4 font-mono text-ink-muted text-small"
      >
        {text === ""
          ? "No logs yet. Logs will appear here after HQ or Desktop activity."
          : text?.trimStart()}
      </pre>
      <FailureLine>{failure}</FailureLine>
      {path && <p className="wrap-anywhere font-mono text-ink-faint text-micro">{path}</p>}
    </div>
  );
}
