/*
 * Draws a tool call as a button line that opens to a body, with any pictures between the two
 * whether it is open or not. ToolBlock works out the diff and the open state. ToolBody then
 * chooses between a to-do list and the input's details with the result, the written file or both.
 * The diff is worked out once and handed down, so the initial state, the details and the result go
 * by the same value.
 */
import { CircleX } from "lucide-react";
import { useEffect, useId, useState } from "react";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import { readToolText } from "../../chat-state/tool-envelope.ts";
import { formatVisibleDetails, summarize, todosIn, truncate } from "../../chat-state/tool-input.ts";
import { isTodoWrite, normalizeTool, toolNamespace } from "../../chat-state/tool-names.ts";
import { editDiff, resultSummary } from "../../chat-state/tool-result.ts";
import { cx } from "../../ui/cx.ts";
import { Spinner } from "../../ui/spinner.tsx";
import { LongText } from "../long-text.tsx";
import { forgetTool } from "./step-clock.ts";
import { TodoListBlock } from "./todo-list.tsx";
import { ToolImage } from "./tool-image.tsx";
import { ToolLine } from "./tool-line.tsx";
import { ToolResult } from "./tool-result.tsx";
import { writtenFile } from "./written-file.tsx";

export interface ToolCall {
  readonly toolCallId: string;
  readonly name: string;
  /** Undefined when it isn't known. */
  readonly input: unknown;
  readonly result: string;
  readonly isError: boolean;
  /**
   * Of unknown shape; an edit's diff is read from it.
   */
  readonly details?: unknown;
  readonly images?: readonly MobileImage[];
  /** Its result went to another call of the same id. */
  readonly isRunning?: boolean;
}

/** One tool call in a line, which opens to what it did. */
export function ToolBlock(call: ToolCall) {
  const { toolCallId, name, isError, isRunning = false, images = [] } = call;
  // A failed edit counts as having no diff, so its input is listed in full beside the error.
  const diff = isError ? "" : editDiff(name, call.details);
  // Read on the first render only: a diff that comes later doesn't open the block, whereas a later
  // error does, through the effect below.
  const [isOpen, setOpen] = useState(isError || diff !== "");
  const bodyId = useId();
  // The time is no longer told here, so the call's start can go; otherwise it would stay in the
  // step clock's map until that is cleared as a whole.
  useEffect(() => forgetTool(toolCallId), [toolCallId]);
  // Runs when isError changes and not on each render, so a failed block that the reader closes
  // stays closed.
  useEffect(() => {
    if (isError) setOpen(true);
  }, [isError]);

  // Pictures alone are an outcome that can be seen, so the line mustn't say that there was no
  // output.
  const outcome = gavePicturesOnly(call)
    ? ""
    : resultSummary(name, call.result, isError, call.details, call.input);
  return (
    <section
      data-tool
      className={cx(
        "min-w-0 rounded-control text-ui ring-inset transition-colors",
        isOpen && "ring-1",
        isOpen && (isError ? "bg-bad-soft/40 ring-bad/25" : "bg-panel ring-line"),
      )}
    >
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={isOpen ? bodyId : undefined}
        onClick={() => setOpen(!isOpen)}
        className={cx(
          "flex w-full items-baseline gap-2 rounded-control px-2 py-1.5 -outline-offset-2 hover:bg-hover",
          isError && "text-bad",
        )}
      >
        <StatusMark isRunning={isRunning} isError={isError} />
        <ToolLine
          name={name}
          namespace={toolNamespace(name)}
          summary={summaryOf(call)}
          {...{ outcome, isError, isOpen }}
        />
      </button>
      {images.length > 0 && (
        <div className="flex flex-wrap items-start gap-2 px-2 pb-2">
          {images.map((image, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a finished call's images don't change
            <ToolImage key={index} image={image} />
          ))}
        </div>
      )}
      {isOpen && (
        <div id={bodyId} data-selectable className="space-y-2 px-2.5 pb-2.5">
          <ToolBody {...call} diff={diff} />
        </div>
      )}
    </section>
  );
}

/** Beside the first line of what the call is about. */
function StatusMark({ isRunning, isError }: { isRunning: boolean; isError: boolean }) {
  // Comes before the error, so a call marked as both shows the spinner.
  if (isRunning) return <Spinner className="mt-0.5 self-start text-accent" />;
  if (isError)
    return <CircleX className="mt-0.5 size-3.5 shrink-0 self-start" aria-label="Failed" />;
  // Hidden from screen readers: success goes unannounced, while a failure has a label.
  return (
    <span
      aria-hidden="true"
      className="relative -top-0.5 mx-1 size-1.5 shrink-0 rounded-full bg-good"
    />
  );
}

/** They stand below the line, open or not. */
const gavePicturesOnly = ({ images = [], result, isError }: ToolCall): boolean =>
  images.length > 0 && result.trim() === "" && !isError;

function summaryOf({ name, input, result }: ToolCall): string {
  const summary = summarize(name, input, result);
  // A read whose input gives no summary falls back on the path named in its result. Other tools
  // keep the empty summary.
  if (summary || normalizeTool(name) !== "read") return summary;
  return truncate(readToolText(result).path ?? "");
}

/**
 * The diff is split off, so that the rest is a plain ToolCall again and can be handed to
 * gavePicturesOnly.
 */
function ToolBody({ diff, ...call }: ToolCall & { diff: string }) {
  const { name, input, result, isError } = call;
  // A failed to-do call isn't drawn as a list, which would hide its error.
  const todos = isTodoWrite(name) && !isError ? todosIn(input) : null;
  // An empty list goes on to the ordinary details and result.
  if (todos && todos.length > 0) return <TodoListBlock todos={todos} input={input} />;

  // A written file takes the place of the result: after a successful write the body shows the file
  // and not a message such as "Wrote it". When the write failed, the error stands above the file.
  const file = writtenFile(name, input, isError);
  return (
    <>
      <Details name={name} input={input} hasDiff={diff !== ""} />
      {(!file || isError) && !gavePicturesOnly(call) && (
        <ToolResult {...{ name, input, result, isError, diff }} />
      )}
      {file}
    </>
  );
}

function Details({ name, input, hasDiff }: { name: string; input: unknown; hasDiff: boolean }) {
  // The diff tells all the rest.
  const details = formatVisibleDetails(name, input).filter(({ key }) => !hasDiff || key === "path");
  // An empty list would still take up a gap in the spaced body.
  if (details.length === 0) return null;
  return (
    <dl className="wrap-anywhere grid max-h-64 grid-cols-[fit-content(33%)_1fr] gap-x-3 gap-y-0.5 overflow-y-auto text-small">
      {details.map(({ key, value }) => (
        <div key={key} className="contents">
          <dt className="text-ink-faint">{key.slice(0, 1).toUpperCase() + key.slice(1)}:</dt>
          <dd className="whitespace-pre-wrap font-mono text-ink-muted">
            <LongText>{visibleText(value)}</LongText>
          </dd>
        </div>
      ))}
    </dl>
  );
}
