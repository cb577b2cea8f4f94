/*
 * Draws one agent behind a desk as a still picture. The agent's face picks an idle sheet, of which
 * the first frame is shown, and the art box gives the places. Chair, figure and desk come in
 * painting order, so the desk hides the lowest rows of the figure; moving one of them changes what
 * covers what.
 */
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { DESK_COVER, OFFICE_ART_BOX } from "./art/art-box.ts";
import { resolveFurniture, resolveSheet } from "./art/resolve.ts";
import { faceOf } from "./face-of.ts";
import { Sprite } from "./sprite.tsx";

const PX = 2;
const { desk, figure } = OFFICE_ART_BOX;

/** An agent as the office shows it, with nothing to do yet. */
export function AgentAtDesk({ agentId }: { agentId: string }) {
  // One that is new may not be listed yet.
  const face = useAgentsStore(() => faceOf(agentId));
  const sheet = resolveSheet(face, "idle");
  return (
    <div
      aria-hidden
      className="relative animate-appear [image-rendering:pixelated]"
      style={{ width: desk.w * PX, height: (figure - DESK_COVER + desk.h) * PX }}
    >
      <Furniture name="chair" feet={figure} />
      <span className="absolute left-1/2" style={{ top: figure * PX }}>
        <Sprite sheet={sheet} row={0} px={PX} animated={false} dimmed={false} />
      </span>
      <Furniture name="desk" feet={figure - DESK_COVER + desk.h} />
    </div>
  );
}

/**
 * Centres a piece on the desk's width and stands its lower edge on the line `feet`, given in art
 * pixels. With a desk 56 wide and a figure of 51, the chair (36 by 51) gets left 20 and top 0, and
 * the desk gets top 78, ending at 142, the box's full height.
 */
function Furniture({ name, feet }: { name: string; feet: number }) {
  const art = resolveFurniture(name);
  if (!art) return null;
  const [width, height] = [art.w * PX, art.h * PX];
  const place = { width, height, left: ((desk.w - art.w) / 2) * PX, top: feet * PX - height };
  return <img alt="" src={art.url} className="absolute max-w-none" style={place} />;
}
