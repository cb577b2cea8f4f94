import { Link, useNavigate, useSearch } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { BrowserInstallCard } from "../../agent-parts/browser/browser-install-card.tsx";
import { BROWSER_TOOL } from "../../agent-parts/tools/tool-table.ts";
import { lacksBrowser } from "../../hq-state/browser-store.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { buttonClass } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Page } from "../../ui/page.tsx";
import { Tabs } from "../../ui/tabs.tsx";
import { goneText } from "../use-open-forms.ts";
import { AgentActions } from "./agent-actions.tsx";
import { AgentName } from "./agent-name.tsx";
import { AGENT_TABS } from "./agent-tabs.tsx";
import { useAgentAction } from "./use-agent-action.ts";

interface AgentPageProps {
  agent: AgentRecord;
  isGone: boolean;
  onRemove: () => Promise<void>;
}

export function AgentPage({ agent, isGone, onRemove }: AgentPageProps) {
  const search = useSearch({ from: "/agents/$id" });
  const action = useAgentAction(agent.name);
  const browserOffer = useBrowserOffer();
  const messagingSupported = useHqCapability("long-horizon-v1");

  // A link to the work tab waits for the HQ's answer; one to the browser tab counts only now.
  const [wanted, openTab] = useState<string | undefined>(() => {
    const isBrowserLink = search.tab === "browser" && agent.config?.tools?.includes(BROWSER_TOOL);
    return isBrowserLink || search.tab === "work" ? search.tab : undefined;
  });
  useEffect(() => {
    if (search.tab === "work") openTab("work");
  }, [search.tab]);
  const context = {
    agent,
    messagingSupported,
    editLimit: search.edit === "limit",
    openTab,
    onBrowserToolEnabled: browserOffer.check,
  };
  const tabs = AGENT_TABS.filter(({ isShown }) => isShown?.(context) ?? true);
  const active = tabs.find(({ key }) => key === wanted) ?? tabs[0];

  const back = (
    <Link to="/agents" aria-label="Back to Agents" className={cx(buttonClass("quiet"), "-mx-2")}>
      <ArrowLeft />
    </Link>
  );
  return (
    <Page
      width="wide"
      leading={back}
      title={isGone ? agent.name : <AgentName agent={agent} action={action} />}
      // These buttons lead away, and what is still typed on a deleted agent's page would be lost.
      actions={!isGone && <AgentActions agent={agent} action={action} onRemove={onRemove} />}
    >
      <FailureNotice>{isGone ? goneText("agent") : action.error}</FailureNotice>
      <Tabs label="Agent" tabs={tabs} active={active?.key ?? ""} onChange={openTab}>
        {browserOffer.isShown && (
          // The save that brought up this offer may have been made far down the page.
          <div ref={bringIntoView} className="scroll-mt-32">
            <BrowserInstallCard onDismiss={browserOffer.dismiss} />
          </div>
        )}
        {active?.draw(context)}
      </Tabs>
    </Page>
  );
}

/** Offers a download when an agent has got the browser tool and the HQ finds no browser. */
function useBrowserOffer() {
  const { tab, edit, newBrowserTool } = useSearch({ from: "/agents/$id" });
  const navigate = useNavigate({ from: "/agents/$id" });
  const [isShown, setShown] = useState(false);
  const check = useCallback(async () => {
    if (await lacksBrowser()) setShown(true);
  }, []);

  useEffect(() => {
    if (!newBrowserTool) return;
    check();
    navigate({ search: { tab, edit }, replace: true });
  }, [newBrowserTool, tab, edit, check, navigate]);

  return { isShown, check, dismiss: () => setShown(false) };
}
