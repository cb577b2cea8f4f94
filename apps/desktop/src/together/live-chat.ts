import { EventEmitter } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import { buildBridge } from "../bridge/build-bridge.ts";
import { createHqConnection } from "../main/hq-connection/hq-connection.ts";
import {
  memorySettings,
  startDevelopmentHq,
} from "../main/hq-connection/testing/development-hq.ts";
import { registerChatChannels } from "../main/ipc/chat-channels.ts";
import { createPageCalls } from "../main/ipc/testing/page-calls.ts";
import { createChatStore } from "../renderer/chat-state/chat-store/store.ts";
import { bridge } from "../shared/bridge-contract.ts";
