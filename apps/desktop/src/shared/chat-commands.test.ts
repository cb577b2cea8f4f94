import { expect, it } from "vitest";
import { promiseCommand } from "./chat-commands.ts";
import { readAs } from "./reader.ts";

const id = "3f2c9a52-7a44-4f0e-9d0b-1c52b1f9e0a1";
const image = { mediaType: "image/png", data: "iVBO" };
const place = { timezone: "Europe/Berlin", utcOffsetMinutes: 840, locale: "de" };

const message = {
  type: "message",
  id: "turn",
  agentId: "a",
  channelId: "kelmora",
  conversationId: id,
  text: "",
  resumable: true,
};
const enqueue = { ...message, type: "enqueue_input", id, inputId: id };
const steer = { ...enqueue, behavior: "steer", expectedActiveTurnId: "turn" };
const edit = {
  type: "edit_follow_up",
  id,
  conversationId: id,
  inputId: id,
  expectedRevision: 0,
  text: "",
};

it.each<[boolean, string, Record<string, unknown>]>([
  [true, "a message without text", message],
  [true, "a message with ten images", { ...message, images: Array(10).fill(image) }],
  [false, "a message with eleven images", { ...message, images: Array(11).fill(image) }],
  [false, "an image of another type", { ...message, images: [{ ...image, mediaType: "a/b" }] }],
  [true, "a message with a place", { ...message, location: { ...place, region: "DE" } }],
  [
    false,
    "a place beyond the date line",
    { ...message, location: { ...place, utcOffsetMinutes: 841 } },
  ],
  [false, "a region of three letters", { ...message, location: { ...place, region: "DEU" } }],
  [false, "a message to no conversation", { ...message, conversationId: "" }],
  [true, "a steer of the running turn", steer],
  [false, "a steer of no turn", { ...steer, expectedActiveTurnId: undefined }],
  [true, "a follow-up", { ...enqueue, behavior: "followUp" }],
  [false, "a follow-up that names a turn", { ...steer, behavior: "followUp" }],
  [false, "an input without a behaviour", enqueue],
  [true, "an edit", edit],
  [false, "an edit of a negative revision", { ...edit, expectedRevision: -1 }],
  [true, "a removal", { ...edit, type: "remove_follow_up" }],
  [
    true,
    "a resume",
    { type: "resume_follow_ups", id, conversationId: id, expectedQueueRevision: 1 },
  ],
  [false, "a stop, which nobody acknowledges", { type: "cancel", id: "turn" }],
])("answers %s for %s", (valid, _case, frame) => {
  expect(readAs("command", frame, promiseCommand) !== undefined).toBe(valid);
});
