/** The application's icon, 18 pixels square: a pin on a yellow note. */
export const ApplicationIcon = ({ className }: { className?: string | undefined }) => (
  <svg className={className} width={18} height={18} viewBox="0 0 18 18" aria-hidden>
    <rect x={1} y={1} width={16} height={16} rx={4.5} fill="#FFE566" />
    <path
      transform="translate(9 9) rotate(45) scale(.5) translate(-7 -11)"
      fill="#131216"
      stroke="#131216"
      strokeWidth={0.8}
      d="M3.35.35h7.34a1.02 1.02 0 0 1 0 2.04h-.52v5.9c2.05.93 3.45 2.75 3.5 4.86a.7.7 0 0 1-.7.72H8.12v6.02l-1.1 1.86-1.1-1.86v-6.02H1.07a.7.7 0 0 1-.7-.72c.05-2.11 1.45-3.93 3.5-4.86v-5.9h-.52a1.02 1.02 0 0 1 0-2.04z"
    />
  </svg>
);
