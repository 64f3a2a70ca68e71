/** Degrees of the colour circle and a share from white to the full colour. */
export interface HueSaturation {
  hue: number;
  saturation: number;
}

/** The hue and saturation of a colour written #RRGGBB; missing digits count as 0. */
export function hexToHueSaturation(color: string): HueSaturation {
  const digits = color.replace("#", "").padEnd(6, "0").slice(0, 6);
  const [red, green, blue] = [0, 2, 4].map(
    (start) => Number.parseInt(digits.slice(start, start + 2), 16) / 255,
  ) as [number, number, number];
  const max = Math.max(red, green, blue);
  const delta = max - Math.min(red, green, blue);
  let sector = 0;
  if (delta > 0) {
    if (max === red) sector = ((green - blue) / delta) % 6;
    else if (max === green) sector = (blue - red) / delta + 2;
    else sector = (red - green) / delta + 4;
  }
  return { hue: (60 * sector + 360) % 360, saturation: max === 0 ? 0 : delta / max };
}

/** The colour as #RRGGBB, from degrees and two shares. */
export function hsvToHex(hue: number, saturation: number, value: number): string {
  const chroma = value * saturation;
  const middle = chroma * (1 - Math.abs(((hue / 60) % 2) - 1));
  const sectors = [
    [chroma, middle, 0],
    [middle, chroma, 0],
    [0, chroma, middle],
    [0, middle, chroma],
    [middle, 0, chroma],
    [chroma, 0, middle],
  ];
  const channels = sectors[Math.max(0, Math.min(5, Math.floor(hue / 60)))]!;
  const digits = channels.map((channel) =>
    Math.round((channel + value - chroma) * 255)
      .toString(16)
      .padStart(2, "0"),
  );
  return `#${digits.join("").toUpperCase()}`;
}
