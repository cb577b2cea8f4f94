/*
 * Looks a kind up in the registry and plays its idle loop, 48 pixels square unless told otherwise.
 */
import { AnimatedPixelPet } from "./animated-pixel-pet.tsx";
import type { PetKind } from "./crewlets.ts";
import { PET_REGISTRY } from "./registry.generated.ts";

export function PetThumbnail({ kind, size = 48 }: { kind: PetKind; size?: number }) {
  return <AnimatedPixelPet sprite={PET_REGISTRY[kind]} size={size} />;
}
