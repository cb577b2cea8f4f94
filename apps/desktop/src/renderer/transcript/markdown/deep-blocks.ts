import type { MarkdownIt } from "markdown-it";

/** A list in a list counts twice. */
const MOST_LEVELS = 24;

/** What nests deeper stands there as it was written: the parser would leave it out, and all that follows. */
export function deepBlocks(parser: MarkdownIt): void {
  parser.block.ruler.before("table", "deep_blocks", (state, startLine, endLine) => {
    if (state.level < MOST_LEVELS) return false;
    let end = startLine + 1;
    while (end < endLine && (state.isEmpty(end) || (state.sCount[end] ?? 0) >= state.blkIndent)) {
      end += 1;
    }
    const code = state.push("code_block", "code", 0);
    code.content = state.getLines(startLine, end, state.blkIndent, false).trimEnd();
    code.map = [startLine, end];
    state.line = end;
    return true;
  });
}
