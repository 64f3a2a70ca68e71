import { PIN_OUTLINE } from "../../editors/icons/icons.js";

/** The desktop shows it for the window, too: there the browser gives it the icon of the page. */
function makePageIcon(picture: SVGSVGElement | null): void {
  if (!picture || document.querySelector("link[rel=icon]")) return;
  const link = document.createElement("link");
  link.rel = "icon";
  link.href = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`;
  document.head.append(link);
}

/** The application's icon, 18 pixels square: a pin on a yellow note. */
export const ApplicationIcon = ({ className }: { className?: string | undefined }) => (
  <svg ref={makePageIcon} className={className} width={18} height={18} viewBox="0 0 18 18" aria-hidden>
    <rect x={1} y={1} width={16} height={16} rx={4.5} fill="#FFE566" />
    <path
      transform="translate(9 9) rotate(45) scale(.5) translate(-7 -11)"
      fill="#131216"
      stroke="#131216"
      strokeWidth={0.8}
      d={PIN_OUTLINE}
    />
  </svg>
);
