/** The folder that the user chose for an agent; none where it works in the one that the HQ made. */
export function customWorkspace(path: string | null | undefined, agentId: string): string | null {
  const parts = path?.split(/[/\\]+/).filter((part) => part.trim() !== "") ?? [];
  const isGenerated = parts.at(-1) === agentId && parts.at(-2) === "workspaces";
  return path && parts.length > 0 && !isGenerated ? path : null;
}

export function splitWorkspacePath(path: string): { parent: string; name: string } {
  const trimmed = path.replace(/[/\\]+$/, "");
  if (trimmed === "") return { parent: "", name: path };
  const nameStart = Math.max(trimmed.lastIndexOf("/"), trimmed.lastIndexOf("\\")) + 1;
  return { parent: trimmed.slice(0, nameStart), name: trimmed.slice(nameStart) };
}
