import { Link } from "@tanstack/react-router";
import { MessageSquare } from "lucide-react";
import { appName } from "../../integrations/messaging-app.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { linkClass } from "../../ui/link-button.tsx";
import { ConnectedChannels } from "./connected-channels.tsx";

export function ChannelsTab({ agentId }: { agentId: string }) {
  const none = (
    <EmptyState framed icon={MessageSquare} title="No channels connected.">
      Connect messaging apps from the{" "}
      <Link to="/settings/messaging-apps" className={linkClass}>
        Messaging Apps
      </Link>{" "}
      page.
    </EmptyState>
  );
  return (
    <ConnectedChannels agentId={agentId} none={none}>
      {({ name, adapter }) => (
        <li key={name}>
          <Card className="flex items-center justify-between gap-4">
            <div className="min-w-0">
              <p className="truncate font-medium">{name}</p>
              <p className="text-ink-faint text-small capitalize">{appName(adapter)}</p>
            </div>
            <Link to="/settings/messaging-apps" className={buttonClass("secondary", "small")}>
              Edit
            </Link>
          </Card>
        </li>
      )}
    </ConnectedChannels>
  );
}
