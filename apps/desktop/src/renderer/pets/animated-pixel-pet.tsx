import { useEffect, useState } from "react";
import { useReducedMotion } from "../lib/reduced-motion.ts";
import type { PetSprite } from "./pet-sprite.ts";

const DEFAULT_FPS = 8;

/** Plays a pet's idle loop. It brings its own style, since the companion's page has no other. */
export function AnimatedPixelPet({ sprite, size = 128 }: { sprite: PetSprite; size?: number }) {
  const { frames, fps = DEFAULT_FPS } = sprite.moods.idle;
  const frame = frames[useFrameIndex(frames, fps)];
  return (
    <span aria-hidden style={{ display: "inline-block", width: size, height: size }}>
      {frame && (
        <img
          src={frame}
          alt=""
          draggable={false}
          style={{ display: "block", width: "100%", height: "100%", imageRendering: "pixelated" }}
        />
      )}
    </span>
  );
}

function useFrameIndex(frames: readonly string[], fps: number): number {
  const still = useReducedMotion() || frames.length < 2;
  const [shown, setShown] = useState({ frames, index: 0 });

  useEffect(() => {
    if (still) return;
    let index = 0;
    const timer = setInterval(() => {
      index = (index + 1) % frames.length;
      setShown({ frames, index });
    }, 1000 / fps);
    return () => {
      clearInterval(timer);
      setShown({ frames, index: 0 });
    };
  }, [frames, fps, still]);

  // Another pet begins at its first frame in the very drawing that brings it.
  return shown.frames === frames ? shown.index : 0;
}
