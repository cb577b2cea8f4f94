const EXT_TO_LANG: Readonly<Record<string, string>> = {
  bash: "sh bash zsh fish",
  c: "c h",
  cpp: "cpp cc cxx hpp",
  csharp: "cs",
  css: "css",
  dart: "dart",
  dockerfile: "dockerfile",
  elixir: "ex exs",
  erlang: "erl",
  go: "go",
  graphql: "graphql gql",
  haskell: "hs",
  hcl: "tf hcl",
  ini: "toml",
  java: "java",
  javascript: "js jsx mjs cjs",
  json: "json",
  kotlin: "kt kts",
  less: "less",
  lua: "lua",
  makefile: "makefile",
  markdown: "md mdx",
  ocaml: "ml mli",
  php: "php",
  python: "py",
  r: "r",
  ruby: "rb",
  rust: "rs",
  scala: "scala",
  scss: "scss",
  sql: "sql",
  swift: "swift",
  typescript: "ts tsx",
  vim: "vim",
  xml: "html htm xml svg vue svelte",
  yaml: "yaml yml",
  zig: "zig",
};

const LANGUAGES: ReadonlyMap<string, string> = new Map(
  Object.entries(EXT_TO_LANG).flatMap(([language, extensions]) =>
    extensions.split(" ").map((extension) => [extension, language] as const),
  ),
);

const FILE_NAMES = new Map([
  ["dockerfile", "dockerfile"],
  ["makefile", "makefile"],
  ["gnumakefile", "makefile"],
]);

/** The highlighter's name for the language of a file. */
export function detectLanguage(path: string | undefined): string | undefined {
  const name = (path ?? "").split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
  const [extension = ""] = /(?<=\.)[^.]*$/.exec(name) ?? [];
  return FILE_NAMES.get(name) ?? LANGUAGES.get(extension);
}
