/*
 * Joins the crewlets into one table and turns every pet into pictures. `drawPet` runs a pet once
 * for each beat of a mood, and `registryModule` puts those frames as data URLs into the text of a
 * TypeScript module. It returns the text and leaves the writing to its caller.
 */
import { CREWLETS, type PetKind } from "../../../apps/desktop/src/renderer/pets/crewlets.ts";
import { PET_MOODS, type PetMood } from "../../../apps/desktop/src/renderer/pets/moods.ts";
import { Canvas } from "../pixels/canvas.ts";
import { BEATS, type Pet } from "./beats.ts";
import { FARMER } from "./crewlets/farmer.ts";
import { FIRE } from "./crewlets/fire.ts";
import { GYM } from "./crewlets/gym.ts";
import { KITCHEN } from "./crewlets/kitchen.ts";
import { OFFICE } from "./crewlets/office.ts";
import { POLICE } from "./crewlets/police.ts";
import { SOLDIER } from "./crewlets/soldier.ts";
import { VILLAGER } from "./crewlets/villager.ts";
import { WAIT } from "./crewlets/wait.ts";
import { PET_SIZE } from "./figure.ts";

/**
 * The `Record` type makes the compiler report a pet that is named in `PetKind` but drawn in none
 * of the crewlets.
 */
const PETS: Record<PetKind, Pet> = {
  ...KITCHEN,
  ...OFFICE,
  ...WAIT,
  ...SOLDIER,
  ...POLICE,
  ...FIRE,
  ...VILLAGER,
  ...FARMER,
  ...GYM,
};

/**
 * This order is also that of the generated registry, which a test compares.
 */
export const PET_KINDS: readonly PetKind[] = Object.values(CREWLETS).flatMap(
  ({ members }) => members,
);

export function drawPet(kind: PetKind, mood: PetMood): Canvas[] {
  return BEATS[mood].map((beat) => {
    // Canvases start afresh for each beat, so no frame shows through the next.
    const canvas = new Canvas(PET_SIZE, PET_SIZE);
    PETS[kind](canvas, beat);
    // Some beats carry a sign; it comes last so that it lies over the pet.
    beat.sign?.(canvas);
    return canvas;
  });
}

/** The source of the module that carries every pet's frames into the pages. */
export function registryModule(): string {
  // Hyphens cannot stand in a variable's name: "k9-handler" becomes `k9HandlerAnimated` here and
  // `K9_HANDLER_FRAMES` below.
  const descriptor = (kind: string) =>
    `${kind.replace(/-(.)/g, (_, first: string) => first.toUpperCase())}Animated`;
  const pets = PET_KINDS.map((kind) => {
    const table = `${kind.replaceAll("-", "_").toUpperCase()}_FRAMES`;
    const moods = PET_MOODS.map((mood) => {
      const frames = drawPet(kind, mood).map(
        (frame) => `"data:image/png;base64,${frame.png().toString("base64")}"`,
      );
      return `  ${mood}: [${frames.join(", ")}],`;
    });
    return `const ${table} = {\n${moods.join("\n")}\n};\nconst ${descriptor(kind)} = petSprite("${kind}", ${table});\n`;
  });
  // The constants must come before the registry, which reads them as soon as the module loads.
  return [
    "// Written by `npm run art` from the drawings in tools/art/pets. Change those, not this file.",
    'import type { PetKind } from "./crewlets.ts";',
    'import { type PetSprite, petSprite } from "./pet-sprite.ts";\n',
    ...pets,
    "export const PET_REGISTRY: Record<PetKind, PetSprite> = {",
    ...PET_KINDS.map((kind) => `  "${kind}": ${descriptor(kind)},`),
    "};\n",
  ].join("\n");
}
