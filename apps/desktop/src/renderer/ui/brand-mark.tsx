import { useId } from "react";

/** A flock of four that flies in one direction. */
export function OrvantaMark({ size = 20, square = false }: { size?: number; square?: boolean }) {
  const gradient = useId();
  return (
    <svg
      role="img"
      aria-label="orvanta"
      width={size}
      height={size}
      viewBox="0 0 160 160"
      className="shrink-0"
    >
      <defs>
        <linearGradient id={gradient} x1="0" y1="0" x2="1" y2="1">
          <stop offset="0" stopColor="var(--color-brand-light)" />
          <stop offset="1" stopColor="var(--color-brand-dark)" />
        </linearGradient>
      </defs>
      <rect width="160" height="160" rx={square ? 0 : 33.75} fill={`url(#${gradient})`} />
      <g fill="white">
        <path d={arrowHead(138, 80, 62)} />
        <g opacity="0.88">
          <path d={arrowHead(66, 80, 36)} />
          <path d={arrowHead(84, 38, 36)} />
          <path d={arrowHead(84, 122, 36)} />
        </g>
      </g>
    </svg>
  );
}

export function OrvantaLogo() {
  return (
    <span className="flex select-none items-center gap-2">
      <OrvantaMark size={22} />
      <span aria-hidden="true" className="font-semibold text-[15px] tracking-tight">
        orvanta
      </span>
    </span>
  );
}

/** Points to the right; its notch is a quarter of its length. */
function arrowHead(tipX: number, tipY: number, length: number): string {
  const tail = tipX - length;
  const half = length * 0.5;
  return `M${tipX} ${tipY}L${tail} ${tipY - half}L${tail + length / 4} ${tipY}L${tail} ${tipY + half}z`;
}
