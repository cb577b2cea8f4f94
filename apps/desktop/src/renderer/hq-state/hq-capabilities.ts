import type { HqCapability } from "../../shared/capabilities.ts";

export const CHAT_ARCHIVE_CAPABILITY = "chat-archive-v1" satisfies HqCapability;
export const CANCEL_STEP_CAPABILITY = "cancel-step-v1" satisfies HqCapability;
export const IMAGES_10_CAPABILITY = "images-10-v1" satisfies HqCapability;
export const ACCOUNTS_CAPABILITY = "accounts-v1" satisfies HqCapability;
