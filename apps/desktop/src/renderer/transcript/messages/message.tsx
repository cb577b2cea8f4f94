import { ArrowRightToLine, Bell } from "lucide-react";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import { inputDeliveryPresentation } from "../../chat-state/delivery.ts";
import { AgentMessageTurn } from "./agent-message.tsx";
import { HandoffTurn } from "./handoff-message.tsx";
import { MutedRow } from "./muted-row.tsx";
import { NoticeChip } from "./notice-chip.tsx";
import { OriginMessage } from "./origin-message.tsx";
import { notificationRowLabel } from "./origin-text.ts";
import { UserBubble } from "./user-bubble.tsx";

/** A message to the agent, in the look of its sender, or a notice of the HQ. */
export function MessageBubble({
  message,
  isQuiet,
}: {
  message: ConversationMessage;
  isQuiet: boolean;
}) {
  const { content, origin = "user", originDetail: detail, createdAt } = message;
  if (content.type === "notice") return <NoticeChip {...content} />;
  const text = content.type === "user" ? content.text : "";
  switch (origin) {
    case "user": {
      const { deliveryKind, deliveryStatus, routedBy } = message;
      return (
        <UserBubble
          text={text}
          images={content.type === "user" ? content.images : undefined}
          badge={
            deliveryKind ? inputDeliveryPresentation(deliveryKind, deliveryStatus, routedBy) : null
          }
        />
      );
    }
    case "notification":
      return <MutedRow icon={Bell}>{notificationRowLabel(text)}</MutedRow>;
    case "parent":
      return (
        <MutedRow icon={ArrowRightToLine}>
          from orchestrator <em dir="auto">{text}</em>
        </MutedRow>
      );
    case "handoff":
      return <HandoffTurn detail={detail} text={text} />;
    case "agent":
      return <AgentMessageTurn detail={detail} text={text} at={createdAt} />;
    default:
      return <OriginMessage origin={origin} detail={detail} text={text} isQuiet={isQuiet} />;
  }
}
