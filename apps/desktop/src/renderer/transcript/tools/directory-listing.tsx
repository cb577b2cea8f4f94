export function DirectoryListing({ content }: { content: string }) {
  const names = content
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  return (
    <ul className="max-h-64 overflow-y-auto font-mono text-small leading-5">
      {names.map((name, index) => {
        const isFolder = name.endsWith("/");
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a tool may name a file twice
          <li key={index} className={isFolder ? "text-accent" : "text-ink-muted"}>
            <span className="mr-2 select-none text-micro">{isFolder ? "📁" : "📄"}</span>
            {name}
          </li>
        );
      })}
    </ul>
  );
}
