/*
 * Draws a listing given as text, one name to a line, as a list with file and folder icons.
 */
import { File, Folder } from "lucide-react";
import { cx } from "../../ui/cx.ts";

export function DirectoryListing({ content }: { content: string }) {
  // Trimming before the filter also drops lines of mere spaces.
  const names = content
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  return (
    <ul className="max-h-64 overflow-y-auto font-mono text-small leading-5">
      {names.map((name, index) => {
        // The slash at the end is the sole sign of a folder: "src/" gets the folder icon, "src"
        // the file icon.
        const isFolder = name.endsWith("/");
        const Mark = isFolder ? Folder : File;
        return (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: a tool may name a file twice
            key={index}
            className={cx("flex items-center gap-2", isFolder ? "text-accent" : "text-ink-muted")}
          >
            <Mark className="size-3.5 shrink-0" aria-hidden="true" />
            {name}
          </li>
        );
      })}
    </ul>
  );
}
