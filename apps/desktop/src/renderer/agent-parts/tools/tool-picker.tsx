import { Checkbox } from "../../ui/checkbox.tsx";
import { holdsTools, TOOL_GROUPS, toggleTools } from "./tool-table.ts";

interface ToolPickerProps {
  tools: readonly string[];
  onChange: (tools: readonly string[]) => void;
}

/** One box for each group of tools. */
export function ToolPicker({ tools, onChange }: ToolPickerProps) {
  return (
    <fieldset aria-label="Tools" className="grid @2xl:grid-cols-2 gap-x-6 gap-y-3">
      {TOOL_GROUPS.map((group) => (
        <Checkbox
          key={group.name}
          checked={holdsTools(tools, group.tools)}
          onChange={() => onChange(toggleTools(tools, group.tools))}
        >
          <span className="flex flex-col">
            <span className="text-ink">{group.name}</span>
            <span className="text-ink-faint text-small">{group.description}</span>
          </span>
        </Checkbox>
      ))}
    </fieldset>
  );
}
