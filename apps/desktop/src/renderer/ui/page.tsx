import { type ReactNode, type Ref, useEffect, useRef } from "react";
import { focusIfLost } from "../hands/use-focus-after.ts";
import { cx } from "./cx.ts";

const widths = { column: "max-w-3xl", wide: "max-w-6xl", full: "" };

interface PageProps {
  title: ReactNode;
  /** 2 where the page stands in a frame that has the first heading. */
  level?: 1 | 2;
  description?: ReactNode;
  /** Before the title: the way back, a picture. */
  leading?: ReactNode;
  /** At the end of the header. */
  actions?: ReactNode;
  width?: keyof typeof widths;
  /** The content takes the height that is left and scrolls by itself. */
  fills?: boolean;
  /** To what scrolls. */
  ref?: Ref<HTMLDivElement>;
  children: ReactNode;
}

/** The frame of every page beside the chat: a header, and a column of cards below it. */
export function Page({
  title,
  level = 1,
  description,
  leading,
  actions,
  width = "column",
  fills = false,
  ref,
  children,
}: PageProps) {
  const Heading = level === 1 ? "h1" : "h2";
  const heading = useRef<HTMLHeadingElement>(null);
  // What led here may be gone with its page. The keyboard goes on from the title, and it is read out.
  useEffect(() => focusIfLost(heading.current), []);
  return (
    <div
      ref={ref}
      className="@container relative min-h-0 min-w-0 flex-1 scroll-py-6 overflow-y-auto [scrollbar-gutter:stable]"
    >
      <div
        className={cx(
          "mx-auto flex flex-col gap-4 text-pretty @2xl:p-8 p-5",
          widths[width],
          fills ? "h-full" : "min-h-full",
        )}
      >
        <header className="mb-1 flex flex-col gap-1">
          <div className="flex min-h-8 flex-wrap items-center gap-x-3 gap-y-2">
            {/* A long title wraps, as long as that leaves it enough room beside the actions. */}
            <div className="flex min-w-0 grow basis-[calc-size(max-content,min(size,18rem))] items-center gap-3">
              {leading}
              <Heading
                ref={heading}
                tabIndex={-1}
                className="wrap-anywhere min-w-0 grow font-semibold text-heading outline-none"
              >
                {title}
              </Heading>
            </div>
            {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
          </div>
          {description && <div className="text-body text-ink-muted">{description}</div>}
        </header>
        {children}
      </div>
    </div>
  );
}
