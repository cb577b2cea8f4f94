/**
 * The steps that change something in the HQ. Four rules shape them: nothing is sent to another HQ
 * than the draft's, so the target is read before every such step; a creation that was asked for goes
 * on when the page is left; one that may have happened is never sent again; and an outcome that
 * arrives after the page was left still lands in the store.
 */
import type { AgentCreateRequest } from "../../shared/agents.ts";
import { inTime } from "../../shared/in-time.ts";
import { KnownFailure } from "../../shared/known-failure.ts";
import {
  type CreationDraft,
  type CreationState,
  type DraftField,
  NO_ERROR,
  resetCreationDraft,
  useCreationDraft,
} from "../agent-parts/creation/creation-draft.ts";
import { readCreationTarget } from "../agent-parts/creation/creation-target.ts";
import { forgetOnReturn } from "../asking/hq-return.ts";
import { failureKind, ipcErrorMessage, isAnswerLost } from "../asking/ipc-error.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { api } from "../lib/api.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { track } from "../lib/usage.ts";
import {
  type CreationSetup,
  creationSetupMessage,
  isAvailable,
  readCreationSetup,
  targetChanged,
} from "./creation-setup.ts";

/** What the steps need of the page that started them. */
export interface CreationPage {
  /** False for good once it was left. */
  isShown(): boolean;
  showSetup(setup: CreationSetup): void;
  showChat(agentId: string, conversationId: string): Promise<void>;
}

export const MODEL_UNAVAILABLE =
  "Selected model is unavailable. Change the model or restore its provider.";
const UNCERTAIN =
  "We could not confirm agent creation. The previous request may have created an agent. Check the crewlet before you start a new draft.";
const HQ_AWAY = "HQ is offline or its status is Unknown. Retry when HQ is online.";
/** After it the user can go on, whether or not an answer still comes. */
const PATIENCE_MS = 15_000;

const { getState, setState } = useCreationDraft;

export async function submitDraft(page: CreationPage, scope: string): Promise<void> {
  const operation = begin(page, scope, "submitting");
  const name = getState().draft.name.trim();
  try {
    await operation.fence();
    const setup = await readCreationSetup();
    await operation.fence();
    page.showSetup(setup);
    const agent = agentToCreate(getState().draft, setup);

    const { id } = await useAgentsStore.getState().createAgent(agent);
    operation.write({ createdId: id, phase: "chat-pending", error: null });
    await openFirstChat(page, operation, id);
  } catch (failure) {
    const isSeen = page.isShown() && operation.owns();
    const isUncertain = failure instanceof OutcomeUnknownError;
    const refusal = isUncertain ? { error: UNCERTAIN } : refusalOf(failure);
    operation.end({ phase: isUncertain ? "uncertain" : "draft", ...refusal }, failure);
    if (isUncertain) goOnOnceKnown(page, failure.outcome as Promise<{ id: string }>);
    if (isSeen) return;
    const { show } = useUndoToastStore.getState();
    const isKnown = !isUncertain && !isAnswerLost(failure);
    show(`${name}${isKnown ? " was not created" : ""}: ${refusal.error}`);
  }
}

/** Where it wasn't known in time whether there is a new agent, the page goes on as soon as it is. */
async function goOnOnceKnown(page: CreationPage, created: Promise<{ id: string }>): Promise<void> {
  const { draft } = getState();
  // The user may have begun a new draft.
  const isAwaited = () => getState().phase === "uncertain" && getState().draft === draft;
  try {
    const { id } = await created;
    if (!isAwaited()) return;
    setState({ createdId: id, phase: "chat-error", error: null });
    if (page.isShown()) await retryChat(page);
  } catch (failure) {
    if (isAwaited()) setState({ phase: "draft", ...refusalOf(failure) });
  }
}

export async function retryChat(page: CreationPage): Promise<void> {
  const { createdId, scope, request } = getState();
  if (!createdId || !scope || request) return;
  await openFirstChat(page, begin(page, scope, "chat-pending"), createdId);
}

/** The page goes while an operation runs: until that ends, the store says the least that is sure. */
export function noteLeaving(): void {
  const { request, createdId } = getState();
  if (!request) return;
  setState(
    createdId
      ? { phase: "chat-error", error: "Agent created. Return here to open chat." }
      : { phase: "uncertain", error: UNCERTAIN },
  );
}

