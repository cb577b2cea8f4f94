import { bridge } from "../../shared/bridge-contract.ts";
import type {
  ArchiveResult,
  ConversationBootstrap,
  ConversationSummary,
} from "../../shared/conversations.ts";
import type { ChatService } from "../hq-connection/chat/chat-service.ts";
import type { ConversationController } from "../hq-connection/conversations/conversation-controller.ts";
import { HQ_UPDATE_REQUIRED_MESSAGE } from "../hq-connection/management/told-failure.ts";
import { GatewayHttpError } from "../lib/failures.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

const LIST_PAGE_SIZE = 50;
const MESSAGE_PAGE_SIZE = 100;

export function registerChatChannels(
  channels: ChannelRegistry,
  { chat, conversations }: { chat: ChatService; conversations: ConversationController },
): void {
  channels.handle(bridge.chatListConversations, (cursor, agentId) =>
    conversations.list({ limit: LIST_PAGE_SIZE, cursor, agentId }),
  );
  channels.handle(bridge.chatGetConversation, conversations.find);
  channels.handle(bridge.chatCreateConversation, conversations.create);
  channels.handle(bridge.chatGetInitialState, (ref) => supported(conversations.bootstrap(ref)));
  channels.handle(bridge.chatGetOlderMessages, (ref, before, limit = MESSAGE_PAGE_SIZE) =>
    conversations.messages(ref, { limit, before }),
  );
  channels.handle(bridge.chatRenameConversation, (ref, revision, title) =>
    conversations.patch(ref, revision, { title }),
  );
  channels.handle(bridge.chatSetConversationEffort, (ref, revision, effort) =>
    conversations.patch(ref, revision, { effort }),
  );
  channels.handle(bridge.chatArchiveConversation, (ref) =>
    archiveResult(conversations.archive(ref)),
  );
  channels.handle(bridge.chatRestoreConversation, (ref) =>
    archiveResult(conversations.restore(ref)),
  );
  channels.handle(bridge.chatDeleteConversation, conversations.delete);

  channels.handle(bridge.chatSubscribeConversation, chat.subscribe);
  channels.handle(bridge.chatUnsubscribeConversation, chat.unsubscribe);
  channels.handle(bridge.chatSend, chat.sendMessage);
  channels.handle(bridge.chatEnqueueInput, chat.enqueueInput);
  channels.handle(bridge.chatEditFollowUp, chat.editFollowUp);
  channels.handle(bridge.chatRemoveFollowUp, chat.removeFollowUp);
  channels.handle(bridge.chatResumeFollowUps, chat.resumeFollowUps);
  channels.on(bridge.chatWithdraw, chat.withdraw);
  channels.on(bridge.chatCancel, chat.cancel);
  channels.on(bridge.chatAnswerQuestion, chat.answerQuestion);
  channels.on(bridge.chatCancelStep, chat.cancelStep);

  channels.handle(bridge.conversationMessages, (id, before) =>
    conversations.messages({ id, origin: "gateway" }, { limit: MESSAGE_PAGE_SIZE, before }),
  );
}

/** Only an HQ that predates this application has no such route. */
const supported = (bootstrap: Promise<ConversationBootstrap>): Promise<ConversationBootstrap> =>
  bootstrap.catch((error) => {
    const isUnknownRoute =
      error instanceof GatewayHttpError && error.status === 404 && !error.apiError;
    throw isUnknownRoute ? new Error(HQ_UPDATE_REQUIRED_MESSAGE) : error;
  });

/** A running turn, a goal or a wake-up may keep a chat from being archived: that is an answer. */
async function archiveResult(change: Promise<ConversationSummary>): Promise<ArchiveResult> {
  try {
    return { ok: true, conversation: await change };
  } catch (error) {
    if (!(error instanceof GatewayHttpError) || error.status !== 409 || !error.apiError)
      throw error;
    const { error: message, details } = error.apiError;
    const reason = typeof details?.reason === "string" ? details.reason : null;
    return { ok: false, reason, message };
  }
}