/** Ends the operation, whatever happens. */
async function openFirstChat(page: CreationPage, operation: Operation, agentId: string) {
  try {
    await operation.fenceOnPage();
    const conversationId =
      getState().conversationId ??
      (await inTime(createChat(operation, agentId), PATIENCE_MS, new Error("HQ did not answer.")));
    await page.showChat(agentId, conversationId);
    if (operation.owns()) resetCreationDraft();
  } catch (failure) {
    if (!(failure instanceof GivenUp)) {
      const plain = "Agent created. The chat could not open. Retry the chat.";
      const error = isOfTarget(failure) ? ipcErrorMessage(failure) : plain;
      operation.end({ phase: "chat-error", error }, failure);
    } else if (getState().conversationId) {
      operation.end({ phase: "chat-ready", error: null });
    } else {
      operation.end({ phase: "chat-error" });
    }
  }
}

async function createChat(operation: Operation, agentId: string): Promise<string> {
  const { authority, gatewayOnline } = await api.chatListConversations();
  await operation.fenceOnPage();
  if (authority !== "gateway") {
    const unknown = "Chat status is Unknown. Retry the chat when HQ is online.";
    throw new KnownFailure(unknown, "hqUnreachable");
  }
  const offline = "HQ is offline. Connect to HQ, then retry the chat.";
  if (!gatewayOnline) throw new KnownFailure(offline, "hqUnreachable");

  const conversationRequestId = getState().conversationRequestId ?? crypto.randomUUID();
  operation.write({ conversationRequestId });
  const { id } = await api.chatCreateConversation(agentId, conversationRequestId);
  operation.write({ conversationId: id });
  await operation.fenceOnPage();
  track("conversation_started");
  return id;
}

/** Throws the sentence that says why the draft can't be sent. */
function agentToCreate(
  draft: CreationDraft,
  { status, models }: CreationSetup,
): AgentCreateRequest {
  const { name, model, fallbackModels, systemPrompt, tools, workspace } = draft;
  if (status !== "ready") throw new Error(creationSetupMessage(status));
  if (!isAvailable(models, model)) throw new DraftFault("model", MODEL_UNAVAILABLE);
  if (!fallbackModels.every((id) => isAvailable(models, id))) {
    throw new DraftFault("fallbacks", "A fallback model is unavailable. Change it in Advanced.");
  }
  return {
    name: name.trim(),
    model,
    ...(fallbackModels.length > 0 && { fallbackModels }),
    systemPrompt,
    tools,
    ...(workspace !== "" && { workspace }),
  };
}

class DraftFault extends Error {
  readonly field: DraftField;

  constructor(field: DraftField, message: string) {
    super(message);
    this.field = field;
  }
}

function refusalOf(failure: unknown): Pick<CreationState, "error" | "wrongField"> {
  if (failureKind(failure) === "nameTaken") {
    return { error: "This agent name is in use. Enter another name.", wrongField: "name" };
  }
  const wrongField = failure instanceof DraftFault ? failure.field : null;
  return { error: ipcErrorMessage(failure), wrongField };
}

/** The page itself has found what the user has to see to at the HQ, or the HQ refuses the key. */
const isOfTarget = (failure: unknown): boolean =>
  failure instanceof KnownFailure || failureKind(failure) === "hqKeyRefused";

/** The page was left, and nobody waits for its next step any more. */
class GivenUp extends Error {}

type Operation = ReturnType<typeof begin>;

/** Takes the store. Once it has been reset for another HQ or account, nothing more is written. */
function begin(page: CreationPage, scope: string, phase: CreationState["phase"]) {
  const token = Symbol();
  setState({ request: token, phase, ...NO_ERROR });

  const owns = () => getState().request === token;
  const write = (change: Partial<CreationState>) => {
    if (owns()) setState(change);
  };
  /** Passes only while the draft's HQ is the active one, and well. */
  const fence = async () => {
    const target = await readCreationTarget();
    if (!owns() || target.scope !== scope) throw targetChanged();
    if (target.health !== "healthy") throw new KnownFailure(HQ_AWAY, "hqUnreachable");
  };
  const stopIfLeft = () => {
    if (!page.isShown()) throw new GivenUp();
  };
  return {
    owns,
    write,
    end(outcome: Partial<CreationState>, failure?: unknown) {
      write({ ...outcome, request: null });
      const told = getState();
      forgetOnReturn(failure, () => getState() === told && setState({ error: null }));
    },
    fence,
    /** The same for steps that only serve a user who is still here. */
    async fenceOnPage() {
      stopIfLeft();
      await fence();
      stopIfLeft();
    },
  };
}
